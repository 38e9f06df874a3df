import { setTimeout as sleep } from 'node:timers/promises'
import { isAccountDeleted } from '#main/connections/SyncState.ts'
import { commitDurably } from '#main/database/commitDurably.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { codeOf, guarded } from '#main/foundation/failures.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { wasThreadEnded } from '#main/mime/parser/messageThreads.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { PendingSentCopy, PostSendAction, SentSyncStatus } from '../channels.ts'
import {
  deleteRawMail,
  deleteRawMailsExcept,
  keepRawMail,
  persistRawMail,
  rawMailExists,
} from './rawCopies.ts'

/**
 * What is still to do on the server after SMTP accepted a mail: its copy in the Sent folder,
 * and the marks on the mail that it answers. No number of attempts ends such a job.
 */

export type MarkPhase = 'answered' | 'forwarded' | 'redirected' | 'post_send'

export interface SentCopyJob extends PendingSentCopy, Record<`${MarkPhase}_${'done' | 'attempts'}`, number> {
  /** For a redirect that of the redirected mail, which its copy shares. */
  message_id: string | null
  resent_message_id: string | null
  raw_file: string | null
  /** The row that shows the mail until its copy is there. */
  local_mail_pid: number | null
  in_reply_to: string | null
  forwarded_of: string | null
  redirected_pid: number | null
  post_send_action: PostSendAction | null
  original_account_id: number | null
  /** Runs that looked in vain for the copy which the provider files itself. */
  sync_attempts: number
  next_attempt_at: number
  failure_streak: number
  /** The copy may be on the server although no attempt is counted. */
  probe_first: number
}

/** `raw_file` is the file that `withStoredCopy` handed over; null when there is no copy. */
type NewSentCopy = Partial<SentCopyJob> & Pick<SentCopyJob, 'mail_account_id' | 'raw_file'>

/** A younger job is the normal traffic of a send, which the user need not see. */
const SENT_COPY_UI_GRACE_MS = 60_000
const BACKLOG_WARN_THRESHOLD = 100
const STORE_AGAIN_MS = 3_000

type NewJob = { accountId: number; file: string | null }

const INSERT = `
  INSERT INTO pending_sent_copies (
    mail_account_id, message_id, raw_file, subject, in_reply_to, forwarded_of, post_send_action, redirected_pid,
    resent_message_id, original_account_id, append_done, created_at
  ) VALUES (
    @accountId, @messageId, @file, @subject, @inReplyTo, @forwardedOf, @postSendAction, @redirectedPid,
    @resentMessageId, @originalAccountId, @appendDone, @now
  )`

const STATUS = `
  SELECT COUNT(*) AS unsyncedCount, COUNT(*) FILTER (WHERE status = 'failed') AS parkedCount
  FROM pending_sent_copies WHERE status != 'processing' AND created_at < ?`

const LIST = `
  SELECT id, mail_account_id, subject, status, attempts, last_error, created_at, append_done, append_refusal,
    server_reason, append_retry_at
  FROM pending_sent_copies WHERE status IN ('pending', 'failed') AND created_at < ? ORDER BY created_at, id`

/** Mails on their way to their server, whose copies no job names yet. */
let copiesAhead = 0
/** The files of jobs that the database does not take yet, mostly since the disk is full. */
const waitingForJob = new Set<string | null>()

/**
 * Stores a mail's Sent copy before `deliver` hands the mail over: a crash right after the server took it would find the
 * outbox and the draft cleared away, and with them the files. A copy that no job names in the end goes.
 */
export async function withStoredCopy<Result>(
  raw: Buffer | Promise<Buffer>,
  deliver: (file: string | null) => Promise<Result>,
): Promise<Result> {
  copiesAhead++
  let file: string | null = null
  try {
    file = await storeCopy(raw)
    return await deliver(file)
  } finally {
    copiesAhead--
    const stored = file
    if (stored) guarded('[SentCopy] The next clean-up looks after a copy:', () => dropUnlessNamed(stored))
  }
}

