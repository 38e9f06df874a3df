import { encryptToBase64 } from '#main/database/encryption/SecureStorage.ts'

const SEALED_SECRET_PREFIX = 'zvsec:v1:'

/** The form in which the database holds a secret of an integration; an empty or sealed one stays as it is. */
export function sealSecret(value: string): string {
  if (value === '' || value.startsWith(SEALED_SECRET_PREFIX)) return value
  return SEALED_SECRET_PREFIX + encryptToBase64(value)
}
