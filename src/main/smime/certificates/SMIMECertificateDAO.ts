import { decryptFromStorage, openSealedWith } from '#main/database/encryption/SecureStorage.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { getAllOwnAddresses } from '#main/localCopy/accounts/OwnAddresses.ts'
import { selectSmimeSigningCert, smimeCertCoversAddress } from '#main/openpgp/CryptoIdentity.ts'
import type { TrustStatus } from '../channels.ts'
import { certificateRevoked } from '../revocation/SmimeRevocationStatus.ts'
import { isVouchedFor } from '../shared/SmimeSignatureVerdict.ts'
import { certificatesChanged } from './certificatesChanged.ts'
import { analyzeCertificate, type CertificateFacts, epochSeconds, normalizeFingerprint } from './SmimeX509.ts'

// The user's own certificates with their sealed keys ("own rows"), and those of other people ("recipient rows").
// One certificate may have a row of each kind.

/** A JSON array, which the connection may have parsed already. */
type ListColumn = string | string[] | null

export interface SmimeCertificate {
  id: number
  mail_account_id: number | null
  /** The first of the addresses that it names. */
  email: string | null
  emails_json: ListColumn
  fingerprint: string
  serial_number: string | null
  subject_dn: string | null
  subject_cn: string | null
  issuer_dn: string | null
  cert_pem: string
  intermediates_json: ListColumn
  encrypted_private_key: Uint8Array | null
  encrypted_passphrase: Uint8Array | null
  passphrase_stored: number
  passphrase_hint: string | null
  is_private: number
  is_primary_signing: number
  is_primary_encryption: number
  key_usage_json: ListColumn
  ext_key_usage_json: ListColumn
  signature_algorithm: string | null
  key_algorithm: string | null
  key_bits: number | null
  key_curve: string | null
  /** In epoch seconds, as all times here. */
  not_before: number | null
  not_after: number | null
  /** Ask `certificateRevoked`: it knows the revocation lists too. */
  is_revoked: number
  is_weak: number
  validation_warnings: ListColumn
  trust_status: TrustStatus | null
  source: string | null
  source_mail_pid: number | null
  label: string | null
  created_at: number | null
  updated_at: number | null
}

/** Its keys become SQL, so they come from the code, never from a request. Undefined leaves a column out. */
type Columns = Partial<Omit<SmimeCertificate, 'id'>>
type NewCertificate = CertificateFacts & Omit<Columns, keyof CertificateFacts>

const TRUST_RANK: (TrustStatus | null | undefined)[] = ['pending', 'auto-collected', 'trusted']
const SIGNING_USAGES = ['digitalSignature', 'nonRepudiation']
const ENCRYPTION_USAGES = ['keyEncipherment', 'keyAgreement', 'dataEncipherment']
const FOR_SIGNING = 'is_primary_signing DESC, is_primary_encryption DESC, updated_at DESC'
const FOR_ENCRYPTION = 'is_primary_encryption DESC, updated_at DESC'

export const textsOf = (column: ListColumn) => parseRowJsonArray(column).map(String)
export const intermediatesOf = (row: SmimeCertificate) => textsOf(row.intermediates_json)
export const isExpired = (row: SmimeCertificate) => Boolean(row.not_after && row.not_after < epochSeconds())

/** `unreadable`: a key is stored, but was sealed on another device. */
export function privateKeyOf(row: SmimeCertificate): { value: string | null; unreadable: boolean } {
  return openSealedWith(decryptFromStorage, row.encrypted_private_key)
}

function select(clauses: string, params: object = {}): SmimeCertificate[] {
  return prepared<SmimeCertificate>(db, `SELECT * FROM smime_certificates WHERE ${clauses}`).all(params)
}

function bindable(columns: Columns): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries({ updated_at: epochSeconds(), ...columns })
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => [name, Array.isArray(value) ? JSON.stringify(value) : value]),
  )
}

export function list(
  filter: Pick<Columns, 'mail_account_id' | 'is_private' | 'trust_status' | 'source'> = {},
): SmimeCertificate[] {
  const given = Object.entries(filter).filter(([, value]) => value !== undefined)
  return select(
    `${given.map(([name]) => `${name} = @${name}`).join(' AND ') || 'true'}
    ORDER BY is_private DESC, is_primary_signing DESC, is_primary_encryption DESC, created_at DESC, id DESC`,
    Object.fromEntries(given),
  )
}

export function getById(id: number): SmimeCertificate | undefined {
  return select('id = @id', { id })[0]
}