async function storeCopy(raw: Buffer | Promise<Buffer>): Promise<string | null> {
  let bytes: Buffer | undefined
  try {
    bytes = await raw
    return await persistRawMail(bytes)
  } catch (error) {
    // The app quits, and the mail leaves after the next start. Now it would leave without a copy.
    if (wasThreadEnded(error)) throw error
    console.error('[SentCopy] Failed to store the Sent copy:', error)
    if (!bytes) return null
    return keepRawMail(bytes)
  }
}

function dropUnlessNamed(file: string): void {
  if (waitingForJob.has(file)) return
  if (!db.prepare('SELECT 1 FROM pending_sent_copies WHERE raw_file = ?').get(file)) deleteRawMail(file)
}

/**
 * Returns the job's id, or null when there is nothing to do, or the database cannot be written to: then the job follows.
 * A throw must not fail the send: the mail is out.
 */
export function enqueueSentCopy(copy: NewSentCopy): number | null {
  const redirectedPid = positiveInt(copy.redirected_pid)
  if (!copy.raw_file && !copy.in_reply_to && !copy.forwarded_of && !redirectedPid) return null
  const job = {
    accountId: copy.mail_account_id,
    messageId: copy.message_id || null,
    file: copy.raw_file,
    subject: copy.subject || null,
    inReplyTo: copy.in_reply_to || null,
    forwardedOf: copy.forwarded_of || null,
    postSendAction: copy.post_send_action || null,
    redirectedPid,
    resentMessageId: copy.resent_message_id || null,
    originalAccountId: positiveInt(copy.original_account_id),
    appendDone: copy.raw_file ? 0 : 1,
    now: Date.now(),
  }
  try {
    return insertJob(job)
  } catch (error) {
    if (!/^SQLITE_(?!CONSTRAINT)/.test(codeOf(error))) throw error
    void insertLater(job)
    return null
  }
}

function insertJob(job: NewJob): number {
  // It is the proof that the mail is out. After a power failure without it, the mail would go out again.
  const { lastInsertRowid } = commitDurably(() => db.prepare(INSERT).run(job))
  broadcastSentSyncStatus()
  return Number(lastInsertRowid)
}

async function insertLater(job: NewJob): Promise<void> {
  waitingForJob.add(job.file)
  const insert = () => insertJob(job)
  do await sleep(STORE_AGAIN_MS, undefined, { ref: false })
  while (
    !isLeaving() &&
    !isAccountDeleted(job.accountId) &&
    !guarded('[SentCopy] A job still cannot be written:', insert)
  )
  waitingForJob.delete(job.file)
}

export function attachLocalMailPid(id: number, pid: number): void {
  guarded('[SentCopy] Failed to attach local mail pid:', () =>
    db.prepare('UPDATE pending_sent_copies SET local_mail_pid = @pid WHERE id = @id').run({ id, pid }),
  )
}

/** Writes the row and the record alike. */
export function updateJob(job: SentCopyJob, changes: Partial<SentCopyJob>): void {
  const assignments = Object.keys(changes).map(column => `${column} = @${column}`)
  db.prepare(`UPDATE pending_sent_copies SET ${assignments.join(', ')} WHERE id = @id`).run({
    ...changes,
    id: job.id,
  })
  Object.assign(job, changes)
}

/** The row goes first: a file without a row is swept away, a row without its file would alarm the user. */
export function deleteJob(id: number): void {
  const row = db
    .prepare<[number], Pick<SentCopyJob, 'raw_file'>>(
      'DELETE FROM pending_sent_copies WHERE id = ? RETURNING raw_file',
    )
    .get(id)
  deleteRawMail(row?.raw_file)
}

