import { markAccountHasNewMails } from '#main/connections/SyncState.ts'
import { isEmailBlocked } from '#main/contacts/blockedCache.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { RunResult, Statement } from '#main/database/workers/tasks.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { noteLeavingMailsSql } from '#main/identity/knownMails.ts'
import { isFallbackMessageId } from '#main/identity/storedId.ts'
import { mailBodySearchText } from '#main/mime/text/mailSearchText.ts'
import { deleteMailsSql } from './deletions.ts'
import {
  buildMailInsertSql,
  buildMailsUpdateByPidSql,
  buildMailUpdateByPidSql,
  buildMailUpdateWhereSql,
  type MailRow,
} from './MailWriteSql.ts'
import {
  announceThreadCounts,
  settleThreads,
  settleThreadsAsync,
  THREADS_OF_PIDS,
  threadIdsOfPids,
} from './ThreadSettle.ts'

// The writes of `mails` that every feature shares. They take no lock; inside a caller's transaction they
// commit or roll back with it.

const DELETE_CHUNK = 500
const ROWS_DELETED_AT_ONCE = 50
const THREADS_SETTLED_AT_ONCE = 100

export interface InsertResult {
  /** Without an insert, that of the row that was there already, or 0. */
  pid: number
  /** False for a row that breaks a uniqueness rule, which is no error. */
  inserted: boolean
}

export interface MailUpdate {
  pid: number
  updates: MailRow
}

/** As the search text of a new body: an update leaves the old one until somebody writes the new. */
export const KEPT = Symbol('kept')

/** The row itself when it needs nothing, else a copy with the search text of its body. */
function withMailSearchText(row: MailRow): MailRow {
  if (!('mail_body' in row) || 'body_search_text' in row) return row
  return { ...row, body_search_text: mailBodySearchText(row.mail_body) }
}

/** The first address of an address column, given as JSON text or as a list, in lower case. */
function firstAddressOf(addresses: unknown): string | null {
  const address = parseRowJsonArray<{ address?: unknown } | null>(addresses)[0]?.address
  return typeof address === 'string' && address !== '' ? address.toLowerCase() : null
}

/** Fills in, in place, the columns that an insert derives from the others. A second call changes nothing. */
export function applyDerivedMailColumns(row: MailRow): MailRow {
  if ('is_seen' in row) delete row.is_seen
  const sender = row.sender_email || firstAddressOf(row.mail_from)
  if (typeof sender === 'string') row.sender_email = sender.toLowerCase()
  if (sender) row.is_from_blocked_sender ??= Number(isEmailBlocked(sender))
  const recipient = row.first_recipient_email || firstAddressOf(row.mail_to)
  if (recipient) row.first_recipient_email = recipient
  if ('mail_body' in row && !('body_search_text' in row))
    row.body_search_text = mailBodySearchText(row.mail_body)
  return row
}

export function addMailInDB(row: MailRow): InsertResult {
  return logged('Error inserting record:', () => {
    assertNotEmpty(row)
    const result = insertRow(applyDerivedMailColumns(row))
    if (result.inserted) markAccountsOf([row])
    return result
  })
}

/** One transaction: the first error takes all rows back. */
export function addMailsBatchInDB(rows: readonly MailRow[]): InsertResult[] {
  if (rows.length === 0) return []
  const insertAll = db.transaction(() =>
    rows.map(row => (isEmpty(applyDerivedMailColumns(row)) ? { pid: 0, inserted: false } : insertRow(row))),
  )
  const results = insertAll()
  markAccountsOf(rows.filter((_, index) => results[index]!.inserted))
  return results
}

function insertRow(row: MailRow): InsertResult {
  const { changes, lastInsertRowid } = prepared(db, buildMailInsertSql(Object.keys(row))).run(
    Object.values(row),
  )
  if (changes > 0) return { pid: Number(lastInsertRowid), inserted: true }
  return { pid: pidHoldingPlaceOf(row), inserted: false }
}

/** A made-up id may belong to another mail, so only the uid counts for one. */
function pidHoldingPlaceOf({ message_id, mail_account_id, mailbox_id, uid }: MailRow): number {
  const byId = 'SELECT pid FROM mails WHERE message_id = ? AND mail_account_id = ? AND mailbox_id = ?'
  const byUid = 'SELECT pid FROM mails WHERE uid = ? AND mailbox_id = ?'
  const row =
    (!isFallbackMessageId(message_id) && prepared(db, byId).get(message_id, mail_account_id, mailbox_id)) ||
    prepared(db, byUid).get(uid || null, mailbox_id)
  return (row as { pid: number } | undefined)?.pid ?? 0
}

function markAccountsOf(rows: readonly MailRow[]): void {
  for (const { mail_account_id } of rows) {
    if (mail_account_id) markAccountHasNewMails(Number(mail_account_id))
  }
}

/** The search index is written out after every statement, so rows share statements. */
const ROWS_PER_STATEMENT = 100

/**
 * For the write worker, for rows of different Message-IDs; `mapMailInsertResults` reads the answers. The caller
 * applies the derived columns before, and marks the accounts afterwards.
 */
export function buildMailInsertQueries(rows: readonly MailRow[]): Statement[] {
  const byColumns = Map.groupBy(rows.map(withMailSearchText), row => Object.keys(row).join())
  const inserts = [...byColumns.values()]
    .flatMap(group => chunkArray(group, ROWS_PER_STATEMENT))
    .map(chunk => ({
      sql: buildMailInsertSql(Object.keys(chunk[0]!), chunk.length),
      params: chunk.flatMap(row => Object.values(row)),
    }))
  return [
    { sql: 'SELECT ifnull(max(pid), 0) AS pid FROM mails', method: 'get' },
    ...inserts,
    {
      sql: 'SELECT pid, message_id FROM mails ORDER BY pid DESC LIMIT ?',
      params: [rows.length],
      method: 'all',
    },
  ]
}

