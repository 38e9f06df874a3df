import type { Connection } from '#main/database/connection.ts'
import { changesOf } from '#main/database/schemaProbes.ts'
import { settleThreads } from '#main/localCopy/mails/ThreadSettle.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'

const OUTSIDE_ITS_ACCOUNT = `thread_id IS NOT NULL AND NOT EXISTS (
  SELECT 1 FROM threads
  WHERE threads.thread_id = mails.thread_id AND threads.mail_account_id = mails.mail_account_id
)`

interface RepairedThreads {
  released: number
  nodes: number
  threads: number
}

/**
 * Takes mails out of threads that belong to another account or do not exist. They stand in no thread until
 * the threads of their account are built again. Null when the repair failed and changed nothing.
 */
export function repairThreadAccountMismatch(db: Connection, log: MigrationLog = {}): RepairedThreads | null {
  try {
    const repaired = db.transaction(() => {
      const left = db
        .prepare(`SELECT DISTINCT thread_id FROM mails WHERE ${OUTSIDE_ITS_ACCOUNT}`)
        .pluck()
        .all()
      const released = changesOf(
        db.prepare(`UPDATE mails SET thread_id = NULL WHERE ${OUTSIDE_ITS_ACCOUNT}`).run(),
      )
      const stray = removeStrayNodes(db)
      const threads = new Set([...left, ...stray])
      settleThreads(db, threads)
      return { released, nodes: stray.length, threads: threads.size }
    })()
    if (repaired.released > 0 || repaired.nodes > 0) {
      log.info?.(
        `Took ${repaired.released} mail(s) out of threads of another account, ` +
          `removed ${repaired.nodes} stray thread node(s), counted ${repaired.threads} thread(s) again`,
      )
    }
    return repaired
  } catch (error) {
    log.error?.('Repair of mails in threads of another account failed', error)
    return null
  }
}

/** Removes the nodes whose mail is not in their thread and returns the thread id of each. */
function removeStrayNodes(db: Connection): unknown[] {
  return db
    .prepare(`
      DELETE FROM thread_messages
      WHERE (mail_pid, thread_id) NOT IN (SELECT pid, thread_id FROM mails WHERE thread_id IS NOT NULL)
      RETURNING thread_id
    `)
    .pluck()
    .all()
}
