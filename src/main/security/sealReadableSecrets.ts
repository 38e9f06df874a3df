import {
  encryptForStorage,
  encryptToBase64,
  isSecureStorageAvailable,
  readPlaintextEnvelope,
} from '#main/database/encryption/SecureStorage.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { store } from '#main/runtime/Store.ts'
import { openMasterPasswordRecord } from './masterPassword/MasterPasswordRecord.ts'
import { isRecordVouchedFor } from './masterPassword/masterPassword.ts'

const SECRETS = ['encryptedDbKey', 'mailCredentials', 'zoom_oauth_client_secret']
const RECORD = ['masterPasswordHash', 'masterPasswordSalt']
const KEY_TABLES = ['pgp_keys', 'smime_certificates']
const KEY_COLUMNS = ['encrypted_private_key', 'encrypted_passphrase']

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

/** The same for private keys and their passphrases. `beforeCommit` is called when there are any. */
export function sealReadableKeys(beforeCommit: () => void): void {
  if (!isSecureStorageAvailable()) return
  const readableIn = (table: string, column: string) =>
    db
      .prepare<[], { id: number; value: Buffer }>(
        `SELECT id, ${column} AS value FROM ${table} WHERE ${column} IS NOT NULL`,
      )
      .all()
      .map(({ id, value }) => ({ table, column, id, text: readPlaintextEnvelope(value) }))
      .filter(({ text }) => text !== null)
  const sealAll = db.transaction(() => {
    const readable = KEY_TABLES.flatMap(table => KEY_COLUMNS.flatMap(column => readableIn(table, column)))
    for (const { table, column, id, text } of readable)
      db.prepare(`UPDATE ${table} SET ${column} = ? WHERE id = ?`).run(encryptForStorage(text), id)
    if (readable.length > 0) beforeCommit()
  })
  sealAll()
}
