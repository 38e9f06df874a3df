export type PreferEncrypt = 'mutual' | 'nopreference'
export type Recommendation = 'disable' | 'discourage' | 'available' | 'encrypt'
export type PeerKeySource = 'direct' | 'gossip'
export type OwnKeyStatus = 'ok' | 'expired' | 'rejected' | 'revoked' | 'missing'
export type RecipientKeyStatus = 'ok' | 'expired' | 'unconfirmed' | 'revoked' | 'missing'
export type RecipientKeySource = 'own' | 'trusted' | 'direct' | 'gossip' | 'autocrypt'

/** A key as pages see it: nothing in it is secret. Times are epoch seconds. */
export interface PgpKey {
  id: number
  mail_account_id: number | null
  email: string | null
  fingerprint: string
  key_id: string
  is_private: boolean
  is_primary: boolean
  label: string | null
  passphrase_hint: string | null
  passphrase_stored: boolean
  is_passphrase_protected: boolean
  created_at: number | null
  updated_at: number | null
  /** The public part, also of a private key. */
  armored_key: string | null
  trust_status: string | null
  source_mail_pid: number | null
  source_mail_from: string | null
  expiration_time: number | null
  algorithm: string | null
  key_bits: number | null
  key_curve: string | null
  is_expired: boolean
  is_revoked: boolean
  is_weak: boolean
  validation_warnings: string[]
  /** The public twin of an own key. */
  is_own_pair: boolean
  is_own_address: boolean
  /** Sealed on another device. */
  private_key_unreadable: boolean
}

interface NewKeyOptions {
  mail_account_id?: number | null
  label?: string
  passphrase?: string
  rememberPassphrase?: boolean
  passphraseHint?: string | null
  makePrimary?: boolean
}

export interface KeyToGenerate extends NewKeyOptions {
  name: string
  email: string
  keyType?: 'ecc' | 'rsa'
  curve?: string
  rsaBits?: number
}

export interface KeyToImport extends NewKeyOptions {
  armored: string
  /** For a public key that the user has not checked yet. */
  trust?: 'pending'
  /** What the key was looked up for. A public key that names it is stored under it. */
  address?: string
}

export interface ImportedKey {
  ok: true
  key: PgpKey
  warnings: string[]
  merged?: true
  /** The address it was looked up for. The key names it, but the user has it for another one so far. */
  unconfirmedFor?: string
  restored?: true
}

export type AttachmentKeyImport =
  | {
      ok: true
      mailPid: number
      keys: { id: number; fingerprint: string; status: string; inserted: boolean; revoked: boolean }[]
      skippedPrivate: number
    }
  | { ok: false; reason: 'not-found' | 'too-large' | 'unavailable' | 'private-only' | 'no-public-key' }

/** A key that came with a mail and waits for the user's decision. */
export interface KeyHint
  extends Pick<
      PgpKey,
      'id' | 'email' | 'fingerprint' | 'key_id' | 'label' | 'trust_status' | 'source_mail_pid'
    >,
    Pick<PgpKey, 'is_expired' | 'is_revoked' | 'is_weak' | 'validation_warnings'> {
  origin: 'sync' | 'attachment'
  sender: string | null
}

/** A key that arrived for an address after the user confirmed another one. */
export interface KeyConflict {
  id: number
  fingerprint: string
  trust_status: string | null
  way: 'autocrypt' | 'gossip' | 'mail' | 'import'
  /** The key's own address, when that is another one. */
  storedUnder: string | null
  /** Null when the key cannot be read. */
  namesAddress: boolean | null
  arrivedAt: number | null
  /** What the mail that brought the key claims. */
  from: string | null
}

export interface RecipientKeyReport {
  email: string
  status: RecipientKeyStatus
  chosen: { id: number; fingerprint: string; source: RecipientKeySource } | null
  confirmedKeyRevoked: boolean
  /** The key that the user has yet to confirm: the chosen one, or without one that which waits for it. */
  unconfirmed: { id: number; fingerprint: string } | null
  /** Another key has come for the address as well, and the user has confirmed neither. */
  hasChanged: boolean
  conflictCount: number
  /** The latest three. */
  conflicts: KeyConflict[]
}

export interface KeyserverResult {
  fingerprint: string
  key_id: string
  primary_email?: string
  user_ids: string[]
  armored: string
  source: string
  query_email_match?: boolean
}

