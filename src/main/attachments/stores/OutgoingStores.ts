import path from 'node:path'
import { readBoundedFileSync } from '#main/foundation/boundedFile.ts'
import { app } from '#platform/app.ts'
import {
  hasSealedName,
  isSealedOutgoingFile,
  type OutgoingAttachment,
  outgoingFileSize,
  outgoingStoreRootsIn,
  readOutgoingFile,
  type SealedKind,
  writeSealedFile,
} from './OutgoingFiles.ts'
import { writeAtomically } from './storeFiles.ts'
import { storeReadKey, storeWriteKey } from './storeKeys.ts'

// The only way to the files of outgoing mail: no path into a store is given to a library, since the file may be
// sealed. Paths outside the stores are read as ordinary files. Every failure throws.

const roots = () => outgoingStoreRootsIn(app.getPath('userData'))

export const draftAttachmentsRoot = (): string => roots()[0]
export const outboxAttachmentsRoot = (): string => roots()[1]
export const sentPendingRoot = (): string => roots()[2]

function isSealedStoreFile(file: string): boolean {
  return isSealedOutgoingFile(roots(), file)
}

export function readStoredFile(file: string): Buffer {
  return hasSealedName(file)
    ? readOutgoingFile(roots(), file, storeReadKey())
    : readBoundedFileSync(file, Infinity)
}

export function storedFileSize(file: string): number {
  return outgoingFileSize(roots(), file)
}

/** For a file that was given no name; that of a sealed file says nothing. */
export function fallbackAttachmentName(file: string): string {
  return isSealedStoreFile(file) ? 'attachment' : path.basename(file)
}

/** Copies a file, from a store or from anywhere, into a folder of a store; returns the new path. */
export function storeFileInSlot(
  slot: string,
  source: string,
  plainName: string,
  { exclusive = false } = {},
): string {
  return storeBytes(slot, readStoredFile(source), 'zvseal', plainName, exclusive)
}

/** `plainName` counts only beside a plain database. Returns the new path. */
export function storeBytes(
  folder: string,
  bytes: Uint8Array,
  kind: SealedKind,
  plainName: string,
  exclusive = false,
): string {
  const key = storeWriteKey()
  if (key) return writeSealedFile(folder, key, bytes, kind)
  const file = path.join(folder, plainName)
  writeAtomically(file, bytes, exclusive)
  return file
}

/** For the mail composer: a sealed file's content in place of its path. */
export function toMailAttachment<A extends OutgoingAttachment>(
  attachment: A,
): A | (Omit<A, 'path'> & { content: Buffer; filename: string }) {
  const { path: file, ...rest } = attachment
  if (typeof file !== 'string' || !isSealedStoreFile(file)) return attachment
  return {
    ...rest,
    content: readStoredFile(file),
    filename: String(attachment.filename || fallbackAttachmentName(file)),
  }
}
