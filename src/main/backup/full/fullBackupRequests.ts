/*
 * Answers the requests to write a full backup, to pick one for restoring and to apply it. A
 * restore takes two calls. The pick reads the file, keeps its path and fingerprint under a token
 * and sends back what the user should know before agreeing. The apply trades the token for that
 * path, reads the file afresh, stages it and then has the app restart. The held pick and the
 * running flag are module state, one of each for the whole process, and open compose windows stop
 * both steps.
 */
import type { FileHandle } from 'node:fs/promises'
import { openComposeWindows } from '#main/compose/windows/DraftWindowRegistry.ts'
import type { DatabaseFileKey } from '#main/database/encryption/foreignFileKey.ts'
import { isSecureStorageAvailable } from '#main/database/encryption/SecureStorage.ts'
import { db, isDatabaseOpenedEncrypted } from '#main/database/sqliteDatabase.ts'
import { DamagedDatabaseError, DatabaseFileBusyError } from '#main/database/upkeep/frozenFile.ts'
import { answerOrFailure, guarded } from '#main/foundation/failures.ts'
import { type KeyEnding, t } from '#main/i18n/mainI18n.ts'
import { UNREADABLE_CREDENTIALS_KEY } from '#main/localCopy/accounts/sealedCredentials.ts'
import { requestAppRestart } from '#main/runtime/appRestart.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { store } from '#main/runtime/Store.ts'
import { promptForDatabaseKey, tellOfInvalidKey } from '#main/security/DatabaseKeyPrompt.ts'
import { getOutboxCounts } from '#main/sending/outbox/OutboxDAO.ts'
import { app } from '#platform/app.ts'
import type { AppWindow } from '#platform/types.ts'
import type { BackupMeta, BackupRequests, Picked, Saved } from '../channels.ts'
import {
  askForFile,
  askWhereToSave,
  CANCELED,
  fileMetaText,
  newStamp,
  PendingPick,
  refused,
} from '../fileChoice.ts'
import { holdsPlainDatabase, readFullBackupSource } from './readBackup.ts'
import { withFile } from './records.ts'
import { stageBackup } from './stageBackup.ts'
import { RESTORE_REPORT_STORE_KEY, takeRestoreReport } from './stagedRestore.ts'
import { writeFullBackupFile } from './writeBackup.ts'

const FULL_IMPORT_PICK_TTL_MS = 30 * 60_000
/** Lets the answer reach the page first. */
const RESTART_AFTER_STAGING_MS = 600
/**
 * Yields 1 as soon as there is one mail or one account that isn't local, so a server account
 * without any mail counts, too. IS NOT also matches an account whose type is NULL, which <> would
 * pass over.
 */
const HAS_MAIL = `SELECT EXISTS (SELECT 1 FROM mails)
  OR EXISTS (SELECT 1 FROM mail_accounts WHERE account_type IS NOT 'local')`
const BACKUP_FILES = { name: 'Full Backup', extensions: ['json'] }

type Applied = ReturnType<BackupRequests['backup:import-full-apply']>

const pendingFullImport = new PendingPick<{ path: string; fingerprint: string }>(FULL_IMPORT_PICK_TTL_MS)
/**
 * True for as long as an apply is at work, the wait for a typed key included. Meanwhile a second
 * apply and a new pick are answered as canceled.
 */
let fullImportRunning = false

export const fullBackupRequests = {
  'backup:export-full': exportFullBackup,
  'backup:import-full-pick': () => answerOrFailure('backup:import-full-pick error:', pickBackup),
  'backup:import-full-cancel': (_event, token) => void pendingFullImport.take(token),
  'backup:import-full-apply': async (event, token) => {
    if (fullImportRunning) return CANCELED
    // Set before the first await, so that of two applies in quick succession the second already
    // finds it true.
    fullImportRunning = true
    const answer = await answerOrFailure('backup:import-full-apply error:', () =>
      applyBackup(token, event.page.window),
    )
    fullImportRunning = false
    return answer
  },
  'backup:take-restore-report': takeRestoreReport,
} satisfies Handlers

/**
 * Outcomes of the reader, the pending pick and the staging come in unchanged as key endings:
 * 'fileChanged' becomes 'mainProcess.fullBackup.fileChanged'. A new outcome therefore needs a text
 * under its own name.
 */
const refusal = (why: KeyEnding<'mainProcess.fullBackup.'>, path?: string) =>
  refused(t(`mainProcess.fullBackup.${why}`), path)

/** The restart would save their text into the database that the backup then replaces. */
const composeWindowsOpen = () => openComposeWindows().length > 0

/**
 * Size and modification time, such as "2048 1700000000000", stand in for the content, so that
 * comparing needs no second pass over a backup that may be huge.
 */
async function fingerprintOf(file: FileHandle): Promise<string> {
  const { size, mtimeMs } = await file.stat()
  return `${size} ${mtimeMs}`
}

