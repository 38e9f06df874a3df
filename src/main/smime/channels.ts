// All times are epoch seconds.

/** Mail is encrypted to "trusted" (by the user) and "auto-collected" (vouched for by an authority) certificates. */
export type TrustStatus = 'trusted' | 'auto-collected' | 'pending' | 'rejected'

export type ChainReason =
  | 'no-trusted-cas'
  | 'not-yet-valid'
  | 'expired'
  | 'not-for-email'
  | 'distrusted'
  | 'untrusted-root'
  | 'incomplete-chain'
  | 'not-a-ca'
  /** An authority of the chain may not vouch for this address, or for further authorities. */
  | 'outside-limits'
  | 'unknown-extension'

export interface Revocation {
  status: 'good' | 'revoked' | 'unknown'
  revokedAt: number | null
  /** A reason name of RFC 5280. */
  reason: string | null
  invalidSince: number | null
  revokedCert: 'certificate' | 'issuer' | null
  /** Why the status is "unknown". */
  problem: string | null
  checkedAt: number
}

/** All that a page learns of a stored certificate. */
export interface CertificateView {
  id: number
  mail_account_id: number | null
  email: string | null
  emails: string[]
  fingerprint: string
  serial_number: string | null
  subject_dn: string | null
  subject_cn: string | null
  issuer_dn: string | null
  is_private: boolean
  is_primary_signing: boolean
  is_primary_encryption: boolean
  trust_status: TrustStatus | null
  source: string | null
  source_mail_pid: number | null
  label: string | null
  key_algorithm: string | null
  key_bits: number | null
  key_curve: string | null
  signature_algorithm: string | null
  key_usage: string[]
  ext_key_usage: string[]
  not_before: number | null
  not_after: number | null
  is_expired: boolean
  is_revoked: boolean
  is_weak: boolean
  passphrase_stored: boolean
  passphrase_hint: string | null
  validation_warnings: string[]
  created_at: number | null
  updated_at: number | null
  /** The key was sealed on another device. */
  private_key_unreadable: boolean
}

export interface TrustedCA {
  id: number
  fingerprint: string
  subject_dn: string
  subject_cn: string | null
  cert_pem: string
  not_after: number | null
  source: string | null
  is_enabled: number
  created_at: number | null
  /** It vouches for no certificate that begins later. */
  distrust_after: number | null
}

export interface SystemIdentity {
  source: 'macos-keychain' | 'windows-cert-store'
  subject_cn: string | null
  email: string | null
  fingerprint: string
  not_before: number
  not_after: number
  cert_pem: string
  is_expired: boolean
}

interface KnownCertificate {
  found: true
  subject_cn: string | null
  emails: string[]
  not_after: number | null
  is_expired: boolean
  trust_status: TrustStatus | null
  is_private: boolean
}

export interface SignerInfo extends KnownCertificate {
  email: string | null
  revocation: Revocation | null
}

export interface CertificateDetails extends KnownCertificate {
  id: number
  fingerprint: string
  organization: string | null
  issuer: string | null
  not_before: number | null
  is_not_yet_valid: boolean
  /** Null for an own certificate. */
  chain: { valid: boolean; reason: ChainReason | null; root: string | null } | null
  revocation: Revocation | { status: 'pending' | 'off' } | null
}

export interface EncryptionRecommendation {
  recommendation: 'disable' | 'encrypt' | 'cannot-encrypt'
  recipients: {
    email: string
    has_certificate: boolean
    trust_status: TrustStatus | null
    is_expired: boolean
    fingerprint: string | null
  }[]
  /** The sender could not read the own copy. */
  own_cert_missing: boolean
}

export interface FileInput {
  pem?: string
  /** Base64. */
  fileData?: string
  filePath?: string
}

export interface KeyImport extends Omit<FileInput, 'pem'> {
  mail_account_id?: number | null
  password?: string
  label?: string
  makePrimarySigning?: boolean
  makePrimaryEncryption?: boolean
  passphraseHint?: string
  storePassphrase?: boolean
}

type Ok<Fields = unknown> = { ok: true } & Fields
type Refusal = { ok: false; error: string }
type ById = { id: number }
type WithCert = Ok<{ cert: CertificateView }>
export type Lookup<Found> = Ok<Found | { found: false }> | Refusal
export type Seeding = { seeded: number; skipped: number }

/** A malformed request and a refused import fail; what a page expects to show comes back with `ok` false. */
export interface SmimeRequests {
  /** With an account and a sender it gives the own ones that serve these, whatever else is asked. */
  'smime:list-certificates': (filter?: {
    mail_account_id?: number
    from?: string
    scope?: 'all' | 'private' | 'recipient'
    trust_status?: TrustStatus
  }) => CertificateView[]
  'smime:get-signer-info': (request: { fingerprint: string }) => Lookup<SignerInfo>
  'smime:get-certificate-details': (request: { fingerprint: string }) => Lookup<CertificateDetails>
  'smime:get-revocation-check': () => Ok<{ enabled: boolean }>
  'smime:set-revocation-check': (request: { enabled: boolean }) => Ok<{ enabled: boolean }>
  'smime:get-encryption-recommendation': (request: {
    recipient_emails: string[]
    mail_account_id?: number | null
    from?: string | null
  }) => Ok<EncryptionRecommendation>
  'smime:import-pkcs12': (request: KeyImport) => WithCert & { warnings: string[]; restored?: true }
  'smime:import-certificate-file': (
    request: FileInput & { trust?: TrustStatus; label?: string },
  ) => WithCert & { warnings?: string[]; alreadyExisted?: true }
  'smime:delete-certificate': (request: ById) => Ok
  'smime:set-primary-signing': (request: ById) => WithCert
  'smime:set-primary-encryption': (request: ById) => WithCert
  'smime:set-trust-status': (request: ById & { status: TrustStatus }) => WithCert
  'smime:export-to-file': (
    request: ById & { includePrivate?: boolean },
  ) => Ok<{ path: string }> | { ok: false; canceled: true } | Refusal
  'smime:revalidate-certificate': (request: ById) => WithCert
  'smime:list-trusted-cas': (request?: { onlyEnabled?: boolean }) => TrustedCA[]
  'smime:add-trusted-ca': (request: FileInput & { source?: string }) => Ok<ById>
  'smime:remove-trusted-ca': (request: ById) => Ok
  'smime:set-trusted-ca-enabled': (request: ById & { enabled: boolean }) => Ok
  'smime:restore-default-cas': () => Ok<Seeding>
  'smime:factory-reset-cas': () => Ok<Seeding & { removed: number }>
  'smime:get-pending-review-count': () => Ok<{
    count: number
    preview: Pick<CertificateView, 'id' | 'email' | 'subject_cn' | 'fingerprint'>[]
  }>
  'smime:list-keychain-identities': () => (Ok<{ note?: string }> | Refusal) & { identities: SystemIdentity[] }
  'smime:import-from-keychain': (request: {
    fingerprint: string
    mail_account_id?: number | null
    trust?: TrustStatus
  }) => Ok<ById & { alreadyExisted?: true }> | Refusal
  'smime:ldap-search': (request?: unknown) => Refusal & { results: [] }
}

export interface SmimeEvents {
  /** No fingerprint: any certificate may have changed. */
  'smime-certificates-changed': (change: { fingerprint: string | null }) => void
}
