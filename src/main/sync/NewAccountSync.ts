import { guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { revealMainWindow } from '#main/runtime/mainWindowState.ts'
import { notifications } from '#platform/notifications.ts'
import { syncWhenFree } from './AccountSyncSoon.ts'

/** The first sync of an account that the user has just added; a notification tells of its success. */
export async function syncNewAccount(accountId: number, accountName: unknown): Promise<boolean> {
  const target = Number.isSafeInteger(accountId) && accountId > 0 ? [accountId] : 'all'
  const synced = await syncWhenFree(target, {}, { immediate: true })
  broadcast('refresh-all-mail-data-from-db')
  if (synced) guarded('Failed to show sync complete notification:', () => notifyDone(accountName))
  return synced
}

function notifyDone(account: unknown): void {
  const isNamed = typeof account === 'string' && account.trim() !== ''
  const notification = notifications.create({
    title: t('notifications.syncCompleteTitle'),
    body: isNamed
      ? t('notifications.syncCompleteBodyAccount', { account })
      : t('notifications.syncCompleteBodyGeneric'),
    silent: true,
  })
  notification.on('click', () => revealMainWindow())
  notification.show()
}