function rowsOf(fingerprint: string): SmimeCertificate[] {
  return select('fingerprint = @fingerprint ORDER BY is_private', {
    fingerprint: normalizeFingerprint(fingerprint),
  })
}

export function getByFingerprint(fingerprint: string, isPrivate: boolean): SmimeCertificate | undefined {
  return rowsOf(fingerprint).find(row => row.is_private === Number(isPrivate))
}

/** The recipient row before the own one. */
export function getByFingerprintAny(fingerprint: string): SmimeCertificate | undefined {
  return rowsOf(fingerprint)[0]
}

/** Throws for a second row of the same certificate and kind. */
export function insert(record: NewCertificate): number {
  const values = bindable({
    ...record,
    is_private: record.is_private ?? 0,
    trust_status: record.trust_status ?? (record.is_private ? 'trusted' : 'pending'),
    label: record.label || record.subject_cn || record.email || record.fingerprint,
    created_at: epochSeconds(),
  })
  const names = Object.keys(values)
  const { lastInsertRowid } = db
    .prepare(`INSERT INTO smime_certificates (${names.join(', ')}) VALUES (@${names.join(', @')})`)
    .run(values)
  certificatesChanged(record.fingerprint)
  return Number(lastInsertRowid)
}

/** Tells no window. */
export function update(id: number, columns: Columns): void {
  const values = bindable(columns)
  const assignments = Object.keys(values).map(name => `${name} = @${name}`)
  prepared(db, `UPDATE smime_certificates SET ${assignments.join(', ')} WHERE id = @id`).run({
    ...values,
    id,
  })
}

export function remove(id: number): void {
  const fingerprint = getById(id)?.fingerprint
  db.prepare('DELETE FROM smime_certificates WHERE id = ?').run(id)
  certificatesChanged(fingerprint)
}

/** Takes the mark from the account's other own certificates. */
export function setPrimary(
  mark: 'is_primary_signing' | 'is_primary_encryption',
  id: number,
  accountId: number,
): void {
  db.prepare(`
    UPDATE smime_certificates SET ${mark} = (id = @id), updated_at = unixepoch()
    WHERE mail_account_id = @accountId AND is_private = 1
  `).run({ id, accountId })
}

export function setTrustStatus(id: number, status: TrustStatus): void {
  update(id, { trust_status: status })
  certificatesChanged(getById(id)?.fingerprint)
}

export function setTrustStatusOfMany(ids: readonly number[], status: TrustStatus): void {
  if (ids.length === 0) return
  db.prepare(`
    UPDATE smime_certificates SET trust_status = @status, updated_at = unixepoch()
    WHERE id IN (SELECT value FROM json_each(@ids))
  `).run({ status, ids: JSON.stringify(ids) })
  certificatesChanged()
}

/**
 * Reads the validity, the key facts and the warnings from the certificate again. `updated_at` stays: of the own ones, the
 * latest is taken first. Throws when it is unreadable.
 */
export function revalidate({ id, cert_pem, updated_at }: SmimeCertificate): void {
  update(id, { ...analyzeCertificate(cert_pem), fingerprint: undefined, is_revoked: 0, updated_at })
}

/** The account's own ones, then those of other accounts that name the sender. */
function ownOfAccount(accountId: number, from: string, order: string): SmimeCertificate[] {
  return select(`is_private = 1 ORDER BY mail_account_id IS @accountId DESC, ${order}`, { accountId }).filter(
    row =>
      row.mail_account_id === accountId ||
      (smimeCertCoversAddress(row, from) && !isExpired(row) && !certificateRevoked(row)),
  )
}

/** The account that has one of the addresses, as its own or as an alias; `preferred` if several have. */
export function accountNamedIn(addresses: readonly string[], preferred: number | null): number | undefined {
  return db
    .prepare<object, number>(`
      SELECT id FROM (
        SELECT id, email_address FROM mail_accounts
        UNION ALL SELECT mail_account_id, email_address FROM mail_account_aliases
      ) WHERE lower(email_address) IN (SELECT value FROM json_each(@addresses)) ORDER BY id IS @preferred DESC`)
    .pluck()
    .get({ addresses: JSON.stringify(addresses), preferred })
}

/** Of all accounts: a mail may have been moved from one to the other. */
export function listDecryptionCertificates(): SmimeCertificate[] {
  return select(`is_private = 1 ORDER BY ${FOR_SIGNING}`)
}

/** Local Folders have no address of their own, so there every own certificate counts. */
export function listPrivateCertsForAccount(accountId: number, from: string): SmimeCertificate[] {
  const own = ownOfAccount(accountId, from, FOR_SIGNING)
  return own.length === 0 && isLocalMailAccount(accountId) ? listDecryptionCertificates() : own
}

