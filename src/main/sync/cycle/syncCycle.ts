import { setImmediate as nextTurn } from 'node:timers/promises'
import { findAllWithMailboxes, findByIdsWithMailboxes } from '#main/accounts/MailAccountDAO.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { setSyncActive } from '#main/database/upkeep/walCheckpoints.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { MailAccount } from '#main/foundation/records/MailAccount.ts'
import {
  triggerQueuedBackgroundHydration,
  waitForHydrationToYield,
} from '#main/intake/hydration/backgroundHydration.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { scheduleGmailLabelBackfill } from '#main/tags/gmail/GmailLabelBackfill.ts'
import { buildThreadsForAccount } from '#main/threads/build/accountBuild.ts'
import { backfillReactionEventsForAccount } from '#main/threads/reactionEvents.ts'
import { flushDeferredMailEvents } from '#main/threads/ThreadEventDAO.ts'
import { noteSyncCycleEnded } from '../AccountSyncSoon.ts'
import type { SyncFrame } from '../channels.ts'
import { isFolderOperationRunning } from '../FolderOperationHold.ts'
import { publishReport, SyncProfiler, setCurrentSyncProfiler } from '../SyncProfiler.ts'
import {
  accountNeedsThreadRebuild,
  hydratingAccounts,
  isAccountDeleted,
  isEmailSyncActive,
  isShuttingDown,
  pruneDeletedAccounts,
  setEmailSyncRunning,
} from '../SyncState.ts'
import { runWorkHeldBackBySync, syncSingleAccountGuarded } from './accountRun.ts'
import { takeChangedFolders } from './CycleFolderChanges.ts'
import { type CycleOutcome, isQuietSyncCycle, optionsForAccount, type SyncOptions } from './syncOptions.ts'

/** One pass over the accounts, without ids over all. Only the sync requests call it. */
export async function runSyncCycle(accountIds: number[] | null, options: SyncOptions): Promise<CycleOutcome> {
  if (isShuttingDown()) return skip('application is shutting down', 'shutting-down')
  if (isEmailSyncActive()) return skip('another sync is already running', 'busy')
  if (isFolderOperationRunning()) return skip('a folder is being renamed or deleted', 'busy')

  const profiler = new SyncProfiler('syncEmails')
  const frame = isQuietSyncCycle(accountIds, options) ? { quiet: true } : undefined
  setCurrentSyncProfiler(profiler)
  setEmailSyncRunning(true)
  setSyncActive(true)
  takeChangedFolders()
  try {
    broadcast('imap-sync-start', frame)
    await nextTurn()
    await profiler.time('wait-for-hydration-yield', () =>
      Promise.all((accountIds ?? [...hydratingAccounts]).map(id => waitForHydrationToYield(id))),
    )
    const accounts = profiler.timeSync('load-accounts', () => loadAccounts(accountIds))
    if (accounts.length === 0) {
      console.info('no mail accounts configured in database')
      return { status: 'no-accounts' }
    }
    const synced = await profiler.time('sync-all-accounts', () => runAccounts(accounts, options, profiler))
    await profiler.time('build-threads-all', () => buildThreads([...synced.keys()], frame))

    broadcast('imap-sync-progress', { stage: 'sync-finalizing', ...frame })
    const mailboxIds = takeChangedFolders()
    if (mailboxIds.length > 0) broadcast('mail:folders-synced', { mailboxIds })
    broadcast('refresh-all-mail-data-from-db')
    return { status: 'ran', ok: [...synced.values()].every(Boolean), accounts: synced }
  } finally {
    await finishCycle(profiler, frame)
  }
}

function skip(why: string, status: 'busy' | 'shutting-down'): CycleOutcome {
  console.info(`[Sync] Skipping sync - ${why}`)
  return { status }
}

function loadAccounts(accountIds: number[] | null): MailAccount[] {
  pruneDeletedAccounts(db.prepare<[], number>('SELECT id FROM mail_accounts').pluck().all())
  const accounts = accountIds ? findByIdsWithMailboxes(accountIds) : findAllWithMailboxes()
  return accounts.filter(account => !account.isLocal)
}

/** Side by side; Gmail accounts, which are slow, only after all others. */
async function runAccounts(
  accounts: MailAccount[],
  options: SyncOptions,
  profiler: SyncProfiler,
): Promise<Map<number, boolean>> {
  const synced = new Map<number, boolean>()
  const run = async (account: MailAccount) => {
    const sync = () => syncSingleAccountGuarded(account, optionsForAccount(options, account.id), profiler)
    synced.set(account.id, await guarded(`Account ${account.id} sync failed:`, sync, false))
  }
  const isGmail = (account: MailAccount) => account.provider?.toLowerCase() === 'gmail'
  await Promise.all(accounts.filter(account => !isGmail(account)).map(run))
  await Promise.all(accounts.filter(isGmail).map(run))
  return synced
}

async function buildThreads(accountIds: number[], frame: SyncFrame | undefined): Promise<void> {
  const due = accountIds.filter(id => accountNeedsThreadRebuild(id) && !isAccountDeleted(id))
  // The marks outlive a quit.
  if (due.length === 0 || isShuttingDown()) return
  broadcast('imap-sync-progress', { stage: 'building-threads', accountCount: due.length, ...frame })
  await Promise.all(
    due.map(id => guarded(`Thread building failed for account ${id}:`, () => buildThreadsForAccount(id))),
  )
  await guarded('[history] writing the entries that waited for their thread failed:', () =>
    flushDeferredMailEvents(),
  )
  for (const id of due.filter(id => !isAccountDeleted(id))) {
    await guarded(`[Reaction] post-build backfill failed for account ${id}:`, async () => {
      const created = await backfillReactionEventsForAccount(id)
      if (created > 0)
        console.info(
          `[Reaction] backfilled ${created} thread event(s) for account ${id} after thread building`,
        )
    })
  }
}

async function finishCycle(profiler: SyncProfiler, frame: SyncFrame | undefined): Promise<void> {
  setEmailSyncRunning(false)
  setSyncActive(false)
  setCurrentSyncProfiler(null)
  await runWorkHeldBackBySync()
  guarded('[gmail-labels] backfill not scheduled:', () => scheduleGmailLabelBackfill('sync'))
  broadcast('imap-sync-done', frame)
  publishReport(profiler, '[Sync]')
  triggerQueuedBackgroundHydration()
  noteSyncCycleEnded()
}
