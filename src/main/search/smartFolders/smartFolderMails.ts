import { dbAsync, type ReadOptions } from '#main/database/dbWorkerPool.ts'
import type { Row } from '#main/foundation/rowShaping.ts'
import { tagStaysSql } from '#main/localCopy/columns/MailTagSql.ts'
import { foldersAreWhole } from '#main/localCopy/folders/renamedFolders.ts'
import type { ListMail, ListOrder, ListTab } from '../channels.ts'
import { readListRows, toListMail } from '../lists/listRows.ts'
import { tabCondition, withoutRepeated } from '../lists/virtualMailboxes.ts'
import { newParams } from '../query/criteriaSql.ts'
import type { SmartFolderCounts, SmartFolderCriteria } from '../saved/channels.ts'
import { sparedTagIds } from '../shared/sparedTags.ts'
import { translateConditionsToSQL } from './conditionSql.ts'
import { judgeMails, REFERENCE_COLUMNS } from './postFilter.ts'
import { getSmartFolder } from './SmartFolderStore.ts'

/**
 * The mails that criteria match, found again each time: every copy in every folder, Trash and Junk too unless they leave
 * those out. While a tag that they spare is hidden, deleted or just being deleted, there are none.
 * What SQL answers alone reads on the lane of the lists; a scan can take seconds and never does.
 */

const UI = { lane: 'ui' } as const

const ORDERS: Record<ListOrder, string> = {
  newest: 'm.date DESC, m.pid DESC',
  oldest: 'm.date, m.pid',
  largest: 'm.size DESC, m.pid DESC',
  smallest: 'm.size, m.pid',
}

/** Narrows the mails whatever the match mode is. */
interface CriteriaScope {
  mailAccountId?: number | null
  mailboxId?: string
  pids?: readonly number[]
  filterTab?: ListTab
  /** Something is done to the mails that match. */
  forRule?: boolean
  /** Leaves out what Gmail's Starred repeats, where no evaluator has to judge it. */
  once?: boolean
}

const OUTSIDE_TRASH_AND_JUNK = `
  m.mailbox_id NOT IN (SELECT id FROM mailboxes WHERE special_use IN ('trash', 'junk', 'spam'))`

interface MailRef {
  pid: number
  uid: number
  uid_validity?: number
  message_id: string
  mail_account_id: number
  mailbox_id: string
}

interface Selection {
  fromWhere: string
  params: object
  /** Set when the query admits more mails than match. */
  postFilter: SmartFolderCriteria | null
}

export async function findMailsForCriteriaAsync(
  criteria: SmartFolderCriteria,
  scope: CriteriaScope,
  { offset = 0, limit = 250, orderBy = 'newest' }: { offset?: number; limit?: number; orderBy?: ListOrder },
): Promise<ListMail[]> {
  const selection = selectionOf(criteria, scope)
  const pids: number[] = []
  if (selection.postFilter) {
    let skipped = 0
    const candidates = limit === 0 ? [] : await readPids(selection, orderBy)
    for await (const { row, verdict } of judgeMails(candidates, selection.postFilter)) {
      if (verdict && skipped++ >= offset) pids.push(row.pid as number)
      if (pids.length >= limit) break
    }
  } else pids.push(...(await readPids(selection, orderBy, { offset, limit }, UI)))
  const mails = (await readListRows(pids, UI)).map(toListMail)
  const gone = pids.length - mails.length
  if (gone === 0) return mails
  // A page that lacks them would pass for the last one.
  const following = { offset: offset + mails.length, limit: gone, orderBy }
  return [...mails, ...(await findMailsForCriteriaAsync(criteria, scope, following))]
}

export async function countMailsAndUnreadForCriteriaAsync(
  criteria: SmartFolderCriteria,
  scope: CriteriaScope,
): Promise<SmartFolderCounts> {
  const selection = selectionOf(criteria, { ...scope, once: true })
  let { fromWhere, params } = selection
  if (selection.postFilter) {
    const pids: unknown[] = []
    for await (const { row, verdict } of judgeMails(await readPids(selection), selection.postFilter))
      if (verdict) pids.push(row.pid)
    fromWhere = withoutRepeated('FROM mails m WHERE m.pid IN (SELECT value FROM json_each(@pids))')
    params = { pids: JSON.stringify(pids) }
  }
  const sql = `
    WITH found AS MATERIALIZED (SELECT m.pid ${fromWhere})
    SELECT (SELECT count(*) FROM found) AS count,
      (SELECT count(*) FROM mails m WHERE m.is_seen = 0 AND +m.pid IN found) AS unreadCount`
  return (await dbAsync.get<SmartFolderCounts>(sql, [params], { lane: 'search' }))!
}

