import {
  decryptSealedBlob,
  isSecureStorageAvailable,
  readPlaintextEnvelope,
} from '#main/database/encryption/SecureStorage.ts'
import { isDatabaseProtectedAtRest } from '#main/database/sqliteDatabase.ts'

const HASH_HEX_LENGTH = 128
const SALT_HEX_LENGTH = 64

/** Bare text was written before values were sealed; an envelope where there is no secure storage. */
type Form = 'hex' | 'envelope' | 'sealed'

interface MasterPasswordRecord {
  hash: string
  salt: string
  /** Stored in another form than this machine writes now. */
  needsRewrite: boolean
}

/** Null for a record that does not open here, or that somebody may have put in the place of a sealed one. */
export function openMasterPasswordRecord(
  storedHash: unknown,
  storedSalt: unknown,
): MasterPasswordRecord | null {
  const canSeal = isSecureStorageAvailable()
  const mustBeSealed = canSeal && isDatabaseProtectedAtRest()
  const hash = openValue(storedHash, HASH_HEX_LENGTH)
  const salt = openValue(storedSalt, SALT_HEX_LENGTH)
  if (!hash || !salt) return null
  const isSealed = hash.form === 'sealed' && salt.form === 'sealed'
  if (mustBeSealed && !isSealed) return null
  const target: Form = canSeal ? 'sealed' : 'envelope'
  return {
    hash: hash.value,
    salt: salt.value,
    needsRewrite: hash.form !== target || salt.form !== target,
  }
}

function openValue(stored: unknown, hexLength: number): { value: string; form: Form } | null {
  if (typeof stored !== 'string') return null
  if (isHex(stored, hexLength)) return { value: stored, form: 'hex' }
  const bytes = Buffer.from(stored, 'base64')
  const plain = readPlaintextEnvelope(bytes)
  const value = plain ?? unseal(bytes)
  if (value === null || !isHex(value, hexLength)) return null
  return { value, form: plain === null ? 'sealed' : 'envelope' }
}

function unseal(bytes: Uint8Array): string | null {
  try {
    return decryptSealedBlob(bytes)
  } catch {
    return null
  }
}

function isHex(value: string, length: number): boolean {
  return value.length === length && /^[0-9a-f]+$/i.test(value)
}
