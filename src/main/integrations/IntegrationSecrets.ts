import { decryptFromBase64, encryptToBase64 } from '#main/database/encryption/SecureStorage.ts'

const SEALED_SECRET_PREFIX = 'zvsec:v1:'

/** The form in which the database holds a secret of an integration; an empty or sealed one stays as it is. */
export function sealSecret(value: string): string {
  if (value === '' || value.startsWith(SEALED_SECRET_PREFIX)) return value
  return SEALED_SECRET_PREFIX + encryptToBase64(value)
}

/** For a token column of a meeting account. */
export function sealConferencingToken(token: string | null | undefined): string | null {
  return typeof token === 'string' ? sealSecret(token) : null
}

/** Null for a token that does not open on this device. One from before tokens were sealed comes back as it is. */
export function openConferencingToken(token: string | null | undefined): string | null {
  if (!token?.startsWith(SEALED_SECRET_PREFIX)) return token ?? null
  try {
    return decryptFromBase64(token.slice(SEALED_SECRET_PREFIX.length))
  } catch {
    return null
  }
}