/** A row of `autocrypt_peers`. */
export interface AutocryptPeer {
  id: number
  mail_account_id: number
  email: string
  last_seen: number
  autocrypt_timestamp: number | null
  prefer_encrypt: PreferEncrypt | null
  pgp_key_id: number | null
  gossip_timestamp: number | null
  gossip_key_id: number | null
  created_at: number
  updated_at: number
}

interface PeerSummary {
  email: string
  fingerprint: string | null
  preferEncrypt: PreferEncrypt | null
  lastSeen: number
  autocryptTimestamp: number | null
  source: PeerKeySource | null
}

export interface ListedPeer extends PeerSummary {
  id: number
  keyId: string | null
  isStale: boolean
  gossipTimestamp: number | null
  gossipFingerprint: string | null
}

type PeerKeyFacts = Record<'fingerprint' | 'key_id' | 'armored_key' | 'gossip_fingerprint', string | null>
export type Answer<Fields = object> = ({ ok: true } & Fields) | { ok: false; error: string }
type Saved<Fields> = Answer<Fields> | { ok: false; canceled: true }
type ById = { id: number }

/** The `pgp:` requests reject on bad input; the `autocrypt:` ones always answer. */
export interface PgpRequests {
  /** With an account and a sender it gives the own keys that serve these, whatever the scope. */
  'pgp:list-keys': (filter?: {
    mail_account_id?: number
    from?: string
    scope?: 'all' | 'private' | 'public'
  }) => PgpKey[]
  'pgp:generate-key': (key: KeyToGenerate) => { ok: true; privateKey: PgpKey; publicKey: PgpKey }
  'pgp:import-key': (key: KeyToImport) => ImportedKey
  'pgp:import-key-from-attachment': (request: { attachmentId: number }) => AttachmentKeyImport
  'pgp:delete-key': (request: ById) => { ok: true }
  'pgp:set-primary': (request: ById) => { ok: true; key: PgpKey }
  'pgp:store-passphrase': (request: ById & { passphrase: string; passphraseHint?: string }) => {
    ok: true
    key: PgpKey
  }
  'pgp:get-public-keys': (request: { emails: string[] }) => PgpKey[]
  'pgp:recipient-keys': (request: {
    mail_account_id: number | null
    emails: string[]
  }) => RecipientKeyReport[]
  'pgp:keep-confirmed-key': (request: ById) => Answer<{ key: PgpKey }>
  'pgp:own-encryption-key': (request: { mail_account_id: number; from?: string }) => {
    status: OwnKeyStatus
    keyId: number | null
  }
  'pgp:export-to-file': (request: ById & { includePrivate?: boolean }) => Saved<{ path: string }>
  'pgp:export-all': () => Saved<{ directory: string; exported: number; unreadable: number }>
  /** `email` is the address that the user saw beside the key, and decides about. A key may serve several that it names. */
  'pgp:set-trust-status': (
    request: ById & { status: 'trusted' | 'pending' | 'rejected'; email?: string | null },
  ) => Answer<{ key: PgpKey }>
  'pgp:revalidate-key': (request: ById) => { ok: true; key: PgpKey }
  'pgp:search-keyserver': (request: {
    query: string
    server?: string
  }) => Answer<{ results: KeyserverResult[] }>
  'pgp:refresh-key-from-keyserver': (request: { fingerprint: string; server?: string }) => Answer
  'autocrypt:get-peer-state': (request: { mail_account_id: number; email: string }) => Answer<{
    peer: (AutocryptPeer & PeerKeyFacts & { source: PeerKeySource | null }) | null
  }>
  'autocrypt:get-encryption-recommendation': (request: {
    mail_account_id: number
    recipient_emails: string[]
    reply_to_encrypted?: boolean
  }) => Answer<{
    recommendation: Recommendation
    peers: (PeerSummary & { recommendation: Recommendation })[]
  }>
  'autocrypt:list-peers': (filter?: { mail_account_id?: number }) => Answer<{ peers: ListedPeer[] }>
  'autocrypt:delete-peer': (request: ById) => Answer
  'autocrypt:set-prefer-encrypt': (request: {
    mail_account_id: number
    prefer_encrypt: PreferEncrypt
  }) => Answer<{ prefer_encrypt: PreferEncrypt }>
}

export interface PgpEvents {
  'pgp-auto-imported-key': (hint: KeyHint) => void
  /** Verdicts went back to "pending"; an open mail among them is to be checked again. */
  'pgp-signature-verdicts-stale': (change: {
    fingerprint: string
    keyIds: string[]
    uncheckedDecrypted?: true
  }) => void
}
