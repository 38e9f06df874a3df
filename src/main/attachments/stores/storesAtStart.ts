/*
 * Brings attachment files to sealed form beside an encrypted database and clears out what no
 * longer belongs there. The two counters tell how much plain data is left, and give 0 for a plain
 * database. The two sealing functions take the store key and stop early without one. They rewrite
 * first, then delete the replaced files, then clean up, so a row does not lose its old file before
 * the new one exists.
 */
import fs from 'node:fs'
import { storeWriteKey } from '#main/database/encryption/storeKeys.ts'
import { db, isDatabaseOpenedEncrypted } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { settings } from '#main/foundation/settings.ts'
import { app } from '#platform/app.ts'
import { cacheDir, cachedCopies, cleanupOrphanedCacheDirectories, dropCopy } from './AttachmentCache.ts'
import { ONLY_COPY_SQL, removeCacheFile, rewriteCacheEntries } from './AttachmentCacheFiles.ts'
import { outgoingStoreRootsIn } from './OutgoingFiles.ts'
import {
  countOutgoingFilesToSeal,
  rewriteOutgoingStores,
  sweepUnreferencedOutgoingFiles,
} from './outgoingUpkeep.ts'
import { ensurePrivateDir, type OnProgress, removeQuietly } from './storeFiles.ts'

// Runs at every start before anything else uses the stores. Plain files beside an encrypted database come from
// older versions and restored backups; one that cannot be sealed now stays and is tried again next time.

const PURGE_VERSION_KEY = 'attachmentCacheRewrittenTextPurgeVersion'

/**
 * GLOB is case-sensitive and tests only the end of the path, so the name alone decides whether a
 * copy counts as sealed.
 */
export function countAttachmentCacheToSeal(): number {
  if (!isDatabaseOpenedEncrypted()) return 0
  const sql = `SELECT count(*) AS n FROM attachments WHERE cached_path IS NOT NULL AND cached_path NOT GLOB '*.zvcache'`
  return (db.prepare(sql).get() as { n: number }).n
}

/**
 * This counts the places that name a plain file, not the files: one file named by two rows counts
 * as 2.
 */
export function countOutgoingFilesToSealAtStart(): number {
  return isDatabaseOpenedEncrypted() ? countOutgoingFilesToSeal(db, app.getPath('userData')) : 0
}

/** Never rejects. */
export function sealAttachmentCacheAtStart(onProgress?: OnProgress): Promise<void> {
  return guarded('[AttachmentCache] sealing the cached copies failed:', async () => {
    const dir = cacheDir()
    ensurePrivateDir(dir)
    const key = storeWriteKey()
    if (!key) return
    if (countAttachmentCacheToSeal() > 0) {
      const done = await rewriteCacheEntries(db, dir, { readKey: key, writeKey: key }, onProgress)
      for (const file of done.replaced) removeCacheFile(dir, file)
      const left = counted(done.unreadable, 'unreadable stay') + counted(done.failed, 'could not be sealed')
      console.log(
        `[AttachmentCache] sealed ${done.rewritten} only copies, dropped ${done.dropped} plain copies${left}`,
      )
    }
    await cleanupOrphanedCacheDirectories()
  })
}

/** Never rejects. */
export function sealOutgoingStoresAtStart(onProgress?: OnProgress): Promise<void> {
  return guarded('[OutgoingStores] sealing the stored files failed:', async () => {
    const key = storeWriteKey()
    if (!key) return
    const userData = app.getPath('userData')
    // `ensurePrivateDir` would create a missing folder, so stores that do not exist are left out.
    for (const root of outgoingStoreRootsIn(userData).filter(fs.existsSync)) {
      // Guarded one by one, so that a folder whose mode cannot be changed does not stop the
      // sealing.
      guarded('[OutgoingStores] could not make a store private:', () => ensurePrivateDir(root))
    }
    if (countOutgoingFilesToSealAtStart() > 0) {
      const done = await rewriteOutgoingStores(db, userData, { readKey: key, writeKey: key }, onProgress)
      done.replaced.forEach(removeQuietly)
      console.log(
        `[OutgoingStores] sealed ${done.rewritten} stored file(s)${counted(done.failed, 'could not be sealed')}`,
      )
    }
    // This must follow the rewrite, since it reads the rows afresh and keeps what they name now.
    const removed = sweepUnreferencedOutgoingFiles(db, userData)
    if (removed > 0) console.log(`[OutgoingStores] removed ${removed} stored file(s) no row names`)
  })
}

function counted(count: number, what: string): string {
  return count > 0 ? `, ${count} ${what}` : ''
}

/** Older versions cached some text files converted to UTF-8. Dropped once, they come again as they were sent. */
export function purgeRewrittenTextCacheOnce(): number {
  if (Number(settings().get(PURGE_VERSION_KEY)) >= 1) return 0
  // Only copies and local drafts stay. A blank type counts as text, and the `%` lets parameters
  // follow, as in `text/plain; charset=...`.
  const copies = cachedCopies(`AND NOT ${ONLY_COPY_SQL} AND ifnull(a.draft_local, 0) = 0
    AND (trim(ifnull(a.mime_type, '')) = '' OR a.mime_type LIKE 'text/plain%' OR a.mime_type LIKE 'text/html%'
      OR a.mime_type LIKE 'text/x-amp-html%')`)
  copies.forEach(dropCopy)
  // Set after the drops, so a failure among them leaves the purge due at the next start.
  settings().set(PURGE_VERSION_KEY, 1)
  if (copies.length > 0) {
    console.log(
      `[AttachmentCache] dropped ${copies.length} cached text attachment(s) a download may have converted`,
    )
  }
  return copies.length
}
