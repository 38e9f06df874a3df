/*
 * Checks what comes in with S/MIME requests and shapes what goes back. Ids, trust states and file
 * contents are validated here and refused by throwing, so handlers can use the results directly.
 * On the way out a stored row is turned into a view for the page, with its warnings, expiry and
 * revocation state worked out at that moment.
 */
import { readFile, stat } from 'node:fs/promises'
import { t } from '#main/i18n/mainI18n.ts'
import {
  getById,
  isExpired,
  privateKeyOf,
  type SmimeCertificate,
  textsOf,
} from '../certificates/SMIMECertificateDAO.ts'
import { allowsEmail, epochSeconds, tryCert } from '../certificates/SmimeX509.ts'
import type { CertificateView, FileInput, TrustStatus } from '../channels.ts'
import { certificateRevoked } from '../revocation/SmimeRevocationStatus.ts'

const MAX_FILE_BYTES = 2 * 1024 * 1024
const TRUST_STATES: TrustStatus[] = ['trusted', 'pending', 'rejected', 'auto-collected']

export function idOf(request: { id: number } | undefined): number {
  if (typeof request?.id !== 'number') throw new Error('Invalid payload')
  return request.id
}

export function storedCertificate(id: number): SmimeCertificate {
  const row = getById(id)
  if (!row) throw new Error('Certificate not found.')
  return row
}

/**
 * Case and surrounding blanks do not matter: " Trusted " gives 'trusted'. Text outside the list
 * throws and does not fall back to a default.
 */
export function trustOf(text: unknown): TrustStatus {
  if (typeof text !== 'string') throw new Error('Invalid payload')
  const status = TRUST_STATES.find(state => state === text.trim().toLowerCase())
  if (!status) throw new Error('Unsupported trust status')
  return status
}

export async function fileOf(
  request: FileInput | undefined,
  whenMissing = 'No certificate data provided.',
): Promise<Buffer> {
  if (!request || typeof request !== 'object') throw new Error('Invalid payload')
  const { pem, fileData, filePath } = request
  const refuseLarge = (size: number) => {
    if (size > MAX_FILE_BYTES) throw new Error('The file is too large for a certificate.')
  }
  // Inline data takes precedence over a path, and pem over fileData. Its size is measured after
  // decoding, so the limit applies to the real bytes and not to the longer base64 text.
  if (pem || fileData) {
    const bytes = pem ? Buffer.from(pem) : Buffer.from(fileData!, 'base64')
    refuseLarge(bytes.length)
    return bytes
  }
  // The size is taken from stat, so that a file over the limit is refused before it is loaded. A
  // directory counts as missing data.
  const file = filePath ? await stat(filePath) : undefined
  if (!filePath || !file?.isFile()) throw new Error(whenMissing)
  refuseLarge(file.size)
  return readFile(filePath)
}

/** The stored warnings are in English, and from the day when the certificate was last read. */
function warningsAbout(row: SmimeCertificate): string[] {
  // If the certificate cannot be parsed, just the warning about e-mail use drops out; the others
  // rest on columns of the row.
  const cert = tryCert(row.cert_pem)
  // An empty array stands for no warning and disappears in flat().
  return [
    isExpired(row) ? t('smimeSettings.warning.expired') : [],
    (row.not_before ?? 0) > epochSeconds() ? t('smimeSettings.warning.notYetValid') : [],
    row.is_weak ? t('pgpSettings.weakKey') : [],
    cert && !allowsEmail(cert) ? t('smimeSettings.warning.notForEmail') : [],
  ].flat()
}

/** Names every field that may go to a page, so that no key can slip through. */
export function toRenderer(row: SmimeCertificate): CertificateView {
  // Columns that hold 0 or 1 become booleans and JSON lists become arrays. Of the private key,
  // only whether it is unreadable is passed on, so a new column stays hidden until it is added
  // here.
  return {
    id: row.id,
    mail_account_id: row.mail_account_id,
    email: row.email,
    emails: textsOf(row.emails_json),
    fingerprint: row.fingerprint,
    serial_number: row.serial_number,
    subject_dn: row.subject_dn,
    subject_cn: row.subject_cn,
    issuer_dn: row.issuer_dn,
    is_private: row.is_private === 1,
    is_primary_signing: row.is_primary_signing === 1,
    is_primary_encryption: row.is_primary_encryption === 1,
    trust_status: row.trust_status,
    source: row.source,
    source_mail_pid: row.source_mail_pid,
    label: row.label,
    key_algorithm: row.key_algorithm,
    key_bits: row.key_bits,
    key_curve: row.key_curve,
    signature_algorithm: row.signature_algorithm,
    key_usage: textsOf(row.key_usage_json),
    ext_key_usage: textsOf(row.ext_key_usage_json),
    not_before: row.not_before,
    not_after: row.not_after,
    is_expired: isExpired(row),
    is_revoked: certificateRevoked(row),
    is_weak: row.is_weak === 1,
    passphrase_stored: row.passphrase_stored === 1,
    passphrase_hint: row.passphrase_hint,
    validation_warnings: warningsAbout(row),
    created_at: row.created_at,
    updated_at: row.updated_at,
    private_key_unreadable: privateKeyOf(row).unreadable,
  }
}

export function withCertificate(id: number) {
  return { ok: true, cert: toRenderer(storedCertificate(id)) } as const
}
