import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { FORGET_COPY_SQL, FORGET_OTHER_COPIES_SQL } from '#main/attachments/stores/AttachmentCacheFiles.ts'
import { isRemoteAttachmentPath } from '#main/attachments/stores/missingAttachment.ts'
import { outboxAttachmentList, outgoingStoreRootsIn } from '#main/attachments/stores/OutgoingFiles.ts'
import { isInsideDir } from '#main/attachments/stores/storeFiles.ts'
import type { Connection } from '#main/database/connection.ts'
import { rebaseStorePaths } from '#main/database/upkeep/StorePathRebase.ts'

/**
 * The drafts and waiting mails of a backup go to servers that it names itself, so they may carry no file
 * of this computer but those that came with it. One from elsewhere counts as gone, which the user is told
 * with its name.
 */
export function disownOutsideFiles(conn: Connection, userData: string): void {
  rebaseStorePaths(conn, userData)
  conn.prepare(FORGET_OTHER_COPIES_SQL).run()
  forgetMissingCopies(conn)
  const [drafts, outbox] = outgoingStoreRootsIn(userData)
  // Where earlier versions put the files of imported mail.
  const imported = join(userData, 'attachments')

  const files = conn.prepare<[], { id: number; filepath: string }>(
    "SELECT id, filepath FROM attachments WHERE filepath <> ''",
  )
  const point = conn.prepare('UPDATE attachments SET filepath = ? WHERE id = ?')
  for (const { id, filepath } of files.all())
    if (![drafts, outbox, imported].some(store => isInsideDir(store, filepath)))
      point.run(missingFile(drafts, filepath), id)

  const waiting = conn.prepare<[], { id: number; list: unknown }>(
    "SELECT id, attachments_json AS list FROM outbox WHERE attachments_json <> ''",
  )
  const store = conn.prepare('UPDATE outbox SET attachments_json = ? WHERE id = ?')
  for (const { id, list } of waiting.all()) {
    const entries = (outboxAttachmentList(list) ?? []).map(entry => {
      const { path, filePath, ...rest } = Object(entry)
      const file = String(path || filePath || '')
      if (!file || isRemoteAttachmentPath(file) || isInsideDir(outbox, file)) return entry
      return { ...rest, path: missingFile(outbox, file) }
    })
    store.run(JSON.stringify(entries), id)
  }
}

/** By now, more copies may count as the only ones than when the backup was made. */
function forgetMissingCopies(conn: Connection): void {
  const copies = conn.prepare<[], { id: number; file: string }>(
    "SELECT id, cached_path AS file FROM attachments WHERE cached_path <> ''",
  )
  const forget = conn.prepare(FORGET_COPY_SQL)
  for (const { id, file } of copies.all()) if (!existsSync(file)) forget.run({ id })
}

/** No store has a folder of this name. */
function missingFile(store: string, file: string): string {
  return join(store, 'missing', file.split(/[\\/]/).at(-1) || 'file')
}
