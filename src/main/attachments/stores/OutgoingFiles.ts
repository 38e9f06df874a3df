import fs from 'node:fs'
import path from 'node:path'
import {
  DRAFT_ATTACHMENTS_DIR_NAME,
  OUTBOX_ATTACHMENTS_DIR_NAME,
  SENT_PENDING_DIR_NAME,
} from '#main/database/storeFolders.ts'
import { readBoundedFileSync } from '#main/foundation/boundedFile.ts'
import { defuseDeviceName } from '#main/foundation/fileNames.ts'
import { parsedJson } from '#main/foundation/rowShaping.ts'
import { replaceReservedNameChars } from '#main/mime/shared/AttachmentRisk.ts'
import {
  decodeRawHeader,
  OUTGOING_ATTACHMENT_HKDF_INFO,
  plainSizeOfSealed,
  SENT_PENDING_HKDF_INFO,
} from '#main/security/LocalMailCrypto.ts'
import {
  isInsideDir,
  openSealed,
  readSealedHeader,
  startsWithMagic,
  uuidNameExtension,
  writeAtomically,
  writeSealed,
} from './storeFiles.ts'

// The format of the three stores of outgoing mail: a draft's files, the outbox's, and Sent copies that wait for
// their upload. Folders and keys are arguments; the running app goes through OutgoingStores.

/** The extension of a sealed attachment, and of a sealed Sent copy. */
export type SealedKind = 'zvseal' | 'zvsent'

export type OutgoingRoots = readonly [drafts: string, outbox: string, sentPending: string]

export function outgoingStoreRootsIn(userData: string): OutgoingRoots {
  return [
    path.join(userData, DRAFT_ATTACHMENTS_DIR_NAME),
    path.join(userData, OUTBOX_ATTACHMENTS_DIR_NAME),
    path.join(userData, SENT_PENDING_DIR_NAME),
  ]
}

function labelOf(kind: string | null): string {
  return kind === 'zvsent' ? SENT_PENDING_HKDF_INFO : OUTGOING_ATTACHMENT_HKDF_INFO
}

export function hasSealedName(file: string): boolean {
  return ['zvseal', 'zvsent'].includes(uuidNameExtension(file) ?? '')
}

/** Outside the stores the name is not enough: the user may attach any file, and another profile's is sealed too. */
function isSealedOutgoingFile(roots: OutgoingRoots, file: string): boolean {
  return hasSealedName(file) && (roots.some(root => isInsideDir(root, file)) || startsWithMagic(file))
}

export function writeSealedFile(folder: string, key: string, bytes: Uint8Array, kind: SealedKind): string {
  return writeSealed(folder, kind, key, labelOf(kind), bytes)
}

/** `plainName` counts only without a key. Returns the new path. */
export function writeOutgoingFile(
  folder: string,
  key: string | null,
  bytes: Uint8Array,
  kind: SealedKind,
  plainName: string,
  exclusive = false,
): string {
  if (key) return writeSealedFile(folder, key, bytes, kind)
  const file = path.join(folder, plainName)
  writeAtomically(file, bytes, exclusive)
  return file
}

/** Also for a file outside the stores. Throws rather than hand out sealed bytes. */
export function readOutgoingFile(roots: OutgoingRoots, file: string, key: string | null): Buffer {
  const bytes = readBoundedFileSync(file, Infinity)
  if (!isSealedOutgoingFile(roots, file)) return bytes
  if (!key) throw new Error('The database key is not available to open a stored file')
  return openSealed(file, bytes, key, labelOf(uuidNameExtension(file)))
}

/** The size of the content, read without opening it. */
export function outgoingFileSize(roots: OutgoingRoots, file: string): number {
  const { size } = fs.statSync(file)
  return isSealedOutgoingFile(roots, file)
    ? plainSizeOfSealed(size, decodeRawHeader(readSealedHeader(file)).chunkSize)
    : size
}

/** The name of a plain file in a store. The mail itself keeps the name that the user gave. */
export function safeStoredFileName(filename: unknown, index: number): string {
  const name = replaceReservedNameChars(String(filename ?? '')).trim()
  return ['', '.', '..'].includes(name) ? `attachment_${index}` : defuseDeviceName(name)
}

export interface OutgoingAttachment {
  path?: unknown
  filePath?: unknown
  filename?: unknown
}

/** For a file that was given no name; that of a sealed file says nothing. */
export function nameOfOutgoingFile(roots: OutgoingRoots, file: string): string {
  return isSealedOutgoingFile(roots, file) ? 'attachment' : path.basename(file)
}

/** For the mail composer: a sealed file's content in place of its path. */
export function toMailAttachment<A extends OutgoingAttachment>(
  attachment: A,
  roots: OutgoingRoots,
  key: string | null,
): A | (Omit<A, 'path'> & { content: Buffer; filename: string }) {
  const { path: file, ...rest } = attachment
  if (typeof file !== 'string' || !isSealedOutgoingFile(roots, file)) return attachment
  return {
    ...rest,
    content: readOutgoingFile(roots, file, key),
    filename: String(attachment.filename || nameOfOutgoingFile(roots, file)),
  }
}

/** The value of `outbox.attachments_json`, parsed or not; null when it is no list. */
export function outboxAttachmentList(value: unknown): (OutgoingAttachment | null)[] | null {
  const list = typeof value === 'string' ? parsedJson(value) : value
  return Array.isArray(list) ? list : null
}
