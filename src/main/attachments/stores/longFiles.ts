import { statSync } from 'node:fs'
import path from 'node:path'
import { inThreadIf, inThreadWhenLong, MAX_BYTES_HERE } from '#main/mime/parser/messageThreads.ts'
import { type OutgoingRoots, readOutgoingFile, type SealedKind, writeOutgoingFile } from './OutgoingFiles.ts'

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

/** Copies each file into a folder of its own below `folder`, and leaves out what fails. */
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
        const bytes = readOutgoingFile(roots, source, readKey)
        const file = writeOutgoingFile(slot, writeKey, bytes, 'zvseal', 'copy')
        return { source, file, isSealed: writeKey !== null }
      } catch {
        // Whoever needs the copy tries by himself, and says why it can't be had.
        return []
      }
    }),
)

export function isLong(files: readonly string[]): boolean {
  return files.reduce((sum, file) => sum + COST_OF_FILE + sizeOf(file), 0) > MAX_BYTES_HERE
}

function sizeOf(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.size ?? 0
}
