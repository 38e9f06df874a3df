/*
 * Holds three jobs for the time after a start: a first sync of all accounts, a scan for rows of
 * older UID generations, and a repair of duplicate rows that hands those without text to the
 * hydration. They share no state here and can be called separately.
 */
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { isShuttingDown } from '#main/connections/SyncState.ts'
import { guarded } from '#main/foundation/failures.ts'
import {
  enqueueBackgroundHydration,
  triggerBackgroundHydrationIfIdle,
} from '#main/intake/hydration/backgroundHydration.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import { scanForOlderUidGenerations } from '#main/localCopy/folders/UidRemapPending.ts'
import { healOrphanedDupRows } from './reconcile/OrphanedDupRows.ts'
import { markAccountsForThreadBuildRefresh, shouldRunStartupThreadRebuild } from './threadRebuild.ts'

/** What runs once after each start, a few seconds after the main window has loaded. */

export async function runFirstSync(): Promise<void> {
  // Settles it for a database that has no mails yet, so that no rebuild follows the first ones.
  shouldRunStartupThreadRebuild()
  // The marking runs before the sync and yields a function that records it, called after the sync.
  // If the marking failed there is nothing to call, hence the optional call; during a shutdown the
  // record is left out.
  const recordRefresh = guarded(
    '[ThreadBuilder] Could not mark the accounts for the thread build refresh:',
    markAccountsForThreadBuildRefresh,
  )
  await syncWhenFree('all', {}, { immediate: true })
  if (!isShuttingDown()) await recordRefresh?.()
}

export async function scanUidGenerationsInBackground(): Promise<void> {
  const marked = await scanForOlderUidGenerations(isShuttingDown)
  if (!marked?.length) return
  console.info(
    `[uid-remap] ${marked.length} folder(s) hold rows of an older UIDVALIDITY and get a remap pass on their next sync`,
  )
}

export async function healOrphanedDupRowsInBackground(): Promise<void> {
  const { renamed, textless } = await healOrphanedDupRows()
  // Hydration is queued by folder, so the copies are grouped first. A folder that no longer exists
  // is passed over.
  for (const [mailboxId, copies] of Map.groupBy(textless, copy => copy.mailbox_id)) {
    const folder = findFolder(mailboxId)
    if (!folder) continue
    enqueueBackgroundHydration(
      folder.mail_account_id,
      mailboxId,
      folder.path,
      copies.map(({ uid }) => uid),
    )
    triggerBackgroundHydrationIfIdle(folder.mail_account_id)
  }
  if (renamed + textless.length === 0) return
  console.info(
    `[dup-rows] ${renamed} second copy(ies) whose first copy has gone took the plain Message-ID back, ${textless.length} without text went back to the hydration`,
  )
}
