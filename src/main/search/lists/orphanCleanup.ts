/*
 * Sweeps out of the local database what has outlived its folder or account. The conditions are SQL
 * texts shared by the search and the deletes, because other writes can come between the
 * asynchronous steps. Mails go first, in portions, and the counts of their threads are settled
 * afterwards on the direct connection. Threads and sync states follow in a guarded step of their
 * own, so a failure among the mails does not hold them up.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { APP_MAILBOX_ID, mailboxPathSql, needsNoFolderRowSql } from '#main/foundation/mailboxIds.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { deleteMailsWithTracesSql } from '#main/localCopy/mails/deletions.ts'
import { announceThreadCounts, settleThreads } from '#main/localCopy/mails/ThreadSettle.ts'
import { mailsInUse } from '#main/owed/removals.ts'

interface OrphanCounts {
  mails: number
  threads: number
  mailboxStates: number
}

const MAILS_PER_TRANSACTION = 500

/**
 * The column carries no table name, so that the same text serves mails, sync states and threads.
 */
const HAS_NO_ACCOUNT = 'mail_account_id NOT IN (SELECT id FROM mail_accounts)'

/**
 * Both arguments are SQL expressions, not values. A missing folder row is not enough while the
 * account exists: a path that needs no such row keeps its records until the account is gone too.
 */
const hasLostFolder = (mailboxId: string, path: string) => `
  NOT EXISTS (SELECT 1 FROM mailboxes WHERE mailboxes.id = ${mailboxId})
  AND (${HAS_NO_ACCOUNT} OR NOT ${needsNoFolderRowSql(path)})`

/**
 * `IS NOT` also holds for a null mailbox id, where `<>` would give null and leave the mail out.
 */
const IS_ORPHANED = `${hasLostFolder('mails.mailbox_id', mailboxPathSql('mails.mailbox_id'))}
  AND mails.mailbox_id IS NOT '${APP_MAILBOX_ID}'`

const DELETE_ORPHANED_STATES = `
  DELETE FROM mailbox_state WHERE ${hasLostFolder('mailbox_state.id', 'mailbox_path')}`

/**
 * Deletes mails without a folder that nobody needs any more, threads without an account and sync states without a folder.
 * Never rejects; what a failed run leaves is found by the next.
 */
export async function cleanupOrphanedRecordsAsync(): Promise<OrphanCounts> {
  const counts = { mails: 0, threads: 0, mailboxStates: 0 }
  counts.mails = await guarded('[cleanup-async] Failed to clean up orphaned mails:', deleteOrphanedMails, 0)
  // The counts are written from inside, so the number of threads survives when the delete of the
  // states fails.
  await guarded('[cleanup-async] Failed to clean up orphaned records:', async () => {
    counts.threads = await deleteOrphanedThreads()
    counts.mailboxStates = (await dbAsync.run(DELETE_ORPHANED_STATES)).changes
  })
  const { mails, threads, mailboxStates } = counts
  if (mails + threads + mailboxStates > 0) {
    console.info(
      `[cleanup-async] Cleaned up orphaned records: ${mails} mails, ${threads} threads, ${mailboxStates} mailbox states`,
    )
  }
  return counts
}

async function deleteOrphanedMails(): Promise<number> {
  const found = await dbAsync.all<{ pid: number; thread_id: string | null }>(
    `SELECT pid, thread_id FROM mails WHERE pid IN (SELECT pid FROM mails WHERE ${IS_ORPHANED})`,
  )
  const inUse = mailsInUse(found.map(({ pid }) => pid))
  const orphans = found.filter(({ pid }) => !inUse.has(pid))
  if (orphans.length === 0) return 0
  // Asked again with every delete: a mail whose folder has come back meanwhile is spared.
  const stillOrphaned = `SELECT pid FROM mails WHERE pid IN (SELECT value FROM json_each(?)) AND ${IS_ORPHANED}`
  const deletes = deleteMailsWithTracesSql(stillOrphaned, 'go')
  for (const chunk of chunkArray(orphans, MAILS_PER_TRANSACTION)) {
    // The pids travel as one JSON array, so the statements stay the same for a portion of any size
    // and take a single parameter.
    const params = [JSON.stringify(chunk.map(({ pid }) => pid))]
    await dbAsync.batch(deletes.map(sql => ({ sql, params })))
  }
  // These ids come from the rows read at the start, as the mails that held them are deleted by
  // now.
  const threadIds = orphans.map(({ thread_id }) => thread_id)
  // The announcement gets its argument only after the transaction has returned, so nothing is
  // announced of a settling that was rolled back.
  guarded('[cleanup-async] Settling the thread counts of orphaned mails failed:', () =>
    announceThreadCounts(db.transaction(() => settleThreads(db, threadIds))()),
  )
  return orphans.length
}

async function deleteOrphanedThreads(): Promise<number> {
  const orphaned = `SELECT thread_id FROM threads WHERE ${HAS_NO_ACCOUNT}
    AND thread_id NOT IN (SELECT thread_id FROM mails WHERE mailbox_id = '${APP_MAILBOX_ID}')`
  const found = await dbAsync.get<{ count: number }>(`SELECT count(*) AS count FROM (${orphaned})`)
  if (!found?.count) return 0
  // `threads` has to come last: the condition reads that table, and once its rows were gone the
  // other two deletes would find nothing.
  await dbAsync.batch(
    ['thread_messages', 'thread_events', 'threads'].map(table => ({
      sql: `DELETE FROM ${table} WHERE thread_id IN (${orphaned})`,
    })),
  )
  return found.count
}
