/*
 * Follows up an import: syncs the new accounts side by side, then the contacts, and tells the user
 * when it is done.
 */
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { syncContacts } from '#main/contacts/contactSync.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { showNotification } from '#main/runtime/SystemNotifications.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { AccountImportResult } from './importResults.ts'

/** Returns how many of the accounts have their mails here. Never rejects. */
export async function fetchMailsOf(accounts: AccountImportResult[]): Promise<number> {
  // Accounts that were not created, or that still wait for a sign-in, are left out.
  const ids = accounts.flatMap(({ createdAccountId, requiresAuthentication }) =>
    createdAccountId && !requiresAuthentication ? createdAccountId : [],
  )
  // Syncs twice, and has the windows reload in between so that they show what the first pass
  // brought. Only the second pass decides whether the account counts.
  const sync = async (id: number) => {
    await syncWhenFree([id], {}, { immediate: true })
    broadcast('refresh-all-mail-data-from-db')
    return syncWhenFree([id], {}, { immediate: true })
  }
  const synced = await Promise.all(ids.map(sync))
  return synced.filter(Boolean).length
}

/** Once everything is here. */
export async function finishImport(accountCount: number): Promise<void> {
  await syncContacts()
  // The contacts are synced even when no account came in; only the notification is dropped.
  if (accountCount === 0) return
  const count = { count: accountCount }
  showNotification('migration', 'main-window', {
    title: t('notifications.importCompleteTitle'),
    body:
      accountCount === 1
        ? t('notifications.importCompleteBodyOne', count)
        : t('notifications.importCompleteBodyMany', count),
    silent: true,
  })
}
