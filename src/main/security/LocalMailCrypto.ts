import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto'
import { Transform, type TransformCallback } from 'node:stream'
import { isSqlCipherHexKey } from '#main/database/connection.ts'

/**
 * The form of every stored file beside an encrypted database: a header, then the
 * content in chunks, each sealed with AES-256-GCM under the file's own key. A chunk
 * is bound to the header, its place and whether it is the last, so a file that was
 * changed, cut, extended or put together from others does not open.
 */

const RAW_MAGIC = 'ZVRW'
const VERSION = 1
const MODE_CHUNKED = 1
const HEADER_LENGTH = 36
const MAX_CHUNK_SIZE = 16 * 1024 * 1024
const DEFAULT_CHUNK_SIZE = 1024 * 1024
const MAX_CHUNK_INDEX = 0xffff_ffff
const TAG_LENGTH = 16

// The label of each store: a file opens under its own only. They are part of the format.
const RAW_HKDF_INFO = 'pendravell/local-mail/v1'
export const CACHE_HKDF_INFO = 'pendravell/attachment-cache/v1'
export const OUTGOING_ATTACHMENT_HKDF_INFO = 'pendravell/outgoing-attachment/v1'
export const SENT_PENDING_HKDF_INFO = 'pendravell/sent-pending/v1'
export const PROFILE_IMAGE_HKDF_INFO = 'pendravell/profile-image/v1'

interface SealedFileHeader {
  /** The 16 bytes of the UUID that names the file. */
  fileId: Buffer
  noncePrefix: Buffer
  /** Plain bytes in every chunk but the last. */
  chunkSize: number
  /** As stored. */
  bytes: Buffer
}

interface SealOptions {
  /** The store's label. */
  info?: string
  noncePrefix?: Buffer
  chunkSize?: number
}

interface OpenOptions {
  info?: string
  /** Refuses a file that was moved to the name of another entry. */
  expectedFileId?: Buffer
}

export function fileIdFromUuid(uuid: string): Buffer {
  const digits = uuid.replaceAll('-', '')
  if (!/^[0-9a-f]{32}$/i.test(digits)) throw new Error('Invalid file id')
  return Buffer.from(digits, 'hex')
}

/** Needs the first 36 bytes of the file. */
export function decodeRawHeader(start: Uint8Array): SealedFileHeader {
  if (start.length < HEADER_LENGTH) throw new Error('Truncated local mail file header')
  const bytes = Buffer.from(start.subarray(0, HEADER_LENGTH))
  if (bytes.toString('latin1', 0, 4) !== RAW_MAGIC) throw new Error('Not a local mail file')
  if (bytes[4] !== VERSION) throw new Error(`Unsupported local mail file version ${bytes[4]}`)
  if (bytes[5] !== MODE_CHUNKED) throw new Error(`Unsupported local mail file mode ${bytes[5]}`)
  const chunkSize = bytes.readUInt32BE(32)
  if (!isChunkSize(chunkSize)) throw new Error('Invalid chunk size in local mail file')
  return { fileId: bytes.subarray(8, 24), noncePrefix: bytes.subarray(24, 32), chunkSize, bytes }
}

/** The size of the content, told from the size of the sealed file. */
export function plainSizeOfSealed(sealedSize: number, chunkSize: number): number {
  const body = sealedSize - HEADER_LENGTH
  const sealedChunk = chunkSize + TAG_LENGTH
  const fullChunks = Math.floor((body - 1) / sealedChunk)
  const last = body - fullChunks * sealedChunk
  if (!(body >= TAG_LENGTH && chunkSize >= 1 && last >= TAG_LENGTH))
    throw new Error('Truncated local mail file')
  return body - TAG_LENGTH * (fullChunks + 1)
}

/**
 * Takes the content and gives the sealed file, with little more than one chunk in
 * memory. What is written to it must not be changed afterwards.
 */
