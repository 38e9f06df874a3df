import { closeSync, fsyncSync, openSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { commitDurably } from '#main/database/commitDurably.ts'
import { isFirstRunPending } from '#main/database/encryption/databaseKey.ts'
import { readNote, takeNote, writeNote } from '#main/database/notebook.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { refreshMailboxCountersBackground } from '#main/localCopy/folders/mailboxCounters.ts'
import { expectNewerFiles, takeNewerFiles } from '#main/localCopy/mails/LocalMailStore.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { restoredFolder } from '#main/sync/reconcile/restoredMails.ts'
import { app } from '#platform/app.ts'
import { expectLaterChanges, UNFINISHED_WORK } from './full/heldQueues.ts'
import { forgetLostDatabase, makeUpForLostDatabase } from './lostDatabase.ts'
import { importRawMessageToLocalFolder } from './mailImport/LocalMailImport.ts'

const NOTED = 'profile_mark'
const DROPPED_WORK = 'dropped_work'

/** What an old copy must not do a second time. */
const HAS_UNFINISHED_WORK = `SELECT ${UNFINISHED_WORK.map(table => `EXISTS (SELECT 1 FROM ${table})`).join(' OR ')}`

/** Who keeps an archive only has no folder on a server. */
const LAST_USED = `
  SELECT max(moment) FROM (
    SELECT max(complete_at) AS moment FROM folder_readings UNION ALL SELECT max(created_at) FROM local_mail_sources)`

/**
 * A profile folder that was copied back from a backup, or to another computer, is older than its servers. Each start
 * makes a new mark beside the database and notes which file that is. No copy is the same file, and an old database
 * that is copied over a newer one names a mark that has gone.
 */
export function noticeCopiedProfile(): void {
  // Two names take turns, since the noted mark must stay until the next one is noted.
  const marks = ['instance.mark1', 'instance.mark2'].map(name => join(app.getPath('userData'), name))
  const noted = readNote(NOTED)
  const present = marks.find(mark => noted && isSameFile(noted, identityOf(mark)))
  const next = marks.find(mark => mark !== present)!
  makeAnew(next)
  const isCopied = noted !== undefined && !present
  commitDurably(() => {
    if (isCopied) {
      if (db.prepare(HAS_UNFINISHED_WORK).pluck().get() === 1) writeNote(DROPPED_WORK, '1')
      const lastUsed = db.prepare(LAST_USED).pluck().get()
      if (lastUsed) expectNewerFiles(Number(lastUsed))
      expectLaterChanges(db)
    }
    // Else the old one was put back.
    if (noted === undefined) makeUpForLostDatabase()
    writeNote(NOTED, identityOf(next))
  })
  forgetLostDatabase()
  // Also the mark of a lost database: it is an old one when it is put back.
  rmSync(marks.find(mark => mark !== next)!, { force: true })
  if (isCopied) console.info('[startup] the profile folder was copied, and its servers may know more by now')
}

function makeAnew(path: string): void {
  rmSync(path, { force: true })
  const file = openSync(path, 'w')
  fsyncSync(file)
  closeSync(file)
}

function identityOf(path: string): string {
  const file = statSync(path, { bigint: true, throwIfNoEntry: false })
  return file ? `${file.ino}/${file.birthtimeNs} ${file.ctimeNs}` : ''
}

/** New rights change the second part, and some encrypted or network folders number their files anew each time. */
function isSameFile(noted: string, found: string): boolean {
  const parts = found.split(' ')
  return noted.split(' ').some((part, index) => part === parts[index])
}

/** A folder that was only moved to another disk looks like an old copy, and there the work is missing. */
export function tellOfDroppedWork(): void {
  if (!takeNote(DROPPED_WORK)) return
  broadcast('show-toast', {
    type: 'warning',
    title: t('mainProcess.copiedProfile.title'),
    message: t('mainProcess.copiedProfile.message'),
    timeoutMs: 0,
  })
}

/** The messages of Local Folders that the database does not know, as it is an old copy or a new one. */
export async function takeInNewerMails(): Promise<void> {
  // A database that holds mails is no longer encrypted as the user then chooses.
  if (isFirstRunPending()) return
  const count = await takeNewerFiles((message, stored) => {
    const { accountId, path } = restoredFolder()
    return importRawMessageToLocalFolder(message, accountId, path, undefined, { stored })
  })
  if (count === 0) return
  const { accountId, path } = restoredFolder()
  refreshMailboxCountersBackground(accountId, [path])
  broadcast('refresh-all-mail-data-from-db')
}
