import { accountServices } from '#main/connections/accountServices.ts'
import { getSetupEncryptionKeyForDisplay, isFirstRunPending } from '#main/database/encryption/databaseKey.ts'
import { applyDatabaseEncryptionChoice } from '#main/database/encryption/encryptionChoice.ts'
import { clearNewKeyNotice } from '#main/database/encryption/localDataReset.ts'
import { isSecureStorageAvailable } from '#main/database/encryption/SecureStorage.ts'
import { isDatabaseOpenedEncrypted } from '#main/database/sqliteDatabase.ts'
import { answerOrFailure, guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { broadcastAppSettings } from '#main/runtime/IPC-Store.ts'
import { becomeMailClient } from '#main/runtime/mailClient.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { store } from '#main/runtime/Store.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import { secureStorage } from '#platform/secureStorage.ts'
import type { Page } from '#platform/types.ts'
import { type FirstRunAnswers, withFirstRunAnswers } from './firstRunAnswers.ts'

/** To be called before the first window opens. */
export function setupRequests() {
  /**
   * The wizard may read the recovery key without a proof, for there is nothing yet that
   * it opens. That ends with the first run, whatever the settings file says afterwards.
   */
  let mayShowKey = isFirstRunPending()
  let hasOfferedKeyring = false

  return {
    'setup:check-needed': () => isFirstRunPending(),
    'setup:check-account-setup-needed': isAccountSetupNeeded,

    'setup:get-encryption-key-for-display': () =>
      answerOrFailure('[Setup] Failed to get key for display:', () => {
        if (!mayShowKey || !isFirstRunPending()) return { success: false, error: 'The setup is completed' }
        const key = getSetupEncryptionKeyForDisplay()
        return key ? { success: true, key } : { success: false, error: 'Failed to retrieve database key' }
      }),

    'setup:complete': (event, answers) =>
      answerOrFailure('[Setup] Failed to complete setup:', async () => {
        storeAnswers(answers)
        mayShowKey = false
        await finishFirstRun(answers.databaseEncryption === true, event.page)
        return { success: true }
      }),

    'security:is-secure-storage-available': () =>
      guarded(
        '[Security] is-secure-storage-available failed:',
        async () => {
          // Whoever declines in the wizard is not asked again for the first account.
          if (isFirstRunPending() || !hasOfferedKeyring) await secureStorage.setUp()
          hasOfferedKeyring = true
          return { available: isSecureStorageAvailable() }
        },
        { available: false },
      ),
  } satisfies Handlers
}

function storeAnswers(answers: FirstRunAnswers): void {
  store.set('appSettings', withFirstRunAnswers(Object(store.get('appSettings')), answers))
  if (answers.defaultMailApp !== true) return
  try {
    becomeMailClient()
  } catch (error) {
    console.error('[Setup] Failed to register as default mail client:', error)
  }
}

/** The first run counts as completed from here on, whatever fails. */
async function finishFirstRun(encrypt: boolean, page: Page): Promise<void> {
  try {
    // The wizard has just shown the key.
    clearNewKeyNotice()
  } catch {
    // The notice then comes once more than needed.
  }
  broadcastAppSettings()
  try {
    await applyDatabaseEncryptionChoice(encrypt)
  } catch (error) {
    console.error('[Setup] Failed to apply database encryption choice:', error)
  }
  // The wizard has promised it, and shown a key for it.
  if (encrypt && !isDatabaseOpenedEncrypted()) {
    sendTo(page, 'show-toast', {
      type: 'warning',
      title: t('settings.security.data'),
      message: t('settings.security.notEncrypted'),
      timeoutMs: 0,
    })
  }
  console.info(`[Setup] First-run setup completed, databaseEncryption=${encrypt}`)
  if (isAccountSetupNeeded() && !page.isDestroyed()) sendTo(page, 'needs-account-setup')
}

/** The first run is over, and there is no account but Local Folders. */
function isAccountSetupNeeded(): boolean {
  try {
    const isLocal = ({ account_type }: { account_type: string }) => account_type === 'local'
    return !isFirstRunPending() && accountServices().findAllAccounts().every(isLocal)
  } catch (error) {
    console.error('[Setup] Failed to check for mail accounts:', error)
    return false
  }
}