/** An ignored row gets no pid here. */
export function mapMailInsertResults(rows: readonly MailRow[], answers: readonly unknown[]): InsertResult[] {
  const before = answers[0] as { pid: number }
  const newest = answers.at(-1) as { pid: number; message_id: unknown }[]
  const pids = new Map(newest.filter(({ pid }) => pid > before.pid).map(row => [row.message_id, row.pid]))
  return rows.map(row => {
    const pid = pids.get(row.message_id) ?? 0
    return { pid, inserted: pid > 0 }
  })
}

/** The same rows for updates. `condition` stands behind each WHERE. Throws for a refused item before anything is written. */
export function buildMailUpdateByPidQueries(items: readonly MailUpdate[], condition = ''): Statement[] {
  const rows = items.map(({ pid, updates }) => ({ pid, ...withMailSearchText(updates) }))
  if (rows.some(({ pid }) => !(Number.isFinite(pid) && pid > 0)))
    throw new Error('Every update needs a valid pid')
  const byColumns = Map.groupBy(rows, row => Object.keys(row).join())
  return [...byColumns.values()]
    .flatMap(group => chunkArray(group, ROWS_PER_STATEMENT))
    .map(chunk => ({
      sql: `${buildMailsUpdateByPidSql(Object.keys(chunk[0]!).slice(1), chunk.length)} ${condition}`,
      params: chunk.flatMap(row => Object.values(row)),
    }))
}

function updateQuery(pid: number, updates: MailRow): { sql: string; params: unknown[] } {
  assertNotEmpty(updates)
  const row = withMailSearchText(updates)
  const columns = Object.keys(row)
  const kept = columns.filter(column => row[column] === KEPT)
  const values = Object.values(row).filter(value => value !== KEPT)
  return { sql: buildMailUpdateByPidSql(columns, kept), params: [...values, pid] }
}

/** False when the row is gone. */
export function updateMailByPidInDB(pid: number, updates: MailRow): boolean {
  return logged('Error updating record:', () => {
    const { sql, params } = updateQuery(pid, updates)
    return prepared(db, sql).run(params).changes > 0
  })
}

/**
 * The same on the write worker: of a long mail the whole row is written again, and every window would wait. `condition`
 * stands behind the WHERE, and its values come last.
 */
export async function updateMailOnWorker(
  pid: number,
  updates: MailRow,
  condition = '',
  ...values: unknown[]
): Promise<boolean> {
  const { sql, params } = updateQuery(pid, updates)
  const { changes } = await dbAsync.run(`${sql} ${condition}`, [...params, ...values])
  return changes > 0
}

/** Updates the rows in which every condition column has its value; null matches no row. */
export function updateMailInDB(updates: MailRow, conditions: MailRow): RunResult {
  return logged('Error updating record:', () => {
    const { is_seen: _generated, ...writable } = updates
    assertNotEmpty(writable)
    const row = withMailSearchText(writable)
    const sql = buildMailUpdateWhereSql(Object.keys(row), Object.keys(conditions))
    return prepared(db, sql).run([...Object.values(row), ...Object.values(conditions)])
  })
}

/** Deletes the rows and corrects the counts of their threads; false when there was none to delete. */
export function deleteMailsByPids(pids: readonly number[]): boolean {
  if (pids.length === 0) return false
  const threadIds = guarded(
    'deleteMailsByPids: reading the threads of the mails failed',
    () => threadIdsOfPids(db, pids),
    [],
  )
  const among = 'SELECT value FROM json_each(?)'
  const deleted = db.transaction(() =>
    chunkArray(pids, DELETE_CHUNK).reduce((sum, chunk) => {
      prepared(db, noteLeavingMailsSql(among)).run(JSON.stringify(chunk))
      return sum + prepared(db, deleteMailsSql(among)).run(JSON.stringify(chunk)).changes
    }, 0),
  )()
  if (deleted === 0) {
    console.error('deleteMailsByPids: No rows were deleted from database')
    return false
  }
  guarded('deleteMailsByPids: settling the thread counts failed', () => {
    if (threadIds.length > 0) announceThreadCounts(db.transaction(() => settleThreads(db, threadIds))())
  })
  return true
}

/**
 * The same for any number of mails: on the write worker, in transactions that no other write has to wait for long. The
 * caller has noted elsewhere that they go, since the app may end in between.
 */
export async function deleteManyMails(pids: readonly number[]): Promise<void> {
  const among = 'SELECT value FROM json_each(?)'
  const threadIds = new Set<string>()
  for (const chunk of chunkArray(pids, ROWS_DELETED_AT_ONCE)) {
    const params = [JSON.stringify(chunk)]
    const [threads] = await dbAsync.batch<[{ id: string }[]]>([
      { sql: THREADS_OF_PIDS, params, method: 'all' },
      { sql: noteLeavingMailsSql(among), params },
      { sql: deleteMailsSql(among), params },
    ])
    for (const { id } of threads) threadIds.add(id)
  }
  await guarded('deleteManyMails: settling the thread counts failed', async () => {
    for (const ids of chunkArray([...threadIds], THREADS_SETTLED_AT_ONCE))
      announceThreadCounts(await settleThreadsAsync(dbAsync, ids))
  })
}

function isEmpty(row: MailRow | null | undefined): boolean {
  return !row || Object.keys(row).length === 0
}

function assertNotEmpty(row: MailRow): void {
  if (isEmpty(row)) throw new Error('Updates must be a non-empty object')
}

function logged<T>(logText: string, write: () => T): T {
  try {
    return write()
  } catch (error) {
    console.error(logText, errorMessage(error))
    throw error
  }
}
