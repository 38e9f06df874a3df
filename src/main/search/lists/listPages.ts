import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import type { Row } from '#main/foundation/rowShaping.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { PIN_SPLIT_MAX_PINNED, PINNED_PIDS_SQL } from '#main/triage/PinSql.ts'
import type { ListMail, ListOrder, ListTab } from '../channels.ts'
import { listSettings } from '../settings.ts'
import { selectListRows, toMail } from './listRows.ts'
import { buildVirtualMailboxWhere, tabCondition, virtualAccountJoin } from './virtualMailboxes.ts'

const DEFAULT_LIMIT = 1000
const UI = { lane: 'ui' } as const

/** The tie-break turns with the direction, so that each order is the exact reverse of its opposite. */
const ORDERS: Record<ListOrder, string> = {
  newest: 'm.date DESC, m.pid ASC',
  oldest: 'm.date ASC, m.pid DESC',
  largest: 'm.size DESC, m.pid ASC',
  smallest: 'm.size ASC, m.pid DESC',
}

interface PageQuery {
  kind: 'folder' | 'combined'
  whereParts: string[]
  params: Record<string, unknown>
  orderBy: ListOrder
  /** The index that delivers the order, where the planner would prefer the one of the tab. */
  index: string | null
}

export function findByMailboxPaged(
  mailboxId: string,
  offset = 0,
  limit = DEFAULT_LIMIT,
  orderBy: ListOrder = 'newest',
  filterTab: ListTab = 'all',
): Promise<ListMail[]> {
  const whereParts = ['m.mailbox_id = @mailboxId', ...tabCondition(filterTab)]
  const index = folderIndex(orderBy, filterTab)
  return readPage({ kind: 'folder', whereParts, params: { mailboxId }, orderBy, index }, offset, limit)
}

export async function findByVirtualMailboxPaged(
  viewName: string,
  offset = 0,
  limit = DEFAULT_LIMIT,
  orderBy: ListOrder = 'newest',
  filterTab: ListTab = 'all',
): Promise<ListMail[]> {
  const { whereParts, params, empty, mailboxScoped } = await buildVirtualMailboxWhere(viewName, filterTab, UI)
  if (empty) return []
  const flaggedIndex = /^flagged/i.test(viewName) && filterTab !== 'all' ? 'idx_mails_flagged_date' : null
  const index = mailboxScoped ? folderIndex(orderBy, filterTab) : flaggedIndex
  return readPage({ kind: 'combined', whereParts, params, orderBy, index }, offset, limit)
}

function folderIndex(orderBy: ListOrder, filterTab: ListTab): string | null {
  if (orderBy === 'largest' || orderBy === 'smallest')
    return filterTab === 'all' ? null : 'idx_mails_mailbox_size'
  return filterTab === 'has-attachments' ? 'idx_mails_mailbox_date' : null
}

/** A view is one sequence: its pinned rows, then the others. One snapshot of the pins decides both. */
async function readPage(query: PageQuery, offset: number, limit: number): Promise<ListMail[]> {
  const pinTimes = await readPinTimes()
  const pinned = await readPinnedRows(query, pinTimes)
  const rows = pinned.slice(offset, offset + limit)
  const rest = { offset: Math.max(offset - pinned.length, 0), limit: limit - rows.length }
  const unpinned = rest.limit > 0 ? await readUnpinnedRows(query, pinned, rest) : []
  return [...rows, ...unpinned].map(row => {
    row.pinned_at = pinTimes.get(row.pid as number) ?? null
    return toMail(row)
  })
}

async function readPinTimes(): Promise<Map<number, number>> {
  const rows = await dbAsync.all<{ pid: number; pinned_at: number }>(
    `${PINNED_PIDS_SQL} LIMIT ${PIN_SPLIT_MAX_PINNED + 1}`,
    [],
    UI,
  )
  if (rows.length > PIN_SPLIT_MAX_PINNED) {
    console.warn(
      `[MailQueryDAO] More than ${PIN_SPLIT_MAX_PINNED} pinned mail copies; only the newest ${PIN_SPLIT_MAX_PINNED} float to the top`,
    )
  }
  return new Map(rows.slice(0, PIN_SPLIT_MAX_PINNED).map(({ pid, pinned_at }) => [pid, pinned_at]))
}

async function readPinnedRows(query: PageQuery, pinTimes: Map<number, number>): Promise<Row[]> {
  if (pinTimes.size === 0 || !readSetting(listSettings.pinToTopEnabled)) return []
  const { kind, whereParts, params, orderBy } = query
  const rows = await dbAsync.all(
    `${selectListRows(kind)} WHERE m.pid IN (
      SELECT m.pid FROM json_each(@pinnedPids) pinned CROSS JOIN mails m ON m.pid = pinned.value
      ${virtualAccountJoin(whereParts)} WHERE ${whereParts.join(' AND ')}
    ) ORDER BY ${orderSql(orderBy)}`,
    [{ ...params, pinnedPids: JSON.stringify([...pinTimes.keys()]) }],
    UI,
  )
  const pinOrder = readSetting(listSettings.pinOrder) || 'newestPinFirst'
  const direction = pinOrder === 'newestPinFirst' ? -1 : Number(pinOrder === 'oldestPinFirst')
  const timeOf = (row: Row) => pinTimes.get(row.pid as number) ?? 0
  return rows.sort((a, b) => direction * (timeOf(a) - timeOf(b)))
}

/** The pids of the page come from an index alone; only for them is the wide row built. */
async function readUnpinnedRows(
  query: PageQuery,
  pinned: Row[],
  paging: { offset: number; limit: number },
): Promise<Row[]> {
  const { kind, whereParts, params, orderBy, index } = query
  const sql = `${selectListRows(kind)} WHERE m.pid IN (
      SELECT m.pid FROM mails m ${index ? `INDEXED BY ${index}` : ''} ${virtualAccountJoin(whereParts)}
      WHERE ${whereParts.join(' AND ')} AND m.pid NOT IN (SELECT value FROM json_each(@pinnedPids))
      ORDER BY ${orderSql(orderBy)} LIMIT @limit OFFSET @offset
    ) ORDER BY ${orderSql(orderBy)}`
  const pinnedPids = JSON.stringify(pinned.map(row => row.pid))
  try {
    return await dbAsync.all(sql, [{ ...params, ...paging, pinnedPids }], UI)
  } catch (error) {
    if (!index || !/no such index/i.test(errorMessage(error))) throw error
    console.warn(`[MailQueryDAO] ${index} is missing; the page runs without it`)
    return readUnpinnedRows({ ...query, index: null }, pinned, paging)
  }
}

function orderSql(orderBy: ListOrder): string {
  return Object.hasOwn(ORDERS, orderBy) ? ORDERS[orderBy] : ORDERS.newest
}
