import { db } from '#main/database/sqliteDatabase.ts'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { getAllOwnAddresses, normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import type { PgpKey } from '../channels.ts'
import { isExpired } from '../shared/keyState.ts'
import { getById, type KeyRow, listPrivateFingerprints } from './PGPKeyDAO.ts'
import { openPrivateKey } from './sealedSecrets.ts'

/** What the mail claims; null when it is gone. */
export function senderOfMail(pid: number | null): string | null {
  const mail = db
    .prepare<[number | null], { mail_from: unknown }>('SELECT mail_from FROM mails WHERE pid = ?')
    .get(pid)
  return displayedSenderAddress(mail?.mail_from)
}

/** The stored warnings are in English, and from the day when the key was last read. */
export function keyCondition(row: KeyRow) {
  const [is_expired, is_revoked, is_weak] = [isExpired(row), row.is_revoked === 1, row.is_weak === 1]
  const validation_warnings = [
    is_expired ? t('reading.signature.reason.key-expired') : [],
    is_revoked ? t('reading.signature.reason.key-revoked') : [],
    is_weak ? t('pgpSettings.weakKey') : [],
  ].flat()
  return { is_expired, is_revoked, is_weak, validation_warnings }
}

/** Names each column that may reach a page, so that no secret can. */
export function keysForPage(rows: readonly KeyRow[]): PgpKey[] {
  const ownFingerprints = listPrivateFingerprints()
  const ownAddresses = getAllOwnAddresses()
  return rows.map(row => ({
    id: row.id,
    mail_account_id: row.mail_account_id,
    email: normalizeAddress(row.email),
    fingerprint: row.fingerprint,
    key_id: row.key_id,
    is_private: row.is_private === 1,
    is_primary: row.is_primary === 1,
    label: row.label,
    passphrase_hint: row.passphrase_hint,
    passphrase_stored: row.passphrase_stored === 1,
    is_passphrase_protected: row.is_passphrase_protected === 1,
    created_at: row.created_at,
    updated_at: row.updated_at,
    armored_key: row.armored_key,
    trust_status: row.trust_status,
    source_mail_pid: row.source_mail_pid,
    source_mail_from: senderOfMail(row.source_mail_pid),
    expiration_time: row.expiration_time,
    algorithm: row.algorithm,
    key_bits: row.key_bits,
    key_curve: row.key_curve,
    ...keyCondition(row),
    is_own_pair: !row.is_private && ownFingerprints.has(row.fingerprint),
    is_own_address: ownAddresses.has(normalizeAddress(row.email) ?? ''),
    private_key_unreadable: openPrivateKey(row).unreadable,
  }))
}

/** The caller has just read or written the row. */
export function keyForPage(id: number): PgpKey {
  return keysForPage([getById(id)!])[0]!
}