export function createEncryptStream(dbKeyHex: string, fileId: Buffer, options: SealOptions = {}): Transform {
  const header = newHeader(fileId, options)
  const key = deriveFileKey(dbKeyHex, header.fileId, options.info)
  const pending = new PendingBytes()
  let index = 0

  return new Transform({
    construct(done) {
      this.push(header.bytes)
      done()
    },
    transform(piece: Buffer, _encoding, done) {
      attempt(done, () => {
        pending.add(piece)
        // A full chunk may still be the last one; only a byte beyond it tells.
        while (pending.length > header.chunkSize) {
          const chunk = pending.take(header.chunkSize)
          for (const part of sealChunk(key, header, index++, false, chunk)) this.push(part)
        }
      })
    },
    flush(done) {
      attempt(done, () => {
        for (const part of sealChunk(key, header, index, true, pending.take(pending.length))) this.push(part)
      })
    },
    destroy(error, done) {
      key.fill(0)
      done(error)
    },
  })
}

/**
 * Takes a sealed file and gives its content chunk by chunk, each verified. The
 * content is whole only when the stream has ended without an error.
 */
export function createDecryptStream(dbKeyHex: string, options: OpenOptions = {}): Transform {
  const pending = new PendingBytes()
  let opened: { header: SealedFileHeader; key: Buffer } | null = null
  let index = 0

  return new Transform({
    transform(piece: Buffer, _encoding, done) {
      attempt(done, () => {
        pending.add(piece)
        if (!opened && pending.length < HEADER_LENGTH) return
        opened ??= openHeader(dbKeyHex, Buffer.concat(pending.take(HEADER_LENGTH)), options)
        const { header, key } = opened
        while (pending.length > header.chunkSize + TAG_LENGTH) {
          const chunk = pending.take(header.chunkSize)
          const tag = Buffer.concat(pending.take(TAG_LENGTH))
          for (const part of openChunk(key, header, index++, false, chunk, tag)) this.push(part)
        }
      })
    },
    flush(done) {
      attempt(done, () => {
        if (!opened) throw new Error('Truncated local mail file header')
        const chunk = pending.take(lengthWithoutTag(pending.length))
        const tag = Buffer.concat(pending.take(TAG_LENGTH))
        for (const part of openChunk(opened.key, opened.header, index, true, chunk, tag)) this.push(part)
      })
    },
    destroy(error, done) {
      opened?.key.fill(0)
      done(error)
    },
  })
}

/** The same bytes as the encrypt stream, for stores that write at once. */
export function sealBufferSync(
  dbKeyHex: string,
  fileId: Buffer,
  plain: Uint8Array,
  options: SealOptions = {},
): Buffer {
  const header = newHeader(fileId, options)
  const key = deriveFileKey(dbKeyHex, header.fileId, options.info)
  const { chunkSize } = header
  const chunks = Math.max(1, Math.ceil(plain.length / chunkSize))
  try {
    const parts = [header.bytes]
    for (let i = 0; i < chunks; i++) {
      const chunk = plain.subarray(i * chunkSize, (i + 1) * chunkSize)
      parts.push(...sealChunk(key, header, i, i === chunks - 1, [chunk]))
    }
    return Buffer.concat(parts)
  } finally {
    key.fill(0)
  }
}

export function openBufferSync(dbKeyHex: string, sealed: Uint8Array, options: OpenOptions = {}): Buffer {
  const { header, key } = openHeader(dbKeyHex, sealed, options)
  const sealedChunk = header.chunkSize + TAG_LENGTH
  try {
    const parts: Buffer[] = []
    let rest = sealed.subarray(HEADER_LENGTH)
    for (let i = 0, isLast = false; !isLast; i++) {
      isLast = rest.length <= sealedChunk
      const length = lengthWithoutTag(isLast ? rest.length : sealedChunk)
      const tag = rest.subarray(length, length + TAG_LENGTH)
      parts.push(...openChunk(key, header, i, isLast, [rest.subarray(0, length)], tag))
      rest = rest.subarray(length + TAG_LENGTH)
    }
    return Buffer.concat(parts)
  } finally {
    key.fill(0)
  }
}

function newHeader(fileId: Buffer, options: SealOptions): SealedFileHeader {
  const { noncePrefix = randomBytes(8), chunkSize = DEFAULT_CHUNK_SIZE } = options
  if (fileId.length !== 16) throw new Error('fileId must be 16 bytes')
  if (noncePrefix.length !== 8) throw new Error('noncePrefix must be 8 bytes')
  if (!isChunkSize(chunkSize)) throw new Error('Invalid chunk size')
  const bytes = Buffer.alloc(HEADER_LENGTH)
  bytes.write(RAW_MAGIC, 'latin1')
  bytes[4] = VERSION
  bytes[5] = MODE_CHUNKED
  bytes.set(fileId, 8)
  bytes.set(noncePrefix, 24)
  bytes.writeUInt32BE(chunkSize, 32)
  return decodeRawHeader(bytes)
}

