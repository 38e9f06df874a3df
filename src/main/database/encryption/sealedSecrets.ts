import {
  decryptFromBase64,
  encryptToBase64,
  isSecureStorageAvailable,
  readPlaintextEnvelope,
} from './SecureStorage.ts'

const SEALED_SECRET_PREFIX = 'zvsec:v1:'

/** The form in which the database holds a secret of a service; an empty or sealed one stays as it is. */
export function sealSecret(value: string): string {
  const secret = value.startsWith(SEALED_SECRET_PREFIX) ? storedReadable(value) : value
  return secret ? SEALED_SECRET_PREFIX + encryptToBase64(secret) : value
}

/** One from a run without secure storage, now that there is one. */
function storedReadable(sealed: string): string | null {
  const readable = readPlaintextEnvelope(Buffer.from(sealed.slice(SEALED_SECRET_PREFIX.length), 'base64'))
  return readable && isSecureStorageAvailable() ? readable : null
}

/** Null for a secret that does not open on this device. One from before secrets were sealed comes back as it is. */
export function openSecret(value: string): string | null {
  if (!value.startsWith(SEALED_SECRET_PREFIX)) return value
  try {
    return decryptFromBase64(value.slice(SEALED_SECRET_PREFIX.length))
  } catch {
    return null
  }
}
