import { statSync } from 'node:fs'
import { join } from 'node:path'
import { db } from '#main/database/sqliteDatabase.ts'
import { expectNewerFiles, takeNewerFiles } from '#main/localCopy/mails/LocalMailStore.ts'
import { restoredFolder } from '#main/sync/reconcile/restoredMails.ts'
import { app } from '#platform/app.ts'
import { expectNewerServer } from './full/heldQueues.ts'
import { importRawMessageToLocalFolder } from './mailImport/LocalMailImport.ts'

const NOTED = 'profile_lock_changed_at'

/**
 * A profile folder that was copied back from a backup, or to another computer, is older than its servers. The file of the
 * instance lock tells: nobody ever writes to it, so its time of change is that of its creation, and every copy gets a new one.
 */
export function noticeCopiedProfile(): void {
  const path = join(app.getPath('userData'), 'instance.lock')
  const lock = statSync(path, { bigint: true, throwIfNoEntry: false })
  if (!lock) return
  const changedAt = String(lock.ctimeNs)
  const noted = db.prepare('SELECT value FROM tag_keyword_meta WHERE key = ?').pluck().get(NOTED)
  if (noted === changedAt) return
  db.transaction(() => {
    if (noted) {
      const lastUsed = db.prepare('SELECT max(complete_at) FROM folder_readings').pluck().get()
      if (lastUsed) expectNewerFiles(Number(lastUsed))
      expectNewerServer(db)
    }
    db.prepare('INSERT OR REPLACE INTO tag_keyword_meta (key, value) VALUES (?, ?)').run(NOTED, changedAt)
  })()
  if (noted) console.info('[startup] the profile folder was copied, and its servers may know more by now')
}

/** The mails that went into Local Folders after the backup, where the old profile folder was copied over the newer one. */
export async function takeInNewerMails(): Promise<void> {
  await takeNewerFiles(message => {
    const { accountId, path } = restoredFolder()
    return importRawMessageToLocalFolder(message, accountId, path)
  })
}
