/*
 * Asks the user how to go on when the start is blocked: by a database that no key opens, a silent
 * keyring, a lock held by another process, or an error that ends the start. The questions with
 * varying outcomes keep their choices in a list whose labels become the buttons, and the returned
 * index picks the entry. The order of a list and its default and cancel indexes therefore have to
 * be changed together. Most questions are shown without a parent window; the one for a new master
 * password needs the main window.
 */
import { statfsSync } from 'node:fs'
import path from 'node:path'
import { noteGivenUpDatabase } from '#main/backup/lostDatabase.ts'
import {
  getDatabaseEncryptionKey,
  isPlainModeStored,
  storeDatabaseKey,
} from '#main/database/encryption/databaseKey.ts'
import {
  isOrphanedEncryptedDatabase,
  resetOrphanedDatabase,
  tryRestoreDatabaseKey,
  whatKeepsDatabaseClosed,
} from '#main/database/encryption/lostKey.ts'
import { isSecureStorageAvailable } from '#main/database/encryption/SecureStorage.ts'
import { isDiskFullError } from '#main/database/sqliteTransactions.ts'
import { createSettingsWindow } from '#main/desktop/createSettingsWindow.ts'
import { codeOf, errorMessage } from '#main/foundation/failures.ts'
import { logger } from '#main/foundation/log/Logger.ts'
import { type MessageKey, t } from '#main/i18n/mainI18n.ts'
import { getMainWindow } from '#main/runtime/windowEvents.ts'
import { promptForDatabaseKey, tellOfInvalidKey } from '#main/security/DatabaseKeyPrompt.ts'
import { missingMasterPassword } from '#main/security/masterPassword/masterPassword.ts'
import { app } from '#platform/app.ts'
import { dialogs } from '#platform/dialogs.ts'
import { opener } from '#platform/opener.ts'
import { secureStorage } from '#platform/secureStorage.ts'

/** Too little for the files that the database makes for itself as it opens. */
const FULL_BELOW_BYTES = 100_000

/**
 * The database is there, but no stored key opens it, or it is damaged. True when the start
 * may go on, with the key restored or the local data deleted; false to quit.
 */
export async function handleOrphanedDatabase(): Promise<boolean> {
  // The reason is looked up anew in each round, since a retry of the keyring can change it. A
  // choice that settles nothing leads back to the question.
  for (;;) {
    const reason = whatKeepsDatabaseClosed()
    // `settle` answers whether the start may go on, and null stands for quit. Further choices are
    // put in front of these, so quit stays last, which `cancelId` below relies on.
    const choices = [
      { label: t('dialog.orphanedDb.recovery.resetData'), settle: resetData },
      { label: t('dialog.orphanedDb.recovery.quit'), settle: null },
    ]
    if (!isPlainModeStored())
      choices.unshift({ label: t('dialog.orphanedDb.recovery.enterKey'), settle: restoreKey })
    // This comes after the key entry has been put in front, so the retry ends up first and is the
    // default. With all choices present the order is retry, enter key, delete, quit, and
    // `cancelId` is 3.
    if (reason === 'no keyring')
      choices.unshift({
        label: t('dialog.dbLocked.retry'),
        // The check has to wait for the keyring's new attempt. If the database is still orphaned,
        // the false brings the question back.
        settle: async () => {
          await secureStorage.tryAgain()
          return !isOrphanedEncryptedDatabase()
        },
      })
    // For a damaged database the default button is quit. With index 0 a quick Enter would pick
    // deletion whenever the key entry is not offered.
    const { response } = await dialogs.showMessage(null, {
      type: 'warning',
      ...textsOf(reason),
      buttons: choices.map(({ label }) => label),
      defaultId: reason === 'damage' ? choices.length - 1 : 0,
      cancelId: choices.length - 1,
    })
    // An index outside the list gives undefined and quits, just like the quit button.
    const settle = choices[response]?.settle
    if (!settle) return false
    if (await settle()) return true
  }
}

/**
 * The result is spread into the options of the dialog, so the property names have to match those
 * that `showMessage` takes. Whatever is neither damage nor a missing keyring gets the text about
 * the recovery key.
 */
function textsOf(reason: ReturnType<typeof whatKeepsDatabaseClosed>) {
  if (reason === 'damage') {
    return {
      title: t('dialog.startupError.title'),
      message: t('dialog.orphanedDb.recovery.damagedMessage'),
      detail: t('dialog.orphanedDb.recovery.damaged'),
    }
  }
  if (reason === 'no keyring') {
    return {
      title: t('dialog.startupError.title'),
      message: t('dialog.orphanedDb.recovery.keyringMessage'),
      detail: t('dialog.orphanedDb.recovery.keyringAway'),
    }
  }
  return {
    title: t('dialog.orphanedDb.recovery.title'),
    message: t('dialog.orphanedDb.recovery.message'),
    detail: t('dialog.orphanedDb.recovery.detail'),
  }
}

