import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { syncContacts } from '#main/contacts/contactSync.ts'
import { guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { showNotification } from '#main/runtime/SystemNotifications.ts'
import { isAppLocked } from '#main/security/AppLockMain.ts'

/** The first sync of an account that the user has just added; a notification tells of its success. */
export async function syncNewAccount(accountId: number, accountName: unknown): Promise<boolean> {
  const target = Number.isSafeInteger(accountId) && accountId > 0 ? [accountId] : 'all'
  const synced = await syncWhenFree(target, {}, { immediate: true })
  broadcast('refresh-all-mail-data-from-db')
  await syncContacts()
  if (synced) guarded('Failed to show sync complete notification:', () => notifyDone(accountName))
  return synced
}

function notifyDone(account: unknown): void {
  const isNamed = typeof account === 'string' && account.trim() !== '' && !isAppLocked()
  showNotification('initial-sync', 'main-window', {
    title: t('notifications.syncCompleteTitle'),
    body: isNamed
      ? t('notifications.syncCompleteBodyAccount', { account })
      : t('notifications.syncCompleteBodyGeneric'),
    silent: true,
  })
}
