import { type FileHandle, open } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { withFrozenDatabaseFile } from '#main/database/upkeep/frozenFile.ts'
import { moveFileOntoStick } from '#main/foundation/moveFile.ts'
import { resolveRawPath } from '#main/localCopy/mails/LocalMailFiles.ts'
import {
  keepingRawFiles,
  listReferencedRawFiles,
  localMailStoreDir,
} from '#main/localCopy/mails/LocalMailStore.ts'
import { app } from '#platform/app.ts'
import type { FileMeta } from '../channels.ts'
import { currentMeta } from '../fileChoice.ts'
import { withHalfFile } from '../halfFile.ts'
import { isGone } from '../missingFile.ts'
import {
  BACKUP_FORMAT,
  BACKUP_STORE_DIRS,
  FULL_BACKUP_SEPARATOR,
  FULL_BACKUP_TYPE,
  isValidStoreFileName,
  recordBytes,
} from './backupFormat.ts'
import { listBackupStoreFiles, type StoreFile } from './backupStoreFiles.ts'
import { copyFileRange, createFile, LOCAL_RECORDS, STORE_RECORDS, withFile, writeRecord } from './records.ts'

export const STORE_STAGING_PREFIX = 'backup-store-files-'

interface WrittenBackup {
  meta: FileMeta
  /** How many files of drafts, waiting mails, Local Folders and the like could not be read, and are missing or damaged in it. */
  leftOut: number
}

/**
 * Writes one consistent state of the profile while the app goes on working. The file gets its name
 * only when it is complete, so a failure never costs an older backup of that name.
 */
export async function writeFullBackupFile(target: string, store: object): Promise<WrittenBackup> {
  const meta = currentMeta()
  const run = `${process.pid}-${Date.now()}`
  const partial = `${target}.${run}.partial`
  const stagingPath = join(app.getPath('userData'), `${STORE_STAGING_PREFIX}${run}.tmp`)
  return withHalfFile(stagingPath, () =>
    withHalfFile(partial, async () => {
      const leftOut = await withFile(stagingPath, 'wx+', staging =>
        createFile(partial, backup => keepingRawFiles(() => writeSections(backup, staging, meta, store))),
      )
      await moveFileOntoStick(partial, target)
      return { meta, leftOut }
    }),
  )
}

async function writeSections(
  backup: FileHandle,
  staging: FileHandle,
  meta: FileMeta,
  store: object,
): Promise<number> {
  const { local, staged } = await withFrozenDatabaseFile(async ({ conn, path, size, copyTo }) => {
    const local = await withoutUnreadable(listReferencedRawFiles(conn))
    // These files come and go with drafts and sends, and the header must announce their exact size.
    const staged = await stageStoreFiles(listBackupStoreFiles(conn, app.getPath('userData')), staging)
    const header = {
      type: FULL_BACKUP_TYPE,
      format: BACKUP_FORMAT,
      ...meta,
      sqlite: { filename: basename(path), size },
      localMail: {
        count: local.files.length,
        bytes: local.files.reduce((sum, { file, size }) => sum + recordBytes(file, size), 0),
      },
      storeFiles: { count: staged.count, bytes: staged.bytes, stores: BACKUP_STORE_DIRS },
      store,
    }
    await backup.writeFile(JSON.stringify(header) + FULL_BACKUP_SEPARATOR)
    await copyTo(backup)
    return { local, staged }
  })

  let damaged = 0
  // A Local Folders file is never rewritten, so these need no frozen state.
  for (const { file, size } of local.files) {
    await withFile(resolveRawPath(localMailStoreDir(), file), 'r', async source => {
      if ((await source.stat()).size !== size)
        throw new Error('A Local Folders file changed during the backup')
      if (!(await writeRecord(backup, LOCAL_RECORDS, file, source, size))) damaged++
    })
  }
  await copyFileRange(staging, { start: 0, length: staged.bytes }, backup)
  return staged.leftOut + local.missing + damaged
}

/** The header announces each file, so one that does not open must be known before. */
async function withoutUnreadable({ files, missing }: ReturnType<typeof listReferencedRawFiles>) {
  const readable: typeof files = []
  for (const entry of files) {
    const path = resolveRawPath(localMailStoreDir(), entry.file)
    if (await withFile(path, 'r', async () => true).catch(() => false)) readable.push(entry)
  }
  return { files: readable, missing: missing + files.length - readable.length }
}

async function stageStoreFiles(
  files: StoreFile[],
  staging: FileHandle,
): Promise<{ count: number; bytes: number; leftOut: number }> {
  const staged = { count: 0, bytes: 0, leftOut: 0 }
  for (const { name, abs } of files) {
    const source = isValidStoreFileName(name)
      ? await open(abs).catch(error => (isGone(error) ? 'gone' : null))
      : null
    // It went with its draft or mail.
    if (source === 'gone') continue
    if (!source) {
      staged.leftOut++
      continue
    }
    try {
      const { size } = await source.stat()
      if (!(await writeRecord(staging, STORE_RECORDS, name, source, size))) staged.leftOut++
      staged.count++
      staged.bytes += recordBytes(name, size)
    } finally {
      await source.close()
    }
  }
  if (staged.leftOut > 0)
    console.warn(`[FullBackup] ${staged.leftOut} stored file(s) could not be read or carried`)
  return staged
}