/**
 * Asks until a key fits or the prompt comes back empty. An empty answer returns false, and the
 * caller shows its choices again.
 */
async function restoreKey(): Promise<boolean> {
  let typed: string | undefined
  for (;;) {
    const key = await promptForDatabaseKey({ typed })
    if (!key) return false
    if (tryRestoreDatabaseKey(key)) break
    await tellOfInvalidKey()
    // The refused entry goes back into the next prompt, so a long key with one typing error need
    // not be typed again.
    typed = key
  }
  // By now the key has been accepted, so the start goes on whatever the user answers to this
  // offer.
  if (!isSecureStorageAvailable()) await offerToStoreReadableKey()
  return true
}

/**
 * Offers to store the key although there is no secure storage for it. The default and the cancel
 * index both mean "this run", so closing the dialog stores nothing.
 */
async function offerToStoreReadableKey(): Promise<void> {
  const { response } = await dialogs.showMessage(null, {
    type: 'warning',
    title: t('dialog.orphanedDb.keepKey.title'),
    message: t('dialog.orphanedDb.keepKey.message'),
    detail: t('dialog.orphanedDb.keepKey.detail'),
    buttons: [t('dialog.orphanedDb.keepKey.thisRun'), t('dialog.orphanedDb.keepKey.store')],
    defaultId: 0,
    cancelId: 0,
  })
  // The `!` relies on `restoreKey` having had a key accepted just before. Called at another time,
  // there might be no key to store.
  if (response === 1) storeDatabaseKey(getDatabaseEncryptionKey()!)
}

/** The keyring does not answer, and without it nobody could unlock the app. "retry" when the user has seen to it. */
export async function showUncheckablePasswordDialog(): Promise<'retry' | 'remove' | 'quit'> {
  const choices = [
    { label: t('dialog.dbLocked.retry'), value: 'retry' as const },
    { label: t('dialog.orphanedDb.passwordKey.remove'), value: 'remove' as const },
    { label: t('dialog.dbLocked.quit'), value: 'quit' as const },
  ]
  const { response } = await dialogs.showMessage(null, {
    type: 'warning',
    title: t('dialog.orphanedDb.passwordKey.title'),
    message: t('dialog.orphanedDb.passwordKey.title'),
    detail: t('dialog.orphanedDb.passwordKey.detail'),
    buttons: choices.map(({ label }) => label),
    defaultId: 0,
    cancelId: 2,
  })
  // Runs for each answer, not just for "retry", and before the caller gets the result. Whatever
  // the caller does next therefore follows a fresh attempt at the keyring.
  await secureStorage.tryAgain()
  return choices[response]?.value ?? 'quit'
}

/** After a recovery that cost the old master password, for good or until the keyring is back. */
export async function askForNewMasterPassword(): Promise<void> {
  // Asks nothing without a main window or when no master password is missing, so it may be called
  // after a start that needed no recovery.
  const window = getMainWindow()
  const missing = missingMasterPassword()
  if (!window || !missing) return
  // One flag picks both title and detail, so the text for a password that is lost and the text for
  // one that may come back are not mixed.
  const isAway = missing === 'keyring-away'
  const title = t(isAway ? 'dialog.orphanedDb.passwordKey.title' : 'dialog.orphanedDb.newPassword.title')
  const { response } = await dialogs.showMessage(window, {
    type: 'warning',
    title,
    message: title,
    detail: t(`dialog.orphanedDb.newPassword.${isAway ? 'keyringAway' : 'detail'}`),
    buttons: [t('dialog.orphanedDb.newPassword.choose'), t('dialog.orphanedDb.newPassword.later')],
    defaultId: 0,
    cancelId: 1,
  })
  if (response === 0) createSettingsWindow(window, 'security')
}

/**
 * The second question before anything is deleted. Cancel is button 0 and also the default, so
 * neither Enter nor closing the dialog deletes. Each false leads back to the choices in
 * `handleOrphanedDatabase`.
 */
async function resetData(): Promise<boolean> {
  const { response } = await dialogs.showMessage(null, {
    type: 'warning',
    title: t('dialog.orphanedDb.confirmReset.title'),
    message: t('dialog.orphanedDb.confirmReset.message'),
    detail: t('dialog.orphanedDb.confirmReset.detail'),
    buttons: [t('dialog.orphanedDb.confirmReset.cancel'), t('dialog.orphanedDb.confirmReset.delete')],
    defaultId: 0,
    cancelId: 0,
  })
  if (response !== 1) return false
  try {
    // The note comes before the reset. If it throws, the reset is skipped and the user is told of
    // the failure.
    noteGivenUpDatabase()
    resetOrphanedDatabase()
    return true
  } catch (error) {
    dialogs.showErrorBox(
      t('dialog.orphanedDb.resetFailed.title'),
      t('dialog.orphanedDb.resetFailed.message', { error: errorMessage(error) }),
    )
    return false
  }
}

