import {
  encryptToBase64,
  isSecureStorageAvailable,
  readPlaintextEnvelope,
} from '#main/database/encryption/SecureStorage.ts'
import { store } from '#main/runtime/Store.ts'
import { openMasterPasswordRecord } from './masterPassword/MasterPasswordRecord.ts'
import { isRecordVouchedFor } from './masterPassword/masterPassword.ts'

const SECRETS = ['encryptedDbKey', 'mailCredentials']
const RECORD = ['masterPasswordHash', 'masterPasswordSalt']

/**
 * Seals what a run without secure storage had to store readable, as soon as there is one. All in
 * one write: beside a sealed key an unsealed master password record is refused, which would lock the user out.
 */
export function sealReadableSecrets(): void {
  const content = store.snapshot()
  const readable = (name: string) => readPlaintextEnvelope(Buffer.from(String(content[name] ?? ''), 'base64'))
  const names = [...SECRETS, ...RECORD].filter(name => readable(name) !== null)
  if (names.length === 0 || !isSecureStorageAvailable()) return

  const sealed: Record<string, string> = {}
  for (const name of names) {
    if (SECRETS.includes(name) || isRecordVouchedFor()) sealed[name] = encryptToBase64(readable(name))
  }
  const record = openMasterPasswordRecord(content.masterPasswordHash, content.masterPasswordSalt)
  if (record?.needsRewrite) {
    sealed.masterPasswordHash = encryptToBase64(record.hash)
    sealed.masterPasswordSalt = encryptToBase64(record.salt)
  }
  store.replace({ ...content, ...sealed })
}
