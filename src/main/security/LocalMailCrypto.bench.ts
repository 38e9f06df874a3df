/*
 * Measures what the sealed file format costs over plain AES-256-GCM on the same 64 MB of random
 * bytes, once for whole buffers and once for streams.
 */
import { createCipheriv, randomBytes } from 'node:crypto'
import { Writable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { ratio } from '#test/bench.ts'
import { createEncryptStream, sealBufferSync } from './LocalMailCrypto.ts'

const key = randomBytes(32)
const keyHex = key.toString('hex')
const fileId = randomBytes(16)
const plain = randomBytes(64 * 1024 * 1024)

const bareCipher = () => createCipheriv('aes-256-gcm', key, randomBytes(12))

function* piecesOf(size: number) {
  for (let i = 0; i < plain.length; i += size) yield plain.subarray(i, i + size)
}

// Each piece is exactly one chunk of the default size, so a file costs one key derivation, one
// header and one tag.
await ratio(
  'sealing attachments of 1 MB, against the bare cipher',
  () => {
    for (const file of piecesOf(1024 * 1024)) sealBufferSync(keyHex, fileId, file)
  },
  () => {
    for (const file of piecesOf(1024 * 1024)) {
      const cipher = bareCipher()
      // Joined with its tag, so that the bare side also pays for building one output buffer.
      Buffer.concat([cipher.update(file), cipher.final(), cipher.getAuthTag()])
    }
  },
  1.3,
)

const discard = () => new Writable({ write: (_chunk, _encoding, done) => done() })

// Sixteen pieces fill a chunk, which is sealed when the seventeenth arrives.
await ratio(
  'sealing a message of 64 MB as it is read, against the bare cipher',
  () => pipeline(piecesOf(65_536), createEncryptStream(keyHex, fileId), discard()),
  () => pipeline(piecesOf(65_536), bareCipher(), discard()),
  1.3,
  40,
)
