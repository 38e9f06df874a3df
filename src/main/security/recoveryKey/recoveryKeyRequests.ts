/*
 * Hands the database key to a page, has it saved as a PDF, and tells whether a notice about a new
 * key is due. The key is given out only if the database is encrypted, the app is unlocked and the
 * user agrees, by a biometric prompt or in a dialog. The PDF is made from the key in the page's
 * request, not from a second look at the database. Refusals come back as results with `success:
 * false`.
 */
import { getDatabaseEncryptionKey, isFirstRunPending } from '#main/database/encryption/databaseKey.ts'
import { clearNewKeyNotice, isNewKeyNoticePending } from '#main/database/encryption/localDataReset.ts'
import { isDatabaseOpenedEncrypted } from '#main/database/sqliteDatabase.ts'
import { answerOrFailure, guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { biometrics } from '#platform/biometrics.ts'
import { dialogs } from '#platform/dialogs.ts'
import type { RequestEvent } from '#platform/types.ts'
import { isAppLocked } from '../AppLockMain.ts'
import type { DatabaseKeyResult } from '../channels.ts'
import { isCancellation } from '../lockRequests.ts'
import { saveRecoveryPdf } from './recoveryPdf.ts'

/**
 * Shared by all windows, so a question open in one also refuses a request from another.
 */
let isQuestionOpen = false

/** The database key is the user's recovery key. A page gets it only after a proof that the page cannot give itself. */
export const recoveryKeyRequests = {
  'security:get-database-key': event =>
    answerOrFailure('[Security] Failed to get database key:', () => revealDatabaseKey(event)),
  'security:generate-recovery-pdf': (event, key) =>
    answerOrFailure('[Security] Failed to generate recovery PDF:', () => saveRecoveryPdf(event, key)),

  'security:get-new-key-notice': () =>
    guarded(
      '[Security] get-new-key-notice failed:',
      () => isNewKeyNoticePending() && isDatabaseOpenedEncrypted() && !isFirstRunPending(),
      false,
    ),
  'security:dismiss-new-key-notice': () =>
    guarded(
      '[Security] dismiss-new-key-notice failed:',
      () => {
        // If this throws, `true` is not reached and the answer is the `false` given below.
        clearNewKeyNotice()
        return true
      },
      false,
    ),
} satisfies Handlers

/**
 * The order matters: cheap refusals first, then the question, then the lock again, and the key is
 * read only when all of it has passed.
 */
async function revealDatabaseKey(event: RequestEvent): Promise<DatabaseKeyResult> {
  if (!isDatabaseOpenedEncrypted()) return { success: false, error: 'Database encryption is not enabled' }
  if (isAppLocked()) return appIsLocked()
  // A Mac that cannot prompt gets the dialog like the other platforms. A prompt that fails or is
  // cancelled does not lead on to the dialog; it ends the request.
  if (process.platform === 'darwin' && biometrics.canPrompt()) {
    try {
      await biometrics.prompt('View Recovery Key')
    } catch (error) {
      // Either way no key is given; this only lets the page tell a user who stopped from a check
      // that failed.
      const cancelled = isCancellation(error)
      return { success: false, authenticated: false, cancelled, error: 'Authentication failed' }
    }
  } else if (!(await confirmKeyReveal(event))) {
    return { success: false, authenticated: false, cancelled: true, error: 'Cancelled' }
  }
  // The question may have stood there for long.
  if (isAppLocked()) return appIsLocked()
  const key = getDatabaseEncryptionKey()
  if (!key) return { success: false, error: 'Failed to retrieve database key' }
  return { success: true, authenticated: true, key }
}

function appIsLocked(): DatabaseKeyResult {
  return { success: false, authenticated: false, error: 'The app is locked' }
}

/** One question at a time; whoever asks meanwhile is refused. */
async function confirmKeyReveal(event: RequestEvent): Promise<boolean> {
  // The caller reports this refusal as cancelled, just as if the user had said no.
  if (isQuestionOpen) return false
  isQuestionOpen = true
  try {
    // Cancel is button 0 and serves both as the default and as the answer to a closed dialog, so
    // only a deliberate choice of button 1 reveals the key.
    const { response } = await dialogs.showMessage(event.page.window, {
      type: 'question',
      title: t('mainProcess.confirm.showRecoveryKeyTitle'),
      message: t('mainProcess.confirm.showRecoveryKeyMessage'),
      detail: t('mainProcess.confirm.showRecoveryKeyDetail'),
      buttons: [t('common.cancel'), t('mainProcess.confirm.showRecoveryKeyButton')],
      defaultId: 0,
      cancelId: 0,
    })
    return response === 1
  } finally {
    // Reset even if the dialog throws; otherwise every later request would be refused until the
    // app starts again.
    isQuestionOpen = false
  }
}
