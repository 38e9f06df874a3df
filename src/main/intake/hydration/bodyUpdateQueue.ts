import { setTimeout as sleep } from 'node:timers/promises'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { isDiskRefusal, withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { scheduleCryptoFollowUp } from '#main/decryption/cryptoFollowUp.ts'
import { guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { buildMailUpdateByPidQueries, type MailUpdate } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import { existingRowOf } from '#main/localCopy/mails/rowLookups.ts'
import { noteBodyArrivals } from '../bodyArrivals.ts'
import { isDamagedError, tellWhyUnstored } from '../pipeline/unstoredMail.ts'
import { hydrationProfiler } from '../SyncProfiler.ts'
import { STILL_WANTS_BODY } from './placeholderQueries.ts'
import { notePutOff } from './putOffMails.ts'

// Fetched bodies wait here and go to the write worker in short transactions while the fetching goes on. What
// fails or is still queued at the exit keeps its placeholder and is fetched again.

// The search index and the log grow with each transaction, so it is to hold many bodies, or much text.
const BODIES_PER_TRANSACTION = 100
const CHARS_PER_TRANSACTION = 1024 * 1024
/** Lets other writers in between two transactions. */
const PAUSE_MS = 50

let queue: MailUpdate[] = []
let queuedChars = 0
/** The last flush of the chain; flushes run one after another, whoever starts them. */
let lastFlush: Promise<void> = Promise.resolve()
let diskRefusedAt = Number.NEGATIVE_INFINITY

/** Whether the disk took no body after this moment of `performance.now()`. */
export function hasDiskRefusedSince(moment: number): boolean {
  return diskRefusedAt >= moment
}

/** The caller must start a flush after its last update. */
export function enqueueBodyUpdate(pid: number, updates: MailRow): void {
  queue.push({ pid, updates })
  queuedChars += String(updates.mail_body).length
}

/** Once enough is queued, starts a flush and waits only for the one before it: a producer is at most one flush ahead. */
export async function triggerBodyUpdateFlush(): Promise<void> {
  if (queue.length < BODIES_PER_TRANSACTION && queuedChars < CHARS_PER_TRANSACTION) return
  const previous = lastFlush
  void scheduleBodyFlush('db:flush-body-batch')
  await previous
}

/** Returns when every update queued so far is written or has failed. Never rejects. */
export function flushBodyUpdateQueue(): Promise<void> {
  return scheduleBodyFlush('db:flush-body-batch-final')
}

function scheduleBodyFlush(recordKey: string): Promise<void> {
  lastFlush = lastFlush.then(async () => {
    const updates = queue
    queue = []
    queuedChars = 0
    if (updates.length === 0) return
    const startedAt = performance.now()
    for (const [index, slice] of chunkArray(updates, BODIES_PER_TRANSACTION).entries()) {
      if (index > 0) await sleep(PAUSE_MS)
      await writeBodies(slice)
    }
    hydrationProfiler.record(recordKey, performance.now() - startedAt, { updates: updates.length })
    // A pass that ran while the update waited here did not see its mark.
    if (updates.some(({ updates }) => updates.crypto_content_status === 'pending')) scheduleCryptoFollowUp()
    noteBodyArrivals()
  })
  return lastFlush
}

/** One mail that cannot be written costs only itself. */
async function writeBodies(updates: MailUpdate[]): Promise<void> {
  await guarded('[sync] body update batch flush failed:', async () => {
    try {
      await withTransactionLock(() =>
        dbAsync.batch(buildMailUpdateByPidQueries(updates, `AND ${STILL_WANTS_BODY}`)),
      )
    } catch (error) {
      if (updates.length === 1 || isDiskRefusal(error)) {
        noteUnwritten(updates, error)
        throw error
      }
      for (const update of updates) await writeBodies([update])
    }
  })
}

/** They are fetched again by the next sync. A damaged database would not take them then, either. */
function noteUnwritten(updates: typeof queue, error: unknown): void {
  tellWhyUnstored(error)
  if (isDamagedError(error)) return
  if (isDiskRefusal(error)) diskRefusedAt = performance.now()
  for (const { pid } of updates) {
    const row = existingRowOf(pid)
    if (row) notePutOff(row.mailbox_id, [Number(row.uid)])
  }
}
