/*
 * Works through the queue of sent copies that have yet to reach the server. A run picks the
 * accounts with due jobs and handles them side by side, but the jobs of one account one after
 * another. Each job is claimed in the database, filed, given its flags and then deleted, requeued
 * or parked as failed. `busyAccounts` keeps a second run off an account, and the backoff of an
 * account ends its run early.
 */
import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import type { AppendRefusal } from '#main/connections/imapErrors.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { finishBeforeExit } from '#main/runtime/exitState.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { runFlagPhases } from './flagPhases.ts'
import {
  broadcastSentSyncStatus,
  deleteJob,
  getSentSyncStatus,
  listPendingSentCopies,
  reactivateFailedSentCopies,
  resetInterruptedSentCopies,
  type SentCopyJob,
  updateJob,
} from './SentCopyDAO.ts'
import {
  fileSentCopy,
  type QuotaRefusals,
  sentCopyRetryDelayMs,
  TOO_LONG_A_WAIT_MS,
} from './sentCopyUpload.ts'

const BATCH_SIZE = 10

const REFUSAL_ERRORS: Record<AppendRefusal, string> = {
  'over-quota': 'sent folder over quota',
  'too-big': 'mail too big for sent folder',
  'missing-folder': 'sent folder missing on server',
  rejected: 'sent copy refused by server',
}
/** Refusals that would come again and again. */
const PARKING_REFUSALS: (AppendRefusal | null)[] = ['over-quota', 'too-big']

// What has failed, and may fail again, goes behind the others.
const DUE = `
  SELECT id, mail_account_id FROM pending_sent_copies
  WHERE status = 'pending' AND next_attempt_at NOT BETWEEN @now + 1 AND @now + ${TOO_LONG_A_WAIT_MS}
  ORDER BY failure_streak, created_at, id`

/**
 * Repeats the check of the status, so a job that changed since it was chosen gives no row. The row
 * returned is the updated one: a job with 3 attempts behind it comes back with 4.
 */
const CLAIM = `
  UPDATE pending_sent_copies SET status = 'processing', attempts = attempts + 1
  WHERE id = ? AND status = 'pending' RETURNING *`

/** A slow server holds up its own account's copies alone. */
const busyAccounts = new Set<number>()

export const sentCopyRequests = {
  'sent-sync:unsynced-count': getSentSyncStatus,
  'sent-sync:list': listPendingSentCopies,

  'sent-sync:discard': (_event, id) => {
    deleteJob(id)
    broadcastSentSyncStatus()
    return true
  },

  'sent-sync:retry-all': async () => {
    reactivateFailedSentCopies('manual')
    await processSentCopies()
    return { pending: getSentSyncStatus().unsyncedCount }
  },
} satisfies Handlers

/** One attempt for each job that is due. Does nothing offline, or for an account whose run is still going. */
export async function processSentCopies(): Promise<void> {
  if (!networkMonitor.isOnline) return
  // A job still "processing" was cut off, unless its account is being worked on right now. Hence
  // the busy accounts are passed along.
  resetInterruptedSentCopies(busyAccounts)
  const accountIds = new Set(dueJobs().map(job => job.mail_account_id))
  await finishBeforeExit(Promise.all([...accountIds.difference(busyAccounts)].map(runAccount)))
}

/**
 * Marks the account as busy before the first await, so a call that comes in meanwhile already sees
 * it.
 */
async function runAccount(accountId: number): Promise<void> {
  busyAccounts.add(accountId)
  try {
    const quotaRefusals: QuotaRefusals = new Map()
    const tried = new Set<number>()
    // Chosen one by one, so that a mail sent during the run need not wait for the next.
    for (let job = claimNext(accountId, tried); job; job = claimNext(accountId, tried))
      await attempt(job, quotaRefusals)
  } finally {
    busyAccounts.delete(accountId)
    broadcastSentSyncStatus()
  }
}

/**
 * Due is a job whose time has come, but also one whose time lies beyond `TOO_LONG_A_WAIT_MS`, so
 * that a clock that was set back cannot strand it.
 */
function dueJobs(): Pick<SentCopyJob, 'id' | 'mail_account_id'>[] {
  return db.prepare<object, Pick<SentCopyJob, 'id' | 'mail_account_id'>>(DUE).all({ now: Date.now() })
}

/**
 * `tried` is needed because a requeued job is often due again at once and would be claimed
 * forever. It also caps a run at `BATCH_SIZE` jobs. The waiting is checked before each claim,
 * since the job before may have lost the connection.
 */
function claimNext(accountId: number, tried: Set<number>): SentCopyJob | undefined {
  const mustWait = isSignInPaused(accountId) || BackoffManager.isInBackoff(accountId)
  if (mustWait || tried.size >= BATCH_SIZE) return undefined
  const next = dueJobs().find(job => job.mail_account_id === accountId && !tried.has(job.id))
  if (!next) return undefined
  tried.add(next.id)
  return db.prepare<[number], SentCopyJob>(CLAIM).get(next.id)
}

/** A lost connection makes the account wait, any other failure the job alone. */
async function attempt(job: SentCopyJob, quotaRefusals: QuotaRefusals): Promise<void> {
  try {
    await runSentCopyJob(job, quotaRefusals)
  } catch (error) {
    if (isNetworkError(error)) {
      // Due again at once; it is the backoff that holds it up.
      requeue(job, errorMessage(error))
      BackoffManager.recordFailure(job.mail_account_id, errorMessage(error))
      return
    }
    console.error(`[SentCopy] Job ${job.id} failed:`, error)
    updateJob(job, { failure_streak: job.failure_streak + 1 })
    requeue(job, errorMessage(error), Date.now() + sentCopyRetryDelayMs(job.failure_streak))
  }
}

/**
 * A job is deleted only when its copy is filed and no flag is owed. Otherwise `park`, a full
 * folder or a mail that is too big stops it until it is reactivated, while other refusals are
 * tried again at `append_retry_at`.
 */
async function runSentCopyJob(job: SentCopyJob, quotaRefusals: QuotaRefusals): Promise<void> {
  const { again, park } = await fileSentCopy(job, quotaRefusals)
  const owed = again ?? (await runFlagPhases(job))
  if (owed) return requeue(job, owed)
  if (job.append_done) {
    deleteJob(job.id)
    BackoffManager.recordSuccess(job.mail_account_id)
    return
  }
  const reason = park ?? (job.append_refusal ? REFUSAL_ERRORS[job.append_refusal] : job.last_error)
  if (park || PARKING_REFUSALS.includes(job.append_refusal))
    updateJob(job, { status: 'failed', last_error: reason })
  else requeue(job, reason, job.append_retry_at)
}

function requeue(job: SentCopyJob, reason: string | null, nextAttemptAt = Date.now()): void {
  updateJob(job, { status: 'pending', last_error: reason, next_attempt_at: nextAttemptAt })
}
