import { statSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { ONLY_COPY_SQL } from '#main/attachments/stores/AttachmentCacheFiles.ts'
import { outboxAttachmentList } from '#main/attachments/stores/OutgoingFiles.ts'
import { isInsideDir } from '#main/attachments/stores/storeFiles.ts'
import type { Connection } from '#main/database/connection.ts'
import {
  ATTACHMENT_CACHE_DIR_NAME,
  DRAFT_ATTACHMENTS_DIR_NAME,
  OUTBOX_ATTACHMENTS_DIR_NAME,
  PROFILE_IMAGES_DIR_NAME,
  SENT_PENDING_DIR_NAME,
} from '#main/database/storeFolders.ts'
import { isGone } from '../missingFile.ts'

export interface StoreFile {
  /** The store's folder and the path below it, with slashes. */
  name: string
  abs: string
}

/** The files that rows name and that exist nowhere else, by name. What can be downloaded again stays out. */
export function listBackupStoreFiles(conn: Connection, userData: string): StoreFile[] {
  const column = (sql: string) => conn.prepare(sql).pluck().all() as string[]
  const ofDrafts = column(`SELECT filepath FROM attachments WHERE draft_local = 1 AND filepath <> ''`)
  const ofWaiting = column(`SELECT attachments_json FROM outbox WHERE attachments_json <> ''`)
    .flatMap(list => outboxAttachmentList(list) ?? [])
    .flatMap(file => (typeof file?.path === 'string' ? [file.path] : []))
  const pathsByStore = {
    [ATTACHMENT_CACHE_DIR_NAME]: column(
      `SELECT cached_path FROM attachments a WHERE cached_path <> '' AND ${ONLY_COPY_SQL}`,
    ),
    [DRAFT_ATTACHMENTS_DIR_NAME]: ofDrafts,
    // A mail that is taken back while the disk is full leaves its files there.
    [OUTBOX_ATTACHMENTS_DIR_NAME]: [...ofWaiting, ...ofDrafts],
    [SENT_PENDING_DIR_NAME]: column(`SELECT raw_file FROM pending_sent_copies WHERE raw_file <> ''`).map(
      name => join(userData, SENT_PENDING_DIR_NAME, name),
    ),
    [PROFILE_IMAGES_DIR_NAME]: column(`SELECT profile_image FROM contacts WHERE profile_image <> ''`),
  }
  const files = new Map<string, string>()
  for (const [store, paths] of Object.entries(pathsByStore)) {
    for (const abs of paths) {
      if (isInsideDir(join(userData, store), abs) && isThere(abs))
        files.set(relative(userData, abs).replaceAll(sep, '/'), abs)
    }
  }
  return [...files.keys()].sort().map(name => ({ name, abs: files.get(name)! }))
}

/** One that the disk refuses to show is there, too. */
function isThere(path: string): boolean {
  try {
    return statSync(path).isFile()
  } catch (error) {
    return !isGone(error)
  }
}
