/*
 * Seals and opens content both as whole buffers and through the streams, and expects the two ways
 * to agree byte for byte. Most tests use chunks of 16 bytes, so that a few dozen bytes already
 * span several chunks. The rest shows that altered files, wrong keys, labels and names are
 * refused, and that a large file passes through without being held in memory.
 */
import assert from 'node:assert/strict'
import { createHash, randomBytes } from 'node:crypto'
import { createReadStream, createWriteStream, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { test } from 'node:test'
import {
  CACHE_HKDF_INFO,
  createDecryptStream,
  createEncryptStream,
  decodeRawHeader,
  fileIdFromUuid,
  openBufferSync,
  plainSizeOfSealed,
  sealBufferSync,
} from './LocalMailCrypto.ts'

const KEY = randomBytes(32).toString('hex')
const FILE_ID = fileIdFromUuid('6f1d5c0e-8b1a-4f6e-9c55-0d1f2a3b4c5d')
const HEADER = 36
const CHUNK = 16
/**
 * Every chunk carries a tag of 16 bytes, so a full one takes 32 bytes in the file.
 */
const SEALED_CHUNK = CHUNK + 16

/** Through the stream, in pieces of the given size. */
function openStreamed(sealed: Buffer, pieceSize: number): Promise<Buffer> {
  const pieces = Array.from({ length: Math.ceil(sealed.length / pieceSize) }, (_, i) =>
    sealed.subarray(i * pieceSize, (i + 1) * pieceSize),
  )
  return buffer(Readable.from(pieces).compose(createDecryptStream(KEY)))
}

// The sizes lie around the chunk borders. Empty content still gets one empty last chunk, 36 + 16 =
// 52 bytes sealed; 100 bytes make six full chunks and one of 4, 36 + 100 + 7 * 16 = 248 bytes.
for (const size of [0, 1, CHUNK - 1, CHUNK, CHUNK + 1, 3 * CHUNK, 100]) {
  test(`${size} bytes come back, whole or streamed`, async () => {
    const plain = randomBytes(size)
    // The nonce prefix is fixed for both ways of sealing; a random one for each would make their
    // bytes differ.
    const options = { chunkSize: CHUNK, noncePrefix: randomBytes(8) }
    const sealed = sealBufferSync(KEY, FILE_ID, plain, options)
    assert.equal(plainSizeOfSealed(sealed.length, CHUNK), size)
    assert.deepEqual(openBufferSync(KEY, sealed, { expectedFileId: FILE_ID }), plain)

    // A first piece of 5 bytes keeps the input from lining up with the chunks.
    const streamed = Readable.from([plain.subarray(0, 5), plain.subarray(5)]).compose(
      createEncryptStream(KEY, FILE_ID, options),
    )
    assert.deepEqual(await buffer(streamed), sealed)
    // Single bytes make the header arrive in 36 parts, 50 bytes carry it together with the start
    // of a chunk, and 10,000 hold the whole file.
    for (const pieceSize of [1, 50, 10_000]) assert.deepEqual(await openStreamed(sealed, pieceSize), plain)
  })
}

test('a file that somebody touched does not open', async () => {
  const sealed = sealBufferSync(KEY, FILE_ID, randomBytes(3 * CHUNK), { chunkSize: CHUNK })
  // Chunk 2 is the last: 48 bytes fill exactly three chunks, with no empty one behind them.
  const chunk = (i: number) => sealed.subarray(HEADER + i * SEALED_CHUNK, HEADER + (i + 1) * SEALED_CHUNK)
  const header = sealed.subarray(0, HEADER)
  const flipped = (position: number) => {
    const copy = Buffer.from(sealed)
    copy[position]! ^= 1
    return copy
  }
  // Whole chunks that are moved or dropped keep valid tags of their own, but fail on their place
  // or the last mark. Without chunk 1, chunk 2 is opened as number 1; without chunk 2, chunk 1 is
  // opened as the last although it was not sealed so.
  const changed: Record<string, Buffer> = {
    'the last chunk is missing': Buffer.concat([header, chunk(0), chunk(1)]),
    'a middle chunk is missing': Buffer.concat([header, chunk(0), chunk(2)]),
    'two chunks are swapped': Buffer.concat([header, chunk(1), chunk(0), chunk(2)]),
    'a chunk stands twice': Buffer.concat([sealed, chunk(2)]),
    'one byte is missing': sealed.subarray(0, -1),
    'one byte is too many': Buffer.concat([sealed, Buffer.of(0)]),
    'only the header is left': header,
    'a part of the header is left': header.subarray(0, 35),
  }
  // Every single byte counts, the unused ones of the header included.
  for (let i = 0; i < sealed.length; i++) changed[`bit flipped in byte ${i}`] = flipped(i)

  for (const [what, file] of Object.entries(changed)) {
    assert.throws(() => openBufferSync(KEY, file), Error, what)
    // Pieces of 7 bytes fit neither the header of 36 nor the sealed chunk of 32, so the cuts fall
    // inside both.
    await assert.rejects(openStreamed(file, 7), Error, what)
  }
})

test('a file opens only with its key, in its store and under its name', () => {
  const sealed = sealBufferSync(KEY, FILE_ID, Buffer.from('text'), { info: CACHE_HKDF_INFO })
  assert.equal(openBufferSync(KEY, sealed, { info: CACHE_HKDF_INFO }).toString(), 'text')
  // Without a label the default one goes into the key derivation, which gives another key, and the
  // tag does not match.
  assert.throws(() => openBufferSync(KEY, sealed))
  assert.throws(() => openBufferSync(randomBytes(32).toString('hex'), sealed, { info: CACHE_HKDF_INFO }))
  // Key and label are right here. The file id is compared before any chunk is opened, hence the
  // message of its own.
  assert.throws(
    () => openBufferSync(KEY, sealed, { info: CACHE_HKDF_INFO, expectedFileId: randomBytes(16) }),
    /does not belong to this entry/,
  )
  assert.throws(() => sealBufferSync('not a key', FILE_ID, sealed), {
    message: 'Invalid database key format',
  })
})

test('a damaged header is refused before anything of its size is read', () => {
  const { bytes } = decodeRawHeader(sealBufferSync(KEY, FILE_ID, Buffer.alloc(0)))
  // The nearest values outside the allowed range of 1 byte to 16 MB.
  for (const chunkSize of [0, 16 * 1024 * 1024 + 1]) {
    const damaged = Buffer.from(bytes)
    damaged.writeUInt32BE(chunkSize, 32)
    assert.throws(() => decodeRawHeader(damaged), /Invalid chunk size/)
  }
})

test('a file of 1 GB is written and read in constant memory', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'sealed-'))
  const file = join(folder, 'large')
  const piece = randomBytes(1024 * 1024)
  const pieces = 1024
  const digests = [createHash('sha1'), createHash('sha1')] as const
  const before = process.memoryUsage().rss
  let peak = before
  const watch = () => {
    peak = Math.max(peak, process.memoryUsage().rss)
  }
  try {
    const content = function* () {
      for (let i = 0; i < pieces; i++) {
        // The number makes every piece different, so lost or swapped pieces would change the
        // digest.
        piece.writeUInt32BE(i)
        digests[0].update(piece)
        watch()
        // A copy, because the stream holds on to what it was given while the next round writes
        // into the same buffer.
        yield Buffer.from(piece)
      }
    }
    await pipeline(Readable.from(content()), createEncryptStream(KEY, FILE_ID), createWriteStream(file))
    // The length of a piece, 1 MB, is also the default chunk size that the file was sealed with.
    assert.equal(plainSizeOfSealed(statSync(file).size, piece.length), pieces * piece.length)

    await pipeline(createReadStream(file), createDecryptStream(KEY), async chunks => {
      for await (const chunk of chunks) {
        digests[1].update(chunk)
        watch()
      }
    })
    assert.equal(digests[1].digest('hex'), digests[0].digest('hex'))
    // Growth is measured from before the writing; holding the content of 1024 MB would go far
    // beyond the 200 MB allowed.
    assert.ok(peak - before < 200 * 1024 * 1024, `grew by ${Math.round((peak - before) / 1024 / 1024)} MB`)
  } finally {
    rmSync(folder, { recursive: true })
  }
})
