import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '#main/foundation/failures.ts'
import { app } from '#platform/app.ts'

/**
 * The folders of the user-data folder whose files belong to rows of the
 * database. While the database is encrypted their files are sealed with keys
 * derived from its key.
 */
export const ATTACHMENT_CACHE_DIR_NAME = 'attachment_cache'
export const DRAFT_ATTACHMENTS_DIR_NAME = 'draft_attachments'
export const OUTBOX_ATTACHMENTS_DIR_NAME = 'outbox_attachments'
export const SENT_PENDING_DIR_NAME = 'sent_pending'
export const PROFILE_IMAGES_DIR_NAME = 'profile_images'
export const LOCAL_MAIL_DIR_NAME = 'local_mail'

/** Whether any of the stores holds a file. */
export function hasStoredFiles(): boolean {
  return [...WIPED.flatMap(({ folders }) => folders), LOCAL_MAIL_DIR_NAME]
    .map(name => join(app.getPath('userData'), name))
    .some(folder => existsSync(folder) && readdirSync(folder).length > 0)
}

const WIPED = [
  { name: 'the attachment cache', folders: [ATTACHMENT_CACHE_DIR_NAME] },
  {
    name: 'the stored outgoing files',
    folders: [DRAFT_ATTACHMENTS_DIR_NAME, OUTBOX_ATTACHMENTS_DIR_NAME, SENT_PENDING_DIR_NAME],
  },
  { name: 'the contact photos', folders: [PROFILE_IMAGES_DIR_NAME] },
]

/**
 * Empties the stores whose rows are gone with the database. The messages of
 * Local Folders stay: they become readable again when their key is found.
 */
export function wipeFileStores(reason: string): void {
  const userData = app.getPath('userData')
  for (const { name, folders } of WIPED) {
    try {
      for (const folder of folders) rmSync(join(userData, folder), { recursive: true, force: true })
      if (folders.includes(ATTACHMENT_CACHE_DIR_NAME)) {
        mkdirSync(join(userData, ATTACHMENT_CACHE_DIR_NAME), { mode: 0o700 })
      }
    } catch (error) {
      console.warn(`[DB] Could not clear ${name} (${reason}): ${errorMessage(error)}`)
    }
  }
}
