import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { storeReadKey, storeWriteKey } from '#main/database/encryption/storeKeys.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { moveFileSync, syncFolder } from '#main/foundation/moveFile.ts'
import { app } from '#platform/app.ts'
import { copyFilesInThread, type FileCopy, isLong, readFileInThread, writeFileInThread } from './longFiles.ts'
import {
  nameOfOutgoingFile,
  type OutgoingRoots,
  outgoingFileSize,
  outgoingStoreRootsIn,
  readOutgoingFile,
  type SealedKind,
  writeOutgoingFile,
} from './OutgoingFiles.ts'
import { removeDirIfEmpty, removeQuietly } from './storeFiles.ts'

// The only way to the files of outgoing mail: no path into a store is given to a library, since the file may be
// sealed. Paths outside the stores are read as ordinary files. Every failure throws.

const roots = () => outgoingStoreRootsIn(app.getPath('userData'))

export const draftAttachmentsRoot = (): string => roots()[0]
export const outboxAttachmentsRoot = (): string => roots()[1]
export const sentPendingRoot = (): string => roots()[2]

/** What a thread needs to read the stores' files. */
export function storesForReading(): { roots: OutgoingRoots; key: string | null } {
  return { roots: roots(), key: storeReadKey() }
}

export function readStoredFile(file: string): Promise<Buffer> {
  return readFileInThread(file, roots(), storeReadKey())
}

export function storedFileSize(file: string): number {
  return outgoingFileSize(roots(), file)
}

export function fallbackAttachmentName(file: string): string {
  return nameOfOutgoingFile(roots(), file)
}

/** `plainName` counts only beside a plain database. Returns the new path. */
export function storeBytes(
  folder: string,
  bytes: Uint8Array,
  kind: SealedKind,
  plainName: string,
): Promise<string> {
  return writeFileInThread(bytes, folder, storeWriteKey(), kind, plainName)
}

/** Copies that a thread has made, each in a folder of its own. */
let copiesAhead: FileCopy[] = []

/**
 * `store` copies the files by `storeFileInSlot`, in one go with what it writes to the database. Long ones are copied before,
 * in a thread, and then only move to their place. `root` is that of their store.
 */
export async function withFilesCopied<Result>(
  root: string,
  files: readonly string[],
  store: () => Result,
): Promise<Result> {
  if (!isLong(files)) return store()
  // Should the app end before the copies are used, they go like the folder of a mail that is gone.
  const folder = path.join(root, `0-${randomUUID()}`)
  const copies = await copyFilesInThread(files, folder, roots(), storeReadKey(), storeWriteKey()).catch(
    error => {
      console.warn('[OutgoingStores] no thread could copy the files:', errorMessage(error))
      return []
    },
  )
  copiesAhead = copies
  try {
    return store()
  } finally {
    copiesAhead = []
    removeQuietly(folder)
  }
}

/** Copies a file, from a store or from anywhere, into a folder of a store; returns the new path. */
export function storeFileInSlot(
  slot: string,
  source: string,
  plainName: string,
  { exclusive = false } = {},
): string {
  const ready = copiesAhead.findIndex(copy => copy.source === source)
  if (ready >= 0) return moveIntoSlot(copiesAhead.splice(ready, 1)[0]!, slot, plainName)
  const bytes = readOutgoingFile(roots(), source, storeReadKey())
  return writeOutgoingFile(slot, storeWriteKey(), bytes, 'zvseal', plainName, exclusive)
}

/** A sealed file keeps its name, which is sealed in. */
function moveIntoSlot({ file, isSealed }: FileCopy, slot: string, plainName: string): string {
  fs.mkdirSync(path.dirname(slot), { recursive: true, mode: 0o700 })
  removeDirIfEmpty(slot)
  moveFileSync(path.dirname(file), slot)
  const name = isSealed ? path.basename(file) : plainName
  if (!isSealed) moveFileSync(path.join(slot, path.basename(file)), path.join(slot, name))
  // Once for all files, since each time takes the disk a moment.
  if (copiesAhead.length === 0) syncFolder(path.dirname(slot))
  return path.join(slot, name)
}
