/*
 * Takes one account through a whole pass: background hydration is asked to yield, the account is
 * looked up and synced, threads are built where they are due, and the windows are told. The
 * running mark is set before anything is awaited and taken back in a finally, so a second call for
 * the account is turned away meanwhile. An error in the sync itself becomes an outcome and does
 * not stop the steps behind it. Passes of other providers sit in a shared set, on which a Gmail
 * pass waits for a limited time.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { scheduleGmailLabelBackfill } from '#main/actions/bulk/GmailLabelBackfill.ts'
import { noteSyncCycleEnded } from '#main/connections/AccountSyncSoon.ts'
import { isFolderOperationRunning } from '#main/connections/FolderOperationHold.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import {
  accountNeedsThreadRebuild,
  isAccountDeleted,
  isEmailSyncActive,
  isShuttingDown,
  pruneDeletedAccounts,
  setEmailSyncRunning,
} from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { setSyncActive } from '#main/database/upkeep/walCheckpoints.ts'
import { guarded } from '#main/foundation/failures.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import {
  triggerBackgroundHydrationIfIdle,
  waitForHydrationToYield,
} from '#main/intake/hydration/backgroundHydration.ts'
import { cycleProfiler } from '#main/intake/SyncProfiler.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { buildThreadsForAccount } from '#main/threads/build/accountBuild.ts'
import { backfillReactionEventsForAccount } from '#main/threads/reactionEvents.ts'
import type { SyncFrame } from '../channels.ts'
import { runWorkHeldBackBySync, syncSingleAccountGuarded } from './accountRun.ts'
import { type CycleOutcome, quietSyncPayload, type SyncAsk } from './syncOptions.ts'

/** Gmail is slow, so its accounts let the others go first, but wait for no server that hangs. */
const GMAIL_LATER_MS = 10_000

/**
 * Gmail passes stay out of this set: one that found itself in it would wait for its own end until
 * the time is up.
 */
const cyclesBeforeGmail = new Set<Promise<unknown>>()

/** One pass over an account. Other accounts have their own cycles beside it. Only the sync requests call it. */
export async function runSyncCycle(accountId: number, ask: SyncAsk): Promise<CycleOutcome> {
  if (isShuttingDown()) return skip(accountId, 'application is shutting down', 'shutting-down')
  if (isEmailSyncActive(accountId)) return skip(accountId, 'another sync of it is already running', 'busy')
  if (isFolderOperationRunning(accountId))
    return skip(accountId, 'a folder is being renamed or deleted', 'busy')

  // No await may come between the checks above and this mark, or two calls could both find the
  // account idle.
  setEmailSyncRunning(accountId, true)
  setSyncActive(true)
  const cycle = runCycle(accountId, ask)
  // The pass is already under way here. If the provider cannot be read, it counts as one that
  // Gmail waits for.
  if (guarded('[Sync] reading the provider failed:', () => isGmailAccount(accountId), false)) return cycle
  cyclesBeforeGmail.add(cycle)
  try {
    // The await keeps the entry in the set until the pass has ended. Returning the bare promise
    // would run the finally at once.
    return await cycle
  } finally {
    cyclesBeforeGmail.delete(cycle)
  }
}

/**
 * Nothing has been marked or broadcast by then, so a skipped call has nothing for finishCycle to
 * undo.
 */
function skip(accountId: number, why: string, outcome: CycleOutcome): CycleOutcome {
  console.info(`[Sync] Skipping sync of account ${accountId} - ${why}`)
  return outcome
}

async function runCycle(accountId: number, ask: SyncAsk): Promise<CycleOutcome> {
  cycleProfiler.begin()
  // Start and done carry the same frame. An ask with folders ['INBOX'] gives { accountId, quiet:
  // true }, an empty ask just the id.
  const frame = { accountId, ...quietSyncPayload(ask) }
  try {
    broadcast('imap-sync-start', frame)
    await nextTurn()
    await cycleProfiler.time('wait-for-hydration-yield', () => waitForHydrationToYield(accountId))
    pruneDeletedAccounts(db.prepare<[], number>('SELECT id FROM mail_accounts').pluck().all())
    const account = findAccount(accountId)
    if (!account || account.isLocal) return 'no-account'
    // Only passes that are in the set at this moment count; one that starts later is not waited
    // for. With allSettled a failed pass is as good as a finished one.
    if (isGmailAccount(accountId))
      await withTimeout(Promise.allSettled(cyclesBeforeGmail), GMAIL_LATER_MS, () => {})

    // The sync fills this set as it goes, so what changed before a failure is still announced
    // below.
    const changedFolders = new Set<string>()
    const synced = await guarded(
      `Account ${accountId} sync failed:`,
      () => syncSingleAccountGuarded({ mailAccount: account, ask, changedFolders }),
      false,
    )
    await cycleProfiler.time('build-threads', () => buildThreads(accountId, ask))
    broadcast('imap-sync-progress', { stage: 'sync-finalizing', ...quietSyncPayload(ask) })
    if (changedFolders.size > 0) broadcast('mail:folders-synced', { mailboxIds: [...changedFolders] })
    broadcast('refresh-all-mail-data-from-db')
    // Has to come before the truth test, which would turn this non-empty string into 'synced'.
    if (synced === 'unfinished') return synced
    return synced ? 'synced' : 'failed'
  } finally {
    // Runs for 'no-account' and after an error as well. The caller gets its outcome only once this
    // is through.
    await finishCycle(accountId, frame)
  }
}

async function buildThreads(accountId: number, ask: SyncAsk): Promise<void> {
  // The marks outlive a quit.
  if (!accountNeedsThreadRebuild(accountId) || isAccountDeleted(accountId) || isShuttingDown()) return
  broadcast('imap-sync-progress', { stage: 'building-threads', accountCount: 1, ...quietSyncPayload(ask) })
  // A failed build is logged and goes no further: the outcome of the sync stands, and the
  // reactions are still tried.
  await buildThreadsForAccount(accountId).catch(error => {
    // A quit cuts the build off. Its mark outlives that, too.
    if (!isLeaving()) console.error(`Thread building failed for account ${accountId}:`, error)
  })
  // The account may have been deleted while the build was awaited.
  if (isAccountDeleted(accountId)) return
  await guarded(`[Reaction] post-build backfill failed for account ${accountId}:`, async () => {
    const created = await backfillReactionEventsForAccount(accountId)
    if (created > 0)
      console.info(
        `[Reaction] backfilled ${created} thread event(s) for account ${accountId} after thread building`,
      )
  })
}

async function finishCycle(accountId: number, frame: SyncFrame): Promise<void> {
  // The mark goes first, so that the work held back by the sync no longer finds the account busy.
  // The windows hear of the end after that work.
  setEmailSyncRunning(accountId, false)
  setSyncActive(false)
  await runWorkHeldBackBySync(accountId)
  guarded('[gmail-labels] backfill not scheduled:', () => scheduleGmailLabelBackfill('sync'))
  broadcast('imap-sync-done', frame)
  cycleProfiler.end()
  triggerBackgroundHydrationIfIdle(accountId)
  noteSyncCycleEnded(accountId)
}