/** In no particular order. `onUndecided` gets the mails that cannot tell yet, such as those without their body. */
export async function collectCriteriaMailRefsAsync(
  criteria: SmartFolderCriteria,
  { onUndecided, ...scope }: CriteriaScope & { onUndecided?: (mail: MailRef) => void } = {},
): Promise<MailRef[]> {
  const selection = selectionOf(criteria, scope)
  const { fromWhere, params, postFilter } = selection
  if (!postFilter) return (await dbAsync.all(`SELECT ${REFERENCE_COLUMNS} ${fromWhere}`, [params])).map(toRef)
  const refs: MailRef[] = []
  for await (const { row, verdict } of judgeMails(await readPids(selection), postFilter)) {
    if (verdict) refs.push(toRef(row))
    else if (verdict === null) onUndecided?.(toRef(row))
  }
  return refs
}

/** The folder's mails as they are now, as a condition on `m` for other statements. Null when the folder is gone. */
export async function smartFolderCondition(
  folderId: string,
): Promise<{ condition: string; params: Row } | null> {
  await foldersAreWhole()
  const folder = getSmartFolder(folderId)
  if (!folder) return null
  const refs = await collectCriteriaMailRefsAsync(folder.criteria, { mailAccountId: folder.mail_account_id })
  return {
    condition: 'm.pid IN (SELECT value FROM json_each(@smartFolderPids))',
    params: { smartFolderPids: JSON.stringify(refs.map(({ pid }) => pid)) },
  }
}

function selectionOf(
  criteria: SmartFolderCriteria,
  { mailAccountId, mailboxId, pids, filterTab, forRule, once }: CriteriaScope,
): Selection {
  const { params, bind } = newParams()
  const { where, postFilterConditions: conditions } = translateConditionsToSQL(criteria, bind, forRule)
  const parts = [
    where,
    criteria.withoutTrashAndJunk && OUTSIDE_TRASH_AND_JUNK,
    mailAccountId && `m.mail_account_id = ${bind(mailAccountId)}`,
    mailboxId !== undefined && `m.mailbox_id = ${bind(mailboxId)}`,
    pids && `m.pid IN (SELECT value FROM json_each(${bind(JSON.stringify(pids))}))`,
    ...sparedTagIds(criteria).map(id => tagStaysSql(bind(id))),
    ...tabCondition(filterTab),
  ]
  const fromWhere = `FROM mails m WHERE ${parts.filter(Boolean).join(' AND ')}`
  return {
    fromWhere: once && conditions.length === 0 ? withoutRepeated(fromWhere) : fromWhere,
    params,
    postFilter: conditions.length > 0 ? { matchMode: criteria.matchMode, conditions } : null,
  }
}

/** As one text: a row for each pid of a large mailbox would be slow to hand over. */
async function readPids(
  { fromWhere, params }: Selection,
  orderBy: ListOrder = 'newest',
  paging = { offset: 0, limit: -1 },
  options?: ReadOptions,
): Promise<number[]> {
  const row = await dbAsync.get<{ pids: string }>(
    `SELECT json_group_array(pid) AS pids FROM (
      SELECT m.pid ${fromWhere}
      ORDER BY ${Object.hasOwn(ORDERS, orderBy) ? ORDERS[orderBy] : ORDERS.newest} LIMIT @limit OFFSET @offset)`,
    [{ ...params, ...paging }],
    options,
  )
  return JSON.parse(row!.pids)
}

function toRef(row: Row): MailRef {
  return {
    pid: Number(row.pid),
    uid: Number(row.uid ?? 0),
    uid_validity: Number(row.uid_validity) || undefined,
    message_id: String(row.message_id ?? ''),
    mail_account_id: Number(row.mail_account_id),
    mailbox_id: String(row.mailbox_id ?? ''),
  }
}
