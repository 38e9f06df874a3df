import type { Connection } from '#main/database/connection.ts'
import { settleThreads } from '#main/localCopy/mails/ThreadSettle.ts'
import { migrationLog } from '#main/schema/migrationLog.ts'

const OUTSIDE_ITS_ACCOUNT = `thread_id IS NOT NULL AND NOT EXISTS (
  SELECT 1 FROM threads
  WHERE threads.thread_id = mails.thread_id AND threads.mail_account_id = mails.mail_account_id
)`

/** Those whose mail is not in their thread. */
const REMOVE_STRAY_NODES = `
  DELETE FROM thread_messages
  WHERE (mail_pid, thread_id) NOT IN (SELECT pid, thread_id FROM mails WHERE thread_id IS NOT NULL)
  RETURNING thread_id`

/**
 * Takes mails out of threads that belong to another account or do not exist. They stand in no thread until
 * the threads of their account are built again.
 */
export function repairThreadAccountMismatch(db: Connection): void {
  const readAll = (sql: string) => db.prepare(sql).pluck().all()
  db.transaction(() => {
    const left = readAll(`SELECT thread_id FROM mails WHERE ${OUTSIDE_ITS_ACCOUNT}`)
    db.exec(`UPDATE mails SET thread_id = NULL WHERE ${OUTSIDE_ITS_ACCOUNT}`)
    const stray = readAll(REMOVE_STRAY_NODES)
    const threads = new Set([...left, ...stray])
    settleThreads(db, threads)
    if (threads.size > 0) {
      migrationLog.info(
        `Took ${left.length} mail(s) out of threads of another account, ` +
          `removed ${stray.length} stray thread node(s), counted ${threads.size} thread(s) again`,
      )
    }
  })()
}