/** The marks that such a job owes on other mails are still set. An upload that runs is not called back. */
export function dropCopiesOfMails(pids: readonly number[]): void {
  const waiting = jobsWhere("append_done = 0 AND status <> 'processing' AND local_mail_pid IS NOT NULL")
  const dropped = waiting.filter(job => pids.includes(job.local_mail_pid!))
  for (const job of dropped) {
    const file = job.raw_file
    updateJob(job, { append_done: 1, raw_file: null, status: 'pending', next_attempt_at: 0 })
    deleteRawMail(file)
  }
  if (dropped.length > 0) broadcastSentSyncStatus()
}

export function getSentSyncStatus(): SentSyncStatus {
  return db.prepare<[number], SentSyncStatus>(STATUS).get(Date.now() - SENT_COPY_UI_GRACE_MS)!
}

export function listPendingSentCopies(): PendingSentCopy[] {
  return db.prepare<[number], PendingSentCopy>(LIST).all(Date.now() - SENT_COPY_UI_GRACE_MS)
}

export function broadcastSentSyncStatus(): void {
  guarded('[SentCopy] could not announce the counts:', () =>
    broadcast('sent-sync:changed', getSentSyncStatus()),
  )
}

/** But for accounts whose jobs are being worked on. Reads first: even an update of nothing takes the write lock. */
export function resetInterruptedSentCopies(busyAccounts: ReadonlySet<number> = new Set()): void {
  for (const { id, mail_account_id } of jobsWhere("status = 'processing'"))
    if (!busyAccounts.has(mail_account_id))
      db.prepare("UPDATE pending_sent_copies SET status = 'pending' WHERE id = ?").run(id)
}

/** The world may have changed. A mail that is too big stays so, and only the user brings it back. */
export function reactivateFailedSentCopies(scope: 'automatic' | 'manual' = 'automatic'): void {
  const withoutWait = 'next_attempt_at = 0, append_retry_at = 0, failure_streak = 0'
  db.prepare(
    `UPDATE pending_sent_copies
     SET status = 'pending', ${withoutWait}, probe_first = probe_first OR attempts > 0, attempts = 0
     WHERE status = 'failed' AND (? = 'manual' OR append_refusal IS NOT 'too-big')`,
  ).run(scope)
  if (scope === 'manual')
    db.prepare(`UPDATE pending_sent_copies SET ${withoutWait} WHERE status = 'pending'`).run()
  broadcastSentSyncStatus()
}

export function pullSentCopyRetriesBack(stepMs: number): void {
  guarded('[SentCopy] pullSentCopyRetriesBack failed:', () => {
    for (const column of ['next_attempt_at', 'append_retry_at']) {
      const pull = `UPDATE pending_sent_copies SET ${column} = MAX(@now, ${column} - @stepMs) WHERE ${column} > @now`
      db.prepare(pull).run({ now: Date.now(), stepMs: Math.round(stepMs) })
    }
    broadcastSentSyncStatus()
  })
}

/** A job whose file is gone is parked, never deleted: it is the only trace of a copy that the server lacks. */
export function cleanupOrphanedSentCopies(): void {
  const jobs = jobsWhere('TRUE')
  if (copiesAhead === 0)
    guarded('[SentCopy] Orphaned file cleanup failed:', () =>
      deleteRawMailsExcept(new Set([...waitingForJob, ...jobs.map(job => job.raw_file)])),
    )
  for (const job of jobs) {
    if (job.raw_file && !job.append_done && !rawMailExists(job.raw_file))
      updateJob(job, { status: 'failed', last_error: 'raw file missing' })
  }
  if (jobs.length >= BACKLOG_WARN_THRESHOLD)
    console.warn(`[SentCopy] ${jobs.length} pending sent copies -- these hold raw mail on disk.`)
  broadcastSentSyncStatus()
}

function jobsWhere(condition: string): SentCopyJob[] {
  return db.prepare<[], SentCopyJob>(`SELECT * FROM pending_sent_copies WHERE ${condition}`).all()
}
