import { existsSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { getDatabasePath } from '#main/database/databaseFile.ts'
import { isFirstRunPending } from '#main/database/encryption/databaseKey.ts'
import { isNewKeyNoticePending, noteLocalDataReset } from '#main/database/encryption/localDataReset.ts'
import { takeNote, writeNote } from '#main/database/notebook.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import {
  ATTACHMENT_CACHE_DIR_NAME,
  DRAFT_ATTACHMENTS_DIR_NAME,
  hasStoredFiles,
  OUTBOX_ATTACHMENTS_DIR_NAME,
} from '#main/database/storeFolders.ts'
import { settings } from '#main/foundation/settings.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { readStoredEntries } from '#main/localCopy/accounts/sealedCredentials.ts'
import { expectNewerFiles } from '#main/localCopy/mails/LocalMailStore.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { app } from '#platform/app.ts'

/** In the settings until the new database has noted what it lacks: the start that makes it may end before. */
const LOST_DATABASE = 'isDatabaseLost'
const GIVEN_UP = 'given up'
/** In the new database until the user has heard of it. */
const NOTICE_DUE = 'lost_database_notice'

/**
 * Before anything opens the database file, and so makes one that a virus scanner or the user has taken away. The new one
 * knows none of the messages of Local Folders.
 */
export function noticeLostDatabase(): void {
  // A start that ended too soon leaves an empty file.
  const { size = 0 } = statSync(getDatabasePath(), { throwIfNoEntry: false }) ?? {}
  if (size > 0 || !hasStoredFiles() || settings().get(LOST_DATABASE) === GIVEN_UP) return
  settings().set(LOST_DATABASE, true)
  // The files that no row names wait for the old one to be put back.
  noteLocalDataReset(Date.now(), isNewKeyNoticePending())
}

/** The user has deleted one that did not open, and knows that it is gone. */
export function noteGivenUpDatabase(): void {
  settings().set(LOST_DATABASE, GIVEN_UP)
}

/** Prepares the new database for what the lost one has left. */
export function makeUpForLostDatabase(): void {
  const lost = settings().get(LOST_DATABASE)
  if (lost !== true && lost !== GIVEN_UP) return
  if (lost === true) writeNote(NOTICE_DUE, '1')
  passOverLostNumbers()
  expectNewerFiles(0)
}

/** Only the old file can bring back accounts, drafts and tags. */
export function tellOfLostDatabase(): void {
  if (!takeNote(NOTICE_DUE)) return
  broadcast('show-toast', {
    type: 'warning',
    title: t('mainProcess.lostDatabase.title'),
    message: t('mainProcess.lostDatabase.message', { file: getDatabasePath() }),
    timeoutMs: 0,
  })
}

/** Where the settings have gone, too, the answers of the first run may replace the new database by another one. */
export function forgetLostDatabase(): void {
  if (!isFirstRunPending()) settings().delete(LOST_DATABASE)
}

/**
 * The old files lie in folders that bear the numbers of their drafts, waiting mails and attachments, and the old sign-ins
 * are stored by account. New ones must get others.
 */
function passOverLostNumbers(): void {
  const namesIn = (name: string) => {
    const folder = join(app.getPath('userData'), name)
    return existsSync(folder) ? readdirSync(folder) : []
  }
  const taken = {
    mails: namesIn(DRAFT_ATTACHMENTS_DIR_NAME),
    outbox: namesIn(OUTBOX_ATTACHMENTS_DIR_NAME),
    attachments: namesIn(ATTACHMENT_CACHE_DIR_NAME),
    mail_accounts: Object.keys(readStoredEntries().entries ?? {}),
  }
  for (const [table, names] of Object.entries(taken)) {
    const given = Number(db.prepare('SELECT seq FROM sqlite_sequence WHERE name = ?').pluck().get(table) ?? 0)
    const last = names.reduce((highest, name) => Math.max(highest, Number.parseInt(name, 10) || 0), given)
    db.prepare('DELETE FROM sqlite_sequence WHERE name = ?').run(table)
    db.prepare('INSERT INTO sqlite_sequence (name, seq) VALUES (?, ?)').run(table, last)
  }
}
