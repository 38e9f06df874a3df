import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { Entry } from '@napi-rs/keyring'
import { createFirstKeyring, startWallet } from './secretService.ts'
import type { SecureStorage } from './types.ts'

/**
 * The system's keyring holds one random key for this user; what the app seals is encrypted
 * with it (AES-256-GCM) and may stand anywhere: format byte, nonce, tag, ciphertext.
 */
const FORMAT = 1
const NONCE_BYTES = 12
const TAG_BYTES = 16
const KEY_BYTES = 32

/** A user who refuses to unlock the keyring is not asked again at once. */
const ASK_AGAIN_AFTER_MS = 5_000

let key: Buffer | null = null
let refusal: { at: number; error: unknown } | null = null

export const secureStorage: SecureStorage = {
  isAvailable() {
    try {
      getKey()
      return true
    } catch {
      return false
    }
  },
  async tryAgain() {
    refusal = null
    if (!secureStorage.isAvailable() && (await startWallet())) refusal = null
  },
  async setUp() {
    if (!secureStorage.isAvailable() && (await createFirstKeyring())) refusal = null
  },
  backend: () => {
    if (!secureStorage.isAvailable()) return 'basic_text'
    return process.platform === 'linux' ? 'secret-service' : 'system-keyring'
  },

  encrypt(text) {
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv('aes-256-gcm', getKey(), nonce)
    const ciphertext = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([Buffer.of(FORMAT), nonce, cipher.getAuthTag(), ciphertext])
  },

  decrypt(bytes) {
    const sealed = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    const start = 1 + NONCE_BYTES + TAG_BYTES
    if (sealed[0] !== FORMAT || sealed.length < start) throw new Error('These bytes are no sealed value')
    const decipher = createDecipheriv('aes-256-gcm', getKey(), sealed.subarray(1, 1 + NONCE_BYTES), {
      authTagLength: TAG_BYTES,
    })
    decipher.setAuthTag(sealed.subarray(1 + NONCE_BYTES, start))
    return Buffer.concat([decipher.update(sealed.subarray(start)), decipher.final()]).toString('utf8')
  },
}

/** Asks the keyring once; that may open its own dialog and waits for it. */
function getKey(): Buffer {
  if (key) return key
  if (refusal && performance.now() - refusal.at < ASK_AGAIN_AFTER_MS) throw refusal.error
  try {
    key = readOrCreateKey()
    return key
  } catch (error) {
    refusal = { at: performance.now(), error }
    throw error
  }
}

function readOrCreateKey(): Buffer {
  // Left to itself, on Linux the library takes the kernel's keyring, which forgets everything at the next start.
  const entry = new Entry('Pendravell', 'Key of the stored secrets', { linux: { store: 'secret-service' } })
  const stored = entry.getSecret()
  if (!stored) entry.setSecret(randomBytes(KEY_BYTES))
  const found = stored ?? entry.getSecret()
  if (found?.length !== KEY_BYTES) throw new Error('The keyring does not keep the key of the stored secrets')
  return Buffer.from(found)
}
