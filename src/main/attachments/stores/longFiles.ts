import { linkSync, mkdirSync, statSync } from 'node:fs'
import path from 'node:path'
import { syncFolder } from '#main/foundation/moveFile.ts'
import { inThreadIf, inThreadWhenLong, MAX_BYTES_HERE } from '#main/mime/parser/messageThreads.ts'
import {
  hasSealedName,
  type OutgoingRoots,
  readOutgoingFile,
  type SealedKind,
  writeOutgoingFile,
} from './OutgoingFiles.ts'
import { isInsideDir } from './storeFiles.ts'

// The main thread answers every window, so long files are read, sealed and flushed in a thread. It has neither the
// app's folders nor the key: they are arguments.

/** What each file costs by itself, since whatever is written is flushed to the disk. */
const COST_OF_FILE = 16 * 1024

export const readFileInThread = inThreadIf(
  (file: string) => isLong([file]),
  'readFileInThread',
  (file: string, roots: OutgoingRoots, key: string | null) => readOutgoingFile(roots, file, key),
)

export const writeFileInThread = inThreadWhenLong(
  'writeFileInThread',
  (bytes: Uint8Array, folder: string, key: string | null, kind: SealedKind, plainName: string) =>
    writeOutgoingFile(folder, key, bytes, kind, plainName),
)

export interface FileCopy {
  source: string
  file: string
  isSealed: boolean
}

/** Gives each file a copy in a folder of its own below `folder`, and leaves out what fails. */
export const copyFilesInThread = inThreadIf(
  isLong,
  'copyFilesInThread',
  (
    files: readonly string[],
    folder: string,
    roots: OutgoingRoots,
    readKey: string | null,
    writeKey: string | null,
  ): FileCopy[] =>
    files.flatMap((source, index) => {
      try {
        const slot = path.join(folder, String(index))
        const isSealed = writeKey !== null
        const file =
          linkStoredFile(slot, source, roots, isSealed) ??
          writeOutgoingFile(slot, writeKey, readOutgoingFile(roots, source, readKey), 'zvseal', 'copy')
        return { source, file, isSealed }
      } catch {
        // Whoever needs the copy tries by himself, and says why it can't be had.
        return []
      }
    }),
)

/**
 * Nobody writes to a stored file again, so a second name for it is as good as a copy, and costs no time in which the
 * app could end. Null where that can't be.
 */
function linkStoredFile(
  slot: string,
  source: string,
  roots: OutgoingRoots,
  isSealed: boolean,
): string | null {
  if (hasSealedName(source) !== isSealed || !roots.some(root => isInsideDir(root, source))) return null
  const file = path.join(slot, path.basename(source))
  try {
    mkdirSync(slot, { recursive: true, mode: 0o700 })
    linkSync(source, file)
    syncFolder(slot)
    return file
  } catch {
    // Not every file system has such names.
    return null
  }
}

export function isLong(files: readonly string[]): boolean {
  return files.reduce((sum, file) => sum + COST_OF_FILE + sizeOf(file), 0) > MAX_BYTES_HERE
}

function sizeOf(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.size ?? 0
}