/** The steps of the start that have a text of their own. */
type StartupStep = MessageKey extends infer Key
  ? Key extends `dialog.startupError.step.${infer Step}`
    ? Step
    : never
  : never

export function showStartupErrorDialog(error: unknown, step: StartupStep, logContext: string): void {
  // Logged before any text is built, so the error is on record even if the dialog cannot be shown.
  logger.error(`[STARTUP ERROR] ${logContext}:`, error)
  try {
    const key: MessageKey = `dialog.startupError.step.${step}`
    // A known cause replaces the text of the step altogether. Room is checked first: an EPERM on a
    // disk that is nearly full is reported as a full disk, not as a refused write. If neither
    // applies, `known` is false and the text of the step is used.
    const known = lacksRoom(error)
      ? t('dialog.startupError.diskFull')
      : isRefusedWrite(error) && `${t('dialog.startupError.readOnly')}\n\n${app.getPath('userData')}`
    const text =
      known || `${t(key)}\n\n${logger.getUserFriendlyError(error)}${t('dialog.startupError.outro')}`
    dialogs.showErrorBox(t('dialog.startupError.title'), text)
  } catch (dialogError) {
    // Building the text reads the file system and can itself throw. Catching that here keeps it
    // from taking the place of the error that ended the start.
    console.error('Failed to show error dialog:', dialogError)
  }
}

function isRefusedWrite(error: unknown): boolean {
  // Just the beginning of the code is compared, so extended SQLite codes such as
  // SQLITE_READONLY_DIRECTORY match too.
  return /^(SQLITE_READONLY|EROFS|EACCES|EPERM)/.test(codeOf(error))
}

/** The error often speaks of something else, such as a file that could not be opened, or has given the room back. */
function lacksRoom(error: unknown): boolean {
  if (isDiskFullError(error)) return true
  // `bavail` counts the blocks that an ordinary user may still fill. With blocks of 4096 bytes, 24
  // free ones make 98,304 bytes and count as full, while 25 make 102,400 and do not.
  const { bavail, bsize } = statfsSync(app.getPath('userData'))
  return bavail * bsize < FULL_BELOW_BYTES
}

/** Another process holds the database; the user can look which one, try again or quit. */
export async function showDatabaseLockedDialog(): Promise<'retry' | 'quit'> {
  const { detailKey, openToolButtonKey, toolPath } = dbLockedDialogPlatform(process.platform, process.env)
  // The tool comes last, so that quit keeps index 1, the cancel index, on platforms with and
  // without such a button.
  const choices = [
    { label: t('dialog.dbLocked.retry'), value: 'retry' as const },
    { label: t('dialog.dbLocked.quit'), value: 'quit' as const },
    ...(openToolButtonKey ? [{ label: t(openToolButtonKey), value: 'tool' as const }] : []),
  ]
  for (;;) {
    const { response } = await dialogs.showMessage(null, {
      type: 'warning',
      title: t('dialog.dbLocked.title'),
      message: t('dialog.dbLocked.message'),
      detail: t(detailKey),
      buttons: choices.map(choice => choice.label),
      defaultId: 0,
      cancelId: 1,
    })
    const choice = choices[response]?.value ?? 'quit'
    // Opening the tool decides nothing, so the loop asks again afterwards. Retry and quit go back
    // to the caller, and this function does not retry by itself.
    if (choice !== 'tool') return choice
    if (toolPath) await opener.openPath(toolPath)
  }
}

/**
 * The button and the path belong together: a platform sets both or neither. A button without a
 * path would just bring the question back.
 */
interface DbLockedPlatform {
  detailKey: MessageKey
  openToolButtonKey?: MessageKey
  toolPath?: string
}

export function dbLockedDialogPlatform(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv = {},
): DbLockedPlatform {
  if (platform === 'darwin') {
    return {
      detailKey: 'dialog.dbLocked.detail',
      openToolButtonKey: 'dialog.dbLocked.openActivityMonitor',
      toolPath: '/System/Applications/Utilities/Activity Monitor.app',
    }
  }
  if (platform === 'win32') {
    // On Windows `process.env` ignores case, but a plain object or a copy does not, so both
    // spellings are looked up. An empty value falls through to the default as well.
    const systemRoot = env.SystemRoot || env.SYSTEMROOT || 'C:\\Windows'
    // `path.win32` joins with backslashes on whatever system this runs, so the result for Windows
    // can be tested elsewhere.
    return {
      detailKey: 'dialog.dbLocked.detailWindows',
      openToolButtonKey: 'dialog.dbLocked.openTaskManager',
      toolPath: path.win32.join(systemRoot, 'System32', 'Taskmgr.exe'),
    }
  }
  return { detailKey: 'dialog.dbLocked.detailLinux' }
}