function isChunkSize(value: number): boolean {
  return Number.isInteger(value) && value >= 1 && value <= MAX_CHUNK_SIZE
}

function openHeader(
  dbKeyHex: string,
  start: Uint8Array,
  { info, expectedFileId }: OpenOptions,
): { header: SealedFileHeader; key: Buffer } {
  const header = decodeRawHeader(start)
  if (expectedFileId && !expectedFileId.equals(header.fileId)) {
    throw new Error('Local mail file does not belong to this entry')
  }
  return { header, key: deriveFileKey(dbKeyHex, header.fileId, info) }
}

/** A key of its own for every file, so that no nonce ever serves twice under one key. */
function deriveFileKey(dbKeyHex: string, fileId: Buffer, info = RAW_HKDF_INFO): Buffer {
  if (!isSqlCipherHexKey(dbKeyHex)) throw new Error('Invalid database key format')
  const databaseKey = Buffer.from(dbKeyHex, 'hex')
  try {
    return Buffer.from(hkdfSync('sha256', databaseKey, fileId, info, 32))
  } finally {
    databaseKey.fill(0)
  }
}

/** The ciphertext in pieces as the content came, then the tag. */
function sealChunk(
  key: Buffer,
  header: SealedFileHeader,
  index: number,
  isLast: boolean,
  plain: Uint8Array[],
): Buffer[] {
  if (!isLast && index >= MAX_CHUNK_INDEX) throw new Error('Message too large for one local mail file')
  const cipher = createCipheriv('aes-256-gcm', key, nonceOf(header, index))
  cipher.setAAD(chunkAad(header, index, isLast))
  const parts = plain.map(piece => cipher.update(piece))
  cipher.final()
  return [...parts, cipher.getAuthTag()]
}

/** Returns nothing of a chunk before all of it is verified. */
function openChunk(
  key: Buffer,
  header: SealedFileHeader,
  index: number,
  isLast: boolean,
  sealed: Uint8Array[],
  tag: Uint8Array,
): Buffer[] {
  const decipher = createDecipheriv('aes-256-gcm', key, nonceOf(header, index), { authTagLength: TAG_LENGTH })
  decipher.setAAD(chunkAad(header, index, isLast))
  decipher.setAuthTag(tag)
  const parts = sealed.map(piece => decipher.update(piece))
  decipher.final()
  return parts
}

function lengthWithoutTag(sealedLength: number): number {
  if (sealedLength < TAG_LENGTH) throw new Error('Truncated local mail file')
  return sealedLength - TAG_LENGTH
}

function nonceOf({ noncePrefix }: SealedFileHeader, index: number): Buffer {
  const nonce = Buffer.alloc(12)
  nonce.set(noncePrefix)
  nonce.writeUInt32BE(index, 8)
  return nonce
}

function chunkAad({ bytes }: SealedFileHeader, index: number, isLast: boolean): Buffer {
  const aad = Buffer.alloc(HEADER_LENGTH + 5)
  aad.set(bytes)
  aad.writeUInt32BE(index, HEADER_LENGTH)
  aad[HEADER_LENGTH + 4] = isLast ? 1 : 0
  return aad
}

/** Received pieces, cut where chunks end and never copied. */
class PendingBytes {
  length = 0
  #pieces: Buffer[] = []

  add(piece: Buffer): void {
    this.#pieces.push(piece)
    this.length += piece.length
  }

  take(count: number): Buffer[] {
    const taken: Buffer[] = []
    let missing = count
    let used = 0
    while (missing > 0) {
      const piece = this.#pieces[used]!
      taken.push(piece.subarray(0, missing))
      if (piece.length > missing) this.#pieces[used] = piece.subarray(missing)
      else used++
      missing -= Math.min(piece.length, missing)
    }
    this.#pieces = this.#pieces.slice(used)
    this.length -= count
    return taken
  }
}

function attempt(done: TransformCallback, work: () => void): void {
  try {
    work()
    done()
  } catch (error) {
    done(error as Error)
  }
}
