import { decryptFromBase64, encryptToBase64 } from './SecureStorage.ts'

const SEALED_SECRET_PREFIX = 'zvsec:v1:'

/** The form in which the database holds a secret of a service; an empty or sealed one stays as it is. */
export function sealSecret(value: string): string {
  if (value === '' || value.startsWith(SEALED_SECRET_PREFIX)) return value
  return SEALED_SECRET_PREFIX + encryptToBase64(value)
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
