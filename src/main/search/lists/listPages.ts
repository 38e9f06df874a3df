/*
 * Reads one page of a folder or a combined view, with pinned mails in front and mails back from a
 * snooze placed by their wake time. The two entry points put conditions, parameters and a
 * suggested index into one query object, from which the page is then built in stages. The pinned
 * rows fill the page first, and the others supply what is left of it. Each stage is told which
 * rows are already placed, so that none shows twice and the offset counts only the rest.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import type { Row } from '#main/foundation/rowShaping.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { PIN_SPLIT_MAX_PINNED, PINNED_PIDS_SQL } from '#main/localCopy/columns/PinSql.ts'
import type { ListMail, ListOrder, ListTab } from '../channels.ts'
import { listSettings } from '../settings.ts'
import { selectListRows, toListMail } from './listRows.ts'
import { buildVirtualMailboxWhere, tabCondition, virtualAccountJoin } from './virtualMailboxes.ts'

const DEFAULT_LIMIT = 1000
/** Of the mails that came back from a snooze, older ones stand where their own date puts them. */
const MOST_WOKEN = 50
const MANY_MARKED = 2_000
const UI = { lane: 'ui' } as const

/** The tie-break turns with the direction, so that each order is the exact reverse of its opposite. */
const ORDERS: Record<ListOrder, string> = {
  newest: 'm.date DESC, m.pid ASC',
  oldest: 'm.date ASC, m.pid DESC',
  largest: 'm.size DESC, m.pid ASC',
  smallest: 'm.size ASC, m.pid DESC',
}

interface PageQuery {
  /**
   * Decides the join to the folders: 'combined' also keeps mails whose folder row is missing.
   */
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
  const { whereParts, params, empty, mark } = await buildVirtualMailboxWhere(viewName, filterTab, UI)
  // Stops before any pins are read, as there may be no usable condition.
  if (empty) return []
  const flaggedIndex = /^flagged/i.test(viewName) && filterTab !== 'all' ? 'idx_mails_flagged_date' : null
  // Without a mark the view is treated like a folder. With one, the counting query in dateIndex
  // runs only if no flagged index was chosen.
  const index =
    mark === null
      ? folderIndex(orderBy, filterTab)
      : (flaggedIndex ?? (await dateIndex(mark, params, orderBy, filterTab)))
  return readPage({ kind: 'combined', whereParts, params, orderBy, index }, offset, limit)
}

/**
 * Null leaves the choice to the planner. For example, 'largest' with 'unread' names the size
 * index, and 'newest' with 'has-attachments' the date index.
 */
function folderIndex(orderBy: ListOrder, filterTab: ListTab): string | null {
  if (orderBy === 'largest' || orderBy === 'smallest')
    return filterTab === 'all' ? null : 'idx_mails_mailbox_size'
  return filterTab === 'has-attachments' ? 'idx_mails_mailbox_date' : null
}

/** To sort what thousands of mails have, such as a tag, would read each of them: the newest ones come by the date. */
async function dateIndex(
  mark: string,
  params: Record<string, unknown>,
  orderBy: ListOrder,
  filterTab: ListTab,
): Promise<string | null> {
  // An unknown order counts as one by date, in step with orderSql, which falls back to 'newest'.
  const isByDate = orderBy !== 'largest' && orderBy !== 'smallest'
  if (!isByDate || (filterTab !== 'all' && filterTab !== 'read')) return null
  const sql = `SELECT count(*) AS count FROM (SELECT 1 FROM mails m WHERE ${mark} LIMIT ${MANY_MARKED})`
  const marked = await dbAsync.get<{ count: number }>(sql, [params], UI)
  // The inner LIMIT stops the count at 2000, so equality means "2000 or more".
  return marked?.count === MANY_MARKED ? 'idx_mails_calendar' : null
}

