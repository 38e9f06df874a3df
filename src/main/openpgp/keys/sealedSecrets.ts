import { decryptFromStorage, openSealedWith } from '#main/database/encryption/SecureStorage.ts'
import type { KeyRow } from './PGPKeyDAO.ts'

/** `unreadable`: it was sealed on another device. */
export function openPrivateKey(key: KeyRow): { value: string | null; unreadable: boolean } {
  return openSealedWith(decryptFromStorage, key.encrypted_private_key)
}

export function storedPassphrase(key: KeyRow): string | null {
  return openSealedWith(decryptFromStorage, key.encrypted_passphrase).value
}
