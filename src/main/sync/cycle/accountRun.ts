import { setTimeout as sleep } from 'node:timers/promises'
import { processDeferredAutomationQueue } from '#main/automation/engine/deferredQueue.ts'
import {
  ACCOUNT_SYNC_DEADLINE_MS,
  AccountSyncTimeoutError,
  type WatchedRun,
  withAccountSyncDeadline,
} from '#main/connections/AccountSyncWatchdog.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import {
  bridgeTrustProblemOf,
  ImapConnectUnavailableError,
  isMissingCredentialsFailure,
  isReauthRequiredFailure,
} from '#main/connections/leaseErrors.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import {
  abandonAccountBatchSync,
  beginAccountBatchSync,
  endAccountBatchSync,
  isAccountDeleted,
  isShuttingDown,
} from '#main/connections/SyncState.ts'
import { certificateNamesOf, certificateProblemOf } from '#main/connections/trust/TlsVerificationError.ts'
import { cleanupImapConnectionForAccount } from '#main/connections/useImapflow.ts'
import { guarded } from '#main/foundation/failures.ts'
import { noteBodyArrivals } from '#main/intake/bodyArrivals.ts'
import { mayBeClosed } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { awakeMsSince } from '#main/runtime/SystemWake.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { SyncProgress } from '../channels.ts'
import { type AttemptOrder, syncSingleAccountAttempt } from './accountAttempt.ts'
import {
  getErrorDescription,
  isAuthRejection,
  isSyncRetryableError,
  syncAttemptWorthRepeating,
} from './syncFailures.ts'
import { quietSyncPayload } from './syncOptions.ts'

const SYNC_MAX_RETRIES = 3
/** Doubles with each attempt. */
const SYNC_BASE_RETRY_DELAY_MS = 2_000
/** Right after a start, the network may not be up yet. */
const FAILURES_BY_CHANCE = 3
/** A run that has told of mails so lately does not hang. */
const AT_WORK_MS = 2 * 60_000

type AccountRun = Omit<AttemptOrder, 'token'>

/**
 * What a cycle tries: it minds the back-off, makes up to three attempts and has a deadline. True when the account
 * synced. "unfinished": it has more mail than one cycle brings. Rejects with a failure that trying again will not fix,
 * such as a refused password.
 */
export async function syncSingleAccountGuarded(
  order: Omit<AccountRun, 'emitProgress' | 'watch'>,
): Promise<boolean | 'unfinished'> {
  const { id: accountId, name: accountName, email_address: accountEmail } = order.mailAccount
  let progressAt = 0
  const emitProgress = (progress: SyncProgress) => {
    progressAt = Date.now()
    broadcast('imap-sync-progress', {
      accountId,
      accountName,
      accountEmail,
      ...progress,
      ...quietSyncPayload(order.ask),
    })
  }
  const start = (watch: WatchedRun) => syncSingleAccountWithRetry({ ...order, emitProgress, watch })
  try {
    return await withAccountSyncDeadline(accountId, start, ACCOUNT_SYNC_DEADLINE_MS, awakeMsSince)
  } catch (error) {
    if (!(error instanceof AccountSyncTimeoutError)) throw error
    abandonAccountBatchSync(accountId)
    const isAtWork = awakeMsSince(progressAt) < AT_WORK_MS
    if (!isAtWork) {
      const nextRetryMs = BackoffManager.recordStall(accountId, error.message)
      console.error(
        `[syncSingleAccount] ${error.message}. Next sync will wait ${seconds(nextRetryMs)}s before attempting.`,
      )
      emitProgress({ stage: 'account-failed', error: error.message, nextRetryMs })
    }
    await cleanupImapConnectionForAccount(accountId)
    return isAtWork && 'unfinished'
  }
}

async function syncSingleAccountWithRetry(run: AccountRun): Promise<boolean> {
  const accountId = run.mailAccount.id
  if (waitsOutBackoff(run)) return false
  for (
    let attempt = 1;
    !isAccountDeleted(accountId) && !isShuttingDown() && !run.watch.abandoned;
    attempt++
  ) {
    try {
      const outcome = await syncSingleAccount(run)
      if (outcome !== 'stopped') BackoffManager.recordSuccess(accountId)
      return outcome === 'synced'
    } catch (error) {
      if (certificateProblemOf(error) && (await isKeptByNetwork(run))) return false
      const retryDelayMs = await reportFailure(run, error, attempt)
      if (retryDelayMs === null) return false
      await cleanupImapConnectionForAccount(accountId)
      await sleep(retryDelayMs)
    }
  }
  return false
}

