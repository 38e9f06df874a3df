import type { AccountRecord } from '#main/accounts/channels.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

let lastSave = Promise.resolve()

/**
 * A field that is left out would be cleared, so the whole record goes along. Each save waits
 * for the one before, whose changes it would undo otherwise.
 */
export function saveAccount(id: number, changes: Partial<AccountRecord>): void {
  lastSave = lastSave.then(() => save(id, changes))
}

async function save(id: number, changes: Partial<AccountRecord>): Promise<void> {
  const { accounts, loadAccounts } = useMailAccounts()
  const account = accounts.value.find(account => account.id === id)
  if (!account) return
  const { mailboxes: _folders, ...settings } = { ...account, ...changes }
  try {
    await window.emailAPI.createOrUpdateMailaccount(settings)
  } catch (error) {
    console.error('The account could not be saved:', error)
    useToast().error(t('settings.accounts.notSaved'))
  }
  await loadAccounts()
}
