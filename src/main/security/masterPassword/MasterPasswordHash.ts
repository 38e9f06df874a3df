import { pbkdf2, randomBytes, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'

/** Records with fewer are renewed after the next correct entry. */
export const MASTER_PASSWORD_KDF_ITERATIONS = 210_000
/** What records were made with that do not tell. */
const LEGACY_KDF_ITERATIONS = 100_000
const KEY_LENGTH = 64

const derive = promisify(pbkdf2)

export function generateSalt(): string {
  return randomBytes(32).toString('hex')
}

/** The salt counts as the text it is stored as, not as the bytes that it spells. */
export async function hashMasterPassword(
  password: string,
  salt: string,
  iterations = MASTER_PASSWORD_KDF_ITERATIONS,
): Promise<string> {
  return (await derive(password, salt, iterations, KEY_LENGTH, 'sha512')).toString('hex')
}

export function resolveIterations(stored: unknown): number {
  return Number.isInteger(stored) && (stored as number) > 0 ? (stored as number) : LEGACY_KDF_ITERATIONS
}

export async function verifyMasterPasswordHash(
  password: string,
  salt: string,
  storedHash: string,
  iterations: number,
): Promise<{ valid: boolean; needsRehash: boolean }> {
  const expected = Buffer.from(storedHash, 'hex')
  const actual = Buffer.from(await hashMasterPassword(password, salt, iterations), 'hex')
  const valid = expected.length === actual.length && timingSafeEqual(expected, actual)
  return { valid, needsRehash: valid && iterations < MASTER_PASSWORD_KDF_ITERATIONS }
}