/** In a hotel, a login page answers in place of the server, which is no less trusted for that. */
async function isKeptByNetwork({ mailAccount: { id }, emitProgress }: AccountRun): Promise<boolean> {
  if (await networkMonitor.lookCloser()) return false
  emitProgress({ stage: 'account-failed', nextRetryMs: BackoffManager.recordFailure(id) })
  return true
}

/** A cycle never sleeps through a back-off: it leaves the account to a later one. */
function waitsOutBackoff({ mailAccount: { id }, ask, emitProgress }: AccountRun): boolean {
  if (!BackoffManager.isInBackoff(id)) return false
  if (ask.userRequested) {
    console.info(`[syncSingleAccount] Account ${id} in backoff, trying now: the user asked for this sync`)
    BackoffManager.clearBackoff(id)
    return false
  }
  const remainingMs = BackoffManager.getRemainingBackoffMs(id)
  const consecutiveFailures = BackoffManager.getState(id)?.consecutiveFailures ?? 0
  console.info(
    `[syncSingleAccount] Account ${id} in backoff (${consecutiveFailures} failures), skipped in this cycle, next attempt possible in ${seconds(remainingMs)}s`,
  )
  emitProgress({ stage: 'account-backoff', remainingMs, consecutiveFailures })
  if (needsUser(id)) emitProgress({ stage: 'account-failed', nextRetryMs: 0 })
  return true
}

/** While others answer, a server that has not for days may have another name now. */
function needsUser(accountId: number): boolean {
  return failsForLong(accountId) && networkMonitor.isOnline && mayBeClosed(accountId)
}

function failsForLong(accountId: number): boolean {
  return (BackoffManager.getState(accountId)?.consecutiveFailures ?? 0) >= FAILURES_BY_CHANCE
}

/** The wait before the next attempt, or null when there is none. Throws a permanent failure on. */
async function reportFailure(
  { mailAccount: { id }, ask, emitProgress }: AccountRun,
  failure: unknown,
  attempt: number,
): Promise<number | null> {
  const error = getErrorDescription(failure)
  if (!isSyncRetryableError(failure)) {
    console.error(`[syncSingleAccount] Non-retryable error for account ${id}:`, error)
    emitProgress({
      stage: 'account-failed',
      error,
      nextRetryMs: 0,
      isAuthFailure: isAuthRejection(failure),
      bridgeTrustProblem: bridgeTrustProblemOf(failure),
      certificateProblem: certificateProblemOf(failure),
      certificateNames: certificateNamesOf(failure),
      credentialsMissing: isMissingCredentialsFailure(failure),
      reauthRequired: isReauthRequiredFailure(failure),
    })
    throw failure
  }
  const nextRetryMs = BackoffManager.recordFailure(id, error)
  if (attempt === SYNC_MAX_RETRIES || !syncAttemptWorthRepeating(failure)) {
    console.error(
      `[syncSingleAccount] Gave up account ${id} for this cycle after ${attempt} attempt(s). Next sync will wait ${seconds(nextRetryMs)}s before attempting. Error: ${error}`,
    )
    // That it is this server alone, the last check may not know yet.
    const isSilent = failure instanceof ImapConnectUnavailableError && (await networkMonitor.checkNow())
    const isAwaited = ask.userRequested === true
    if (isSilent && needsUser(id)) emitProgress({ stage: 'account-failed', error, nextRetryMs: 0 })
    else if (isSilent && (isAwaited || failsForLong(id)))
      emitProgress({ stage: 'account-failed', error, nextRetryMs, isSilent, isAwaited })
    else emitProgress({ stage: 'account-failed', error, nextRetryMs })
    return null
  }
  const retryDelayMs = SYNC_BASE_RETRY_DELAY_MS * 2 ** (attempt - 1)
  console.warn(
    `[syncSingleAccount] Attempt ${attempt}/${SYNC_MAX_RETRIES} failed for account ${id}, retrying in ${seconds(retryDelayMs)}s... (${error})`,
  )
  emitProgress({ stage: 'account-retry', attempt, maxAttempts: SYNC_MAX_RETRIES, retryDelayMs, error })
  return retryDelayMs
}

async function syncSingleAccount(run: AccountRun) {
  const token = beginAccountBatchSync(run.mailAccount.id)
  try {
    return await syncSingleAccountAttempt({ ...run, token })
  } finally {
    endAccountBatchSync(run.mailAccount.id, token)
    void runWorkHeldBackBySync(run.mailAccount.id)
  }
}

/** What wanted a connection that the account's sync was using. Never rejects. */
export async function runWorkHeldBackBySync(accountId: number): Promise<void> {
  await guarded('[sync] work that was held back by the sync failed:', async () => {
    await processDeferredAutomationQueue(accountId)
    noteBodyArrivals()
  })
}

function seconds(ms: number): number {
  return Math.round(ms / 1000)
}
