import { secureStorage } from '#platform/secureStorage.ts'

/**
 * Secrets at rest. A sealed value opens only for this user on this device. Where
 * the system has no real secure storage, the value stands readable in an envelope
 * that says so, and opens everywhere.
 */
const PLAINTEXT_MAGIC = Buffer.from('QXRPLAINv1:')

export function isSecureStorageAvailable(): boolean {
  return secureStorage.isAvailable() && secureStorage.backend() !== 'basic_text'
}

export function encryptForStorage(text: string): Buffer
export function encryptForStorage(text: string | null): Buffer | null
export function encryptForStorage(text: string | null): Buffer | null {
  if (text === null) return null
  if (isSecureStorageAvailable()) return secureStorage.encrypt(text)
  return Buffer.concat([PLAINTEXT_MAGIC, Buffer.from(text)])
}

/** Null when nothing is stored; throws when the bytes do not open on this device. */
export function decryptFromStorage(bytes: Uint8Array | null): string | null {
  if (!bytes?.length) return null
  return readPlaintextEnvelope(bytes) ?? secureStorage.decrypt(bytes)
}

/** The content of an envelope; null for anything that is sealed. */
export function readPlaintextEnvelope(bytes: Uint8Array): string | null {
  const value = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (!value.subarray(0, PLAINTEXT_MAGIC.length).equals(PLAINTEXT_MAGIC)) return null
  return value.toString('utf8', PLAINTEXT_MAGIC.length)
}

/** For callers that must not accept an unsealed value: an envelope throws like anything else that does not open. */
export function decryptSealedBlob(bytes: Uint8Array): string {
  if (readPlaintextEnvelope(bytes) !== null) throw new Error('The stored value is not sealed')
  return secureStorage.decrypt(bytes)
}

/** Tells a value that no longer opens from one that was never stored. */
export function openSealedWith(
  open: (bytes: Uint8Array) => string | null,
  bytes: Uint8Array | null,
): { value: string | null; unreadable: boolean } {
  if (!bytes?.length) return { value: null, unreadable: false }
  try {
    return { value: open(bytes), unreadable: false }
  } catch {
    return { value: null, unreadable: true }
  }
}

/**
 * The key that a mail may have been encrypted for; null for one that never opens on this device. Throws while the
 * keyring is away, since nobody can tell then whether the mail opens.
 */
export function openKeyForReading(sealed: Uint8Array | null): string | null {
  const { value, unreadable } = openSealedWith(decryptFromStorage, sealed)
  if (unreadable && !isSecureStorageAvailable()) throw new Error('The keyring is not available')
  return value
}

export function isSealedValueUnreadable(bytes: Uint8Array | null): boolean {
  return openSealedWith(decryptFromStorage, bytes).unreadable
}

/** The text form for the settings store; no value gives the empty text. */
export function encryptToBase64(text: string | null): string {
  return encryptForStorage(text)?.toString('base64') ?? ''
}

export function decryptFromBase64(text: string | null | undefined): string | null {
  return text ? decryptFromStorage(Buffer.from(text, 'base64')) : null
}
