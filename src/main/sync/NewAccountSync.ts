/*
 * Brings in an account's mail right after setup, then its contacts, and reports the result. The
 * mail part repeats, paced by the account's back-off, so the promise may stay pending through
 * several waits. Windows are refreshed and contacts fetched even when the mail sync failed; only
 * the notification depends on success.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { syncContacts } from '#main/contacts/contactSync.ts'
import { guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { showNotification } from '#main/runtime/SystemNotifications.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { isAppLocked } from '#main/security/AppLockMain.ts'

/** The first sync of an account that the user has just added; a notification tells of its success. */
export async function syncNewAccount(accountId: number, accountName: unknown): Promise<boolean> {
  // An id such as 0 or NaN widens the sync to all accounts. That target has no back-off of its own
  // here, so it gets one try.
  const target = Number.isSafeInteger(accountId) && accountId > 0 ? ([accountId] as const) : 'all'
  const synced = await firstSync(target)
  broadcast('refresh-all-mail-data-from-db')
  await syncContacts()
  if (synced) guarded('Failed to show sync complete notification:', () => notifyDone(accountName))
  return synced
}

/** Tries again as soon as the back-off allows: until the next periodic sync, the account would stay without mail. */
async function firstSync(target: 'all' | readonly [accountId: number]): Promise<boolean> {
  for (;;) {
    if (await syncWhenFree(target, {}, { immediate: true })) return true
    const waitMs = target === 'all' ? 0 : BackoffManager.getRemainingBackoffMs(target[0])
    // A failure without a back-off ends the loop, which would otherwise spin without a pause.
    if (waitMs === 0) return false
    // With `ref: false` this wait alone does not keep the process alive.
    await sleep(waitMs, undefined, { ref: false })
    // The account may have been removed during the wait.
    if (target !== 'all' && !findAccount(target[0])) return false
  }
}

function notifyDone(account: unknown): void {
  // While the app is locked, the notification leaves the account's name out.
  const isNamed = typeof account === 'string' && account.trim() !== '' && !isAppLocked()
  showNotification('initial-sync', 'main-window', {
    title: t('notifications.syncCompleteTitle'),
    body: isNamed
      ? t('notifications.syncCompleteBodyAccount', { account })
      : t('notifications.syncCompleteBodyGeneric'),
    silent: true,
  })
}
