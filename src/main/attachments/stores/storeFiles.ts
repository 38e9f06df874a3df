import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { Connection } from '#main/database/connection.ts'
import { mayBelongToLostDatabase } from '#main/database/encryption/localDataReset.ts'
import { renameDurably } from '#main/foundation/moveFile.ts'
import { fileIdFromUuid, openBufferSync, sealBufferSync } from '#main/security/LocalMailCrypto.ts'

// What the file stores share. Synchronous, so that two writes for one row end in the order they began.

const SEALED_HEADER_BYTES = 36
const SEALED_MAGIC = 'ZVRW'
const UUID_NAME = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.(\w+)$/
const FILES_BETWEEN_PAUSES = 25

/** For rewriting a store: toward sealed files with a write key, toward plain ones without. */
export interface RewriteKeys {
  readKey: string | null
  writeKey: string | null
}

export type OnProgress = (done: number, total: number) => void

/** Strictly inside. Rows come from backups too, so a store touches no path without this test. */
export function isInsideDir(folder: string, file: string): boolean {
  const relative = path.relative(folder, file)
  return relative !== '' && relative.split(path.sep)[0] !== '..' && !path.isAbsolute(relative)
}

/** The extension of a file that is named by a UUID; null for any other name. */
export function uuidNameExtension(file: string): string | null {
  return UUID_NAME.exec(path.basename(file))?.[1] ?? null
}

/** The file appears whole or not at all. With `exclusive`, a name that is taken throws EEXIST. */
export function writeAtomically(file: string, bytes: Uint8Array, exclusive: boolean): void {
  const folder = path.dirname(file)
  fs.mkdirSync(folder, { recursive: true, mode: 0o700 })
  if (exclusive && fs.existsSync(file)) {
    throw Object.assign(new Error(`File exists: ${path.basename(file)}`), { code: 'EEXIST' })
  }
  // Not made of the final name, which may be as long as the file system allows.
  const temporary = path.join(folder, `${randomUUID()}.tmp`)
  try {
    fs.writeFileSync(temporary, bytes, { flag: 'wx', mode: 0o600, flush: true })
    renameDurably(temporary, file)
  } catch (error) {
    removeQuietly(temporary)
    throw error
  }
}

/** Writes `<uuid>.<extension>` and returns its path. The name is sealed in, so swapped files do not open. */
export function writeSealed(
  folder: string,
  extension: string,
  key: string,
  info: string,
  bytes: Uint8Array,
): string {
  const uuid = randomUUID()
  const file = path.join(folder, `${uuid}.${extension}`)
  writeAtomically(file, sealBufferSync(key, fileIdFromUuid(uuid), bytes, { info }), true)
  return file
}

/** Throws for a wrong key or label, changed bytes, or a file under another name than it was written with. */
export function openSealed(file: string, sealed: Buffer, key: string, info: string): Buffer {
  return openBufferSync(key, sealed, { info, expectedFileId: fileIdFromUuid(path.parse(file).name) })
}

export function readSealedHeader(file: string): Buffer {
  const descriptor = fs.openSync(file, 'r')
  try {
    const header = Buffer.alloc(SEALED_HEADER_BYTES)
    return header.subarray(0, fs.readSync(descriptor, header))
  } finally {
    fs.closeSync(descriptor)
  }
}

export function startsWithMagic(file: string): boolean {
  try {
    return readSealedHeader(file).toString('latin1').startsWith(SEALED_MAGIC)
  } catch {
    return false
  }
}

/** Empty for a folder that cannot be read. */
export function entriesOf(folder: string): fs.Dirent[] {
  try {
    return fs.readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

/** A file, or a folder with all in it; returns whether it is gone. */
export function removeQuietly(entry: string): boolean {
  try {
    fs.rmSync(entry, { recursive: true, force: true })
    return true
  } catch {
    return false
  }
}

/** For what no row names. */
export function removeUnnamed(entry: string): boolean {
  return !mayBelongToLostDatabase(entry) && removeQuietly(entry)
}

export function removeDirIfEmpty(folder: string): void {
  try {
    fs.rmdirSync(folder)
  } catch {
    // It still holds something.
  }
}

export function ensurePrivateDir(folder: string): void {
  fs.mkdirSync(folder, { recursive: true, mode: 0o700 })
  fs.chmodSync(folder, 0o700)
}

/** Pauses now and then, so that a splash can show the progress. */
export async function forEachWithProgress<T>(
  items: readonly T[],
  onProgress: OnProgress | undefined,
  work: (item: T) => void,
): Promise<void> {
  for (const [index, item] of items.entries()) {
    if (index % FILES_BETWEEN_PAUSES === 0) {
      onProgress?.(index, items.length)
      await setImmediate()
    }
    work(item)
  }
  onProgress?.(items.length, items.length)
}

/**
 * Points the rows at the files just written, in one transaction. When that fails, those files go again. It survives a power
 * failure, since the files that the rows named before go next.
 */
export function commitRewrite(conn: Connection, written: Iterable<string>, updateRows: () => void): void {
  const usual = conn.pragma('synchronous', { simple: true })
  conn.pragma('synchronous = FULL')
  try {
    conn.transaction(updateRows).immediate()
  } catch (error) {
    for (const file of written) removeQuietly(file)
    throw error
  } finally {
    conn.pragma(`synchronous = ${usual}`)
  }
}
