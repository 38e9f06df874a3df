/*
 * Writes files as records into a backup and unpacks them again. A record is a magic, the length of
 * the name, the name, the size of the content and then the content, with the numbers in big-endian
 * order. Extraction walks through a section from record to record, lets its caller turn the name
 * into a path and copies the content into a new file there. A mismatch throws, and the files
 * unpacked until then stay where they are.
 */
import { type FileHandle, mkdir, open } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { codeOf } from '#main/foundation/failures.ts'
import { RAW_REL_RE } from '#main/localCopy/mails/LocalMailFiles.ts'
import {
  type ByteRange,
  isValidStoreFileName,
  MAX_NAME,
  MAX_STORE_NAME,
  RECORD_FIXED,
  type Section,
} from './backupFormat.ts'

/** The files inside a backup. A reader uses nothing of a record before it has tested it. */

const COPY_CHUNK = 1024 * 1024
/**
 * Four bytes of magic and two for the length of the name. A magic of another length would shift
 * the fields for writer and reader.
 */
const NAME_OFFSET = 6

export const LOCAL_RECORDS = {
  magic: 'ZVLF',
  maxName: MAX_NAME,
  record: 'Local Folders record',
  section: 'Local Folders section',
}
export const STORE_RECORDS = {
  magic: 'ZVSF',
  maxName: MAX_STORE_NAME,
  record: 'Stored file record',
  section: 'stored files section',
}
type RecordKind = typeof LOCAL_RECORDS

/**
 * Appends to `target`; throws when the source ends before the range does. With `onBadBlock`, zeros take the place of what
 * the disk can't read.
 */
export async function copyFileRange(
  source: FileHandle,
  { start, length }: ByteRange,
  target: FileHandle,
  onBadBlock?: () => void,
): Promise<void> {
  const chunk = Buffer.allocUnsafe(Math.min(length, COPY_CHUNK))
  for (let done = 0; done < length; ) {
    const wanted = Math.min(chunk.length, length - done)
    const { bytesRead } = await source.read(chunk, 0, wanted, start + done).catch(error => {
      if (!onBadBlock || codeOf(error) !== 'EIO') throw error
      onBadBlock()
      // The lost chunk, 1 MiB at most, still counts with its full length, so that what follows
      // keeps its place in the record.
      chunk.fill(0)
      return { bytesRead: wanted }
    })
    if (bytesRead === 0) throw new Error('Backup source ended early')
    // On a handle, writeFile goes on from the current position, so the chunks line up. A read may
    // bring less than was wanted, and only that part is written.
    await target.writeFile(chunk.subarray(0, bytesRead))
    done += bytesRead
  }
}

export async function withFile<T>(
  path: string,
  flags: string,
  use: (file: FileHandle) => Promise<T>,
): Promise<T> {
  // The mode matters only when the flags let the call create the file.
  const file = await open(path, flags, 0o600)
  try {
    return await use(file)
  } finally {
    await file.close()
  }
}

/** Creates a file that must not exist yet, for the user alone, and flushes it. */
export function createFile<T>(path: string, fill: (file: FileHandle) => Promise<T>): Promise<T> {
  return withFile(path, 'wx', async file => {
    const result = await fill(file)
    await file.sync()
    return result
  })
}

/** False when not all of the source could be read: one bad block must not cost the whole backup. */
export async function writeRecord(
  target: FileHandle,
  { magic }: RecordKind,
  name: string,
  source: FileHandle,
  size: number,
): Promise<boolean> {
  // Counted in bytes, not characters: "ü.eml" has 5 characters but takes 6 bytes.
  const nameLength = Buffer.byteLength(name)
  const head = Buffer.alloc(RECORD_FIXED + nameLength)
  head.write(magic)
  head.writeUInt16BE(nameLength, magic.length)
  head.write(name, NAME_OFFSET)
  // After a name of 10 bytes the size stands at offset 16. It is written before the content, which
  // copyFileRange then delivers in just this length, or it throws.
  head.writeBigUInt64BE(BigInt(size), NAME_OFFSET + nameLength)
  await target.writeFile(head)
  let isWhole = true
  await copyFileRange(source, { start: 0, length: size }, target, () => {
    isWhole = false
  })
  return isWhole
}

export async function extractLocalFiles(backup: FileHandle, section: Section, folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await extract(backup, section, LOCAL_RECORDS, name =>
    RAW_REL_RE.test(name) ? join(folder, name) : undefined,
  )
}

/** `targets` are the new folders by the names of the stores that the section lists. */
export async function extractStoreFiles(
  backup: FileHandle,
  section: Section,
  targets: ReadonlyMap<string, string>,
): Promise<void> {
  for (const folder of targets.values()) await mkdir(folder, { recursive: true, mode: 0o700 })
  await extract(backup, section, STORE_RECORDS, name => {
    // "drafts/12/a.pdf" becomes 12/a.pdf in the folder given for "drafts". A store that is not in
    // the map yields no path, which ends the extraction.
    const [store = '', ...segments] = name.split('/')
    const folder = targets.get(store)
    return folder && isValidStoreFileName(name) ? join(folder, ...segments) : undefined
  })
}

async function extract(
  backup: FileHandle,
  section: Section,
  kind: RecordKind,
  pathOf: (name: string) => string | undefined,
): Promise<void> {
  const end = section.start + section.length
  let position = section.start
  for (let index = 0; index < section.count; index++) {
    if (end - position < RECORD_FIXED) throw new Error(`${kind.record} runs past its section`)
    // One read takes the longest head allowed, even if it reaches into the content, which is read
    // again from its own position later.
    const head = Buffer.alloc(Math.min(RECORD_FIXED + kind.maxName, end - position))
    const { bytesRead } = await backup.read(head, 0, head.length, position)
    const nameLength = head.readUInt16BE(kind.magic.length)
    const isWhole = nameLength > 0 && RECORD_FIXED + nameLength <= bytesRead
    if (!isWhole || head.toString('latin1', 0, kind.magic.length) !== kind.magic)
      throw new Error(`${kind.record} is damaged`)

    const nameBytes = head.subarray(NAME_OFFSET, NAME_OFFSET + nameLength)
    const name = nameBytes.toString()
    // Bytes that aren't valid UTF-8 decode to replacement characters and don't encode back to
    // themselves, so such a name is refused before it can become a path.
    const path = Buffer.from(name).equals(nameBytes) ? pathOf(name) : undefined
    if (!path) throw new Error(`${kind.record} has an invalid name`)

    const start = position + RECORD_FIXED + nameLength
    const length = Number(head.readBigUInt64BE(NAME_OFFSET + nameLength))
    // A size above 2^53 may be rounded as a Number, but it still exceeds what is left of the
    // section and is refused here.
    if (length > end - start) throw new Error(`${kind.record} runs past its section`)
    await mkdir(dirname(path), { recursive: true, mode: 0o700 })
    // Since createFile wants a path that is still free, a second record with the same name ends
    // the extraction instead of overwriting the first.
    await createFile(path, file => copyFileRange(backup, { start, length }, file))
    position = start + length
  }
  // Count and length of a section have to agree: after the last record, or at once when there is
  // none, the position must be its end.
  if (position !== end) throw new Error(`Unexpected data after the ${kind.section}`)
}