/** Strict readers reject the signature of a certificate for encryption only. */
function usableForSigning(row: SmimeCertificate): boolean {
  const usages = textsOf(row.key_usage_json)
  if (certificateRevoked(row) || isExpired(row)) return false
  return usages.length === 0 || usages.some(usage => SIGNING_USAGES.includes(usage))
}

/** Without a better one it may be expired, revoked or for another address: the send then says so in its refusal. */
export function getSigningCertForIdentity(accountId: number, from: string): SmimeCertificate | undefined {
  const own = listPrivateCertsForAccount(accountId, from)
  return selectSmimeSigningCert([...own.filter(usableForSigning), ...own], from).record
}

/** Not a certificate for signing only: its owner's program would not open the mail. */
function takesEncryption(row: SmimeCertificate): boolean {
  const usages = textsOf(row.key_usage_json)
  if (certificateRevoked(row) || (row.key_algorithm ?? 'RSA') !== 'RSA') return false
  return usages.length === 0 || usages.some(usage => ENCRYPTION_USAGES.includes(usage))
}

const usableForEncryption = (row: SmimeCertificate) => takesEncryption(row) && !isExpired(row)

/** The one that keeps the sender's own copy readable. */
export function getEncryptionCertForIdentity(accountId: number, from: string): SmimeCertificate | undefined {
  return selectSmimeSigningCert(
    ownOfAccount(accountId, from, FOR_ENCRYPTION).filter(usableForEncryption),
    from,
  ).record
}

/**
 * For mail to another of the user's own addresses, whichever account has it. A certificate may also name one that others
 * read, such as that of an office.
 */
function getOwnEncryptionCertForAddress(address: string): SmimeCertificate | undefined {
  const isOwn = getAllOwnAddresses().has(address)
  return select(`is_private = 1 ORDER BY ${FOR_ENCRYPTION}`).find(
    row =>
      (isOwn || row.email === address) && smimeCertCoversAddress(row, address) && usableForEncryption(row),
  )
}

/**
 * The recipient rows that name one of the addresses, best first, whatever their trust and validity. Of equally trusted
 * ones it is the one issued last: an old mail that is read now may bring one that was replaced since. Not the user's own,
 * which came with a mail that another device signed.
 */
function listCertificatesByEmails(addresses: readonly string[]): SmimeCertificate[] {
  return select(
    `is_private = 0 AND fingerprint NOT IN (SELECT fingerprint FROM smime_certificates WHERE is_private = 1) AND EXISTS (
      SELECT 1 FROM json_each(@addresses) AS asked
      WHERE asked.value = email
        OR asked.value IN (SELECT lower(value) FROM json_each(iif(json_valid(emails_json), emails_json, '[]')))
    )
    ORDER BY CASE trust_status WHEN 'trusted' THEN 0 WHEN 'auto-collected' THEN 1 ELSE 2 END,
      not_before DESC, updated_at DESC`,
    { addresses: JSON.stringify(addresses.map(address => address.trim().toLowerCase()).filter(Boolean)) },
  )
}

/**
 * The one rule for which certificate a recipient gets, for the send and for the advice before it. `named` are the
 * recipient rows that would do but for their trust or their expiry, best first.
 */
export function chooseRecipientCertificates(addresses: readonly string[]) {
  const stored = listCertificatesByEmails(addresses).filter(takesEncryption)
  return addresses.map(address => {
    const named = stored.filter(row => smimeCertCoversAddress(row, address))
    const chosen =
      named.find(row => isVouchedFor(row.trust_status) && !isExpired(row)) ??
      getOwnEncryptionCertForAddress(address)
    return { address, chosen, named }
  })
}

/** A certificate that comes again never loses trust by that, and one that the user rejected never gains any. */
export function upsertRecipientCert(record: NewCertificate): void {
  const stored = getByFingerprint(record.fingerprint, false)
  if (!stored) {
    insert(record)
    return
  }
  const gainsTrust =
    stored.trust_status !== 'rejected' &&
    TRUST_RANK.indexOf(record.trust_status) > TRUST_RANK.indexOf(stored.trust_status)
  update(stored.id, {
    ...record,
    mail_account_id: undefined,
    source: stored.source ?? record.source,
    trust_status: gainsTrust ? record.trust_status : undefined,
  })
  const addresses = (column: ListColumn) => textsOf(column).sort().join().toLowerCase()
  if (gainsTrust || addresses(stored.emails_json) !== addresses(record.emails_json))
    certificatesChanged(stored.fingerprint)
}