/** A view is one sequence: its pinned rows, then the others. One snapshot of the pins decides both. */
async function readPage(query: PageQuery, offset: number, limit: number): Promise<ListMail[]> {
  const pinTimes = await readPinTimes()
  const pinned = await readPinnedRows(query, pinTimes)
  const rows = pinned.slice(offset, offset + limit)
  // With three pinned rows, offset 2 and limit 2, the page takes the third pinned row, and the
  // rest starts at offset 0 with limit 1.
  const rest = { offset: Math.max(offset - pinned.length, 0), limit: limit - rows.length }
  const unpinned = rest.limit > 0 ? await readWithWokenRows(query, pinned, rest) : []
  return [...rows, ...unpinned].map(row => {
    // A pin time of 0 stays 0, since ?? replaces only a missing one. The time is set even when
    // pins don't float to the top.
    row.pinned_at = pinTimes.get(row.pid as number) ?? null
    return toListMail(row)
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
  // A mail beyond the cut is handled as unpinned: it stands in the normal order and its pinned_at
  // is null.
  return new Map(rows.slice(0, PIN_SPLIT_MAX_PINNED).map(({ pid, pinned_at }) => [pid, pinned_at]))
}

async function readPinnedRows(query: PageQuery, pinTimes: Map<number, number>): Promise<Row[]> {
  if (pinTimes.size === 0 || !readSetting(listSettings.pinToTopEnabled)) return []
  const rows = await readRowsOf(query, [...pinTimes.keys()])
  const pinOrder = readSetting(listSettings.pinOrder) || 'newestPinFirst'
  // Any other setting, such as 'emailDate', gives 0. The comparison then ties throughout, and the
  // stable sort keeps the order of the query.
  const direction = pinOrder === 'newestPinFirst' ? -1 : Number(pinOrder === 'oldestPinFirst')
  const timeOf = (row: Row) => pinTimes.get(row.pid as number) ?? 0
  return rows.sort((a, b) => direction * (timeOf(a) - timeOf(b)))
}

/** Those of the mails that the view holds. */
function readRowsOf({ kind, whereParts, params, orderBy }: PageQuery, pids: number[]): Promise<Row[]> {
  return dbAsync.all(
    `${selectListRows(kind)} WHERE m.pid IN (
      SELECT m.pid FROM json_each(@pids) wanted CROSS JOIN mails m ON m.pid = wanted.value
      ${virtualAccountJoin(whereParts)} WHERE ${whereParts.join(' AND ')}
    ) ORDER BY ${orderSql(orderBy)}`,
    [{ ...params, pids: JSON.stringify(pids) }],
    UI,
  )
}

/** Where the newest mail leads, one that came back from a snooze stands as if it had arrived then. */
async function readWithWokenRows(
  query: PageQuery,
  pinned: Row[],
  { offset, limit }: { offset: number; limit: number },
): Promise<Row[]> {
  // For the other orders the empty map leads straight to readOtherRows.
  const wakeTimes = query.orderBy === 'newest' ? await readWakeTimes() : new Map<number, number>()
  const pinnedPids = new Set(pinned.map(row => row.pid))
  const candidates = [...wakeTimes.keys()].filter(pid => !pinnedPids.has(pid))
  const woken = candidates.length > 0 ? await readRowsOf(query, candidates) : []
  if (woken.length === 0) return readOtherRows(query, pinned, { offset, limit })
  // A wake time before the mail's own date changes nothing: date 998 and wake time 900 give 998.
  const timeOf = (row: Row) => Math.max(row.date as number, wakeTimes.get(row.pid as number) ?? 0)

  // So far before the page every woken row may stand, which moves the others on.
  const first = Math.max(offset - woken.length, 0)
  const others = await readOtherRows(query, [...pinned, ...woken], {
    offset: first,
    limit: offset + limit - first,
  })
  // Must be a strict comparison, because the merge below puts a woken row after another row of the
  // same time. If ties counted as ahead, a row could vanish between two pages.
  const isAhead = (row: Row) => first > 0 && (!others[0] || timeOf(row) > timeOf(others[0]))
  const among = woken.filter(row => !isAhead(row))
  // Rows ahead of the window already took places on earlier pages. With offset 5 and four woken
  // rows, first is 1; if two of them are ahead, the page starts at 5 - 1 - 2 = 2 in the merged
  // rows.
  const start = offset - first - (woken.length - among.length)
  return [...others, ...among].sort((a, b) => timeOf(b) - timeOf(a)).slice(start, start + limit)
}

/**
 * The latest wake time of a mail counts. Invalid or absent data yields NULL, which IS NOT 'undone'
 * accepts, so such an event still counts.
 */
async function readWakeTimes(): Promise<Map<number, number>> {
  const rows = await dbAsync.all<{ pid: number; woken_at: number }>(
    `SELECT mail_pid AS pid, max(occurred_at) AS woken_at FROM thread_events
    WHERE event_type = 'unsnoozed' AND mail_pid IS NOT NULL
      AND CASE WHEN json_valid(data) THEN data ->> 'reason' END IS NOT 'undone'
    GROUP BY mail_pid ORDER BY woken_at DESC LIMIT ${MOST_WOKEN}`,
    [],
    UI,
  )
  return new Map(rows.map(({ pid, woken_at }) => [pid, woken_at]))
}

/** The pids of the page come from an index alone; only for them is the wide row built. */
async function readOtherRows(
  query: PageQuery,
  shown: Row[],
  paging: { offset: number; limit: number },
): Promise<Row[]> {
  const { kind, whereParts, params, orderBy, index } = query
  // The order stands twice: inside it decides which pids form the page, outside it sorts the rows,
  // since IN keeps no order.
  const sql = `${selectListRows(kind)} WHERE m.pid IN (
      SELECT m.pid FROM mails m ${index ? `INDEXED BY ${index}` : ''} ${virtualAccountJoin(whereParts)}
      WHERE ${whereParts.join(' AND ')} AND m.pid NOT IN (SELECT value FROM json_each(@shownPids))
      ORDER BY ${orderSql(orderBy)} LIMIT @limit OFFSET @offset
    ) ORDER BY ${orderSql(orderBy)}`
  const shownPids = JSON.stringify(shown.map(row => row.pid))
  try {
    // The await is needed here, as a promise returned bare would reject outside this try.
    return await dbAsync.all(sql, [{ ...params, ...paging, shownPids }], UI)
  } catch (error) {
    // SQLite fails on INDEXED BY with an unknown name. The retry has no index, so it can't come
    // back here a second time; other errors pass through.
    if (!index || !/no such index/i.test(errorMessage(error))) throw error
    console.warn(`[MailQueryDAO] ${index} is missing; the page runs without it`)
    return readOtherRows({ ...query, index: null }, shown, paging)
  }
}

function orderSql(orderBy: ListOrder): string {
  // A plain lookup of 'constructor' would find an inherited function and put its text into the
  // SQL.
  return Object.hasOwn(ORDERS, orderBy) ? ORDERS[orderBy] : ORDERS.newest
}