async function exportFullBackup(): Promise<Saved> {
  try {
    const path = await askWhereToSave(`pendravell-full-backup-${newStamp()}.json`, {
      title: t('mainProcess.fileDialog.exportFullBackup'),
      filters: [BACKUP_FILES],
    })
    if (!path) return CANCELED
    // The two named keys stay out of the backup; the other settings go in as the snapshot has
    // them.
    const {
      [UNREADABLE_CREDENTIALS_KEY]: _unreadable,
      [RESTORE_REPORT_STORE_KEY]: _report,
      ...carried
    } = store.snapshot()
    // The login setting is asked of the platform. Standing after the spread, it wins over a stored
    // setting of the same name.
    const content = { ...carried, startsAtLogin: app.getLaunchAtLogin() }
    return { success: true, path, ...(await writeFullBackupFile(path, content)) }
  } catch (error) {
    console.error('backup:export-full error:', error)
    // These two causes get a text of their own; whatever else fails, the save dialog included,
    // ends as 'notWritten'.
    if (error instanceof DatabaseFileBusyError) return refusal('databaseBusy')
    if (error instanceof DamagedDatabaseError) return refusal('databaseDamaged')
    return refusal('notWritten')
  }
}

async function pickBackup(): Promise<Picked<BackupMeta>> {
  // An earlier pick is dropped even when this one ends in a cancel or a refusal.
  pendingFullImport.forget()
  if (fullImportRunning) return CANCELED
  if (composeWindowsOpen()) return refusal('composeOpen')
  const path = await askForFile(t('mainProcess.fileDialog.importFullBackup'), BACKUP_FILES)
  if (!path) return CANCELED
  return withFile(path, 'r', async file => {
    const source = await readFullBackupSource(file)
    if (typeof source === 'string') return refusal(source, path)
    const token = pendingFullImport.hold({ path, fingerprint: await fingerprintOf(file) })
    const { pending, failed } = getOutboxCounts()
    // A backup without a section of local mail gives null for the count, not 0. Unsent adds what
    // waits and what has failed: 3 and 2 make 5. The start of the backup's database is looked at
    // only when the current one is encrypted, since otherwise no encryption can end.
    const meta = {
      ...fileMetaText(source.meta),
      localMailCount: source.local?.count ?? null,
      databaseBytes: source.db.length,
      unsent: pending + failed,
      replacesMail: db.prepare(HAS_MAIL).pluck().get() === 1,
      endsEncryption: isDatabaseOpenedEncrypted() && (await holdsPlainDatabase(file, source)),
    }
    return { success: true, token, path, meta }
  })
}

async function applyBackup(token: string, window: AppWindow | null): Promise<Applied> {
  const pick = pendingFullImport.take(token)
  if (typeof pick === 'string') return refusal(pick)
  const { path, fingerprint } = pick
  // Asked again, since a window may have opened after the pick. The staging gets the same test as
  // a function, so that it can ask at a later moment, too.
  if (composeWindowsOpen()) return refusal('composeOpen', path)
  return withFile(path, 'r', async file => {
    // Taken from the open handle that the following steps read from, so another file moved to this
    // path later isn't the one that gets staged.
    if ((await fingerprintOf(file)) !== fingerprint) return refusal('fileChanged', path)
    const source = await readFullBackupSource(file)
    if (typeof source === 'string') return refusal(source, path)
    const outcome = await stageBackup(file, source, {
      askForKey: tryKey => askForKey(tryKey, window),
      isComposing: composeWindowsOpen,
    })
    if (outcome !== 'staged') return refusal(outcome, path)
    // Nobody awaits the timer, so a failing restart has to be dealt with inside its callback.
    setTimeout(
      () => guarded('[restart] the requested restart failed:', requestAppRestart),
      RESTART_AFTER_STAGING_MS,
    )
    return { success: true, staged: true, path, meta: fileMetaText(source.meta) }
  })
}

/**
 * Asks until tryKey turns an entry into a key. Null comes back when the user cancels, but also
 * when there is no window to ask in or it was closed between two prompts.
 */
async function askForKey(
  tryKey: (key: string) => DatabaseFileKey | null,
  parent: AppWindow | null,
): Promise<DatabaseFileKey | null> {
  // The key has to outlast the restart.
  const warning = isSecureStorageAvailable() ? '' : ` ${t('mainProcess.fullBackup.keyStoredReadable')}`
  let typed: string | undefined
  while (parent && !parent.isDestroyed()) {
    const entered = await promptForDatabaseKey({
      intro: t('mainProcess.fullBackup.keyPromptIntro') + warning,
      typed,
      parent,
    })
    if (entered === null) return null
    const fileKey = tryKey(entered)
    if (fileKey) return fileKey
    await tellOfInvalidKey(parent)
    // The rejected entry is handed to the next prompt, so the user need not begin from nothing.
    typed = entered
  }
  return null
}
