import { db } from '#main/database/sqliteDatabase.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import { canLendPgpKey, pgpKeyAddresses, pgpKeyServes, selectOwnPgpEncryptionKey } from '../CryptoIdentity.ts'
import { OWN_TWIN_INSERT_SQL, OWN_TWIN_NORMALIZE_SQL } from '../PgpOwnKeyTwinSql.ts'
import { nowSeconds, trustOf } from '../shared/keyState.ts'
import { type KeyChange, onPgpKeyChanged } from '../signatures/staleVerdicts.ts'

// Every write that can overturn a stored signature verdict is reported to `onPgpKeyChanged`.

/** A row of `pgp_keys`. Times are epoch seconds. */
export interface KeyRow {
  id: number
  mail_account_id: number | null
  email: string | null
  /** Further addresses that it serves: all that an own key names, and of another those that the user confirmed. */
  more_emails_json: unknown
  fingerprint: string
  key_id: string
  is_private: number
  is_primary: number
  label: string | null
  is_passphrase_protected: number
  /** The public part, also on a private row. */
  armored_key: string | null
  encrypted_private_key: Uint8Array | null
  encrypted_passphrase: Uint8Array | null
  passphrase_stored: number
  passphrase_hint: string | null
  trust_status: string | null
  source_mail_pid: number | null
  created_at: number | null
  /** Of the own keys, the latest is taken first: what only reads or unlocks a key must leave this as it was. */
  updated_at: number | null
  /** When a public key was last confirmed; a key that arrives later competes with it. */
  trusted_at: number | null
  last_seen_at: number | null
  expiration_time: number | null
  algorithm: string | null
  key_bits: number | null
  key_curve: string | null
  is_revoked: number
  is_weak: number
  /** A list, as JSON text when it is written. */
  validation_warnings: unknown
}

export type KeyColumns = Partial<Omit<KeyRow, 'id'>>
export type NewKey = KeyColumns & Pick<KeyRow, 'fingerprint' | 'key_id'>

/** What the user decides about the key of another. */
const TRUST_FIELDS = ['trust_status', 'more_emails_json'] as const
const VERDICT_FIELDS = [
  'fingerprint',
  'armored_key',
  'is_revoked',
  'expiration_time',
  ...TRUST_FIELDS,
] as const
const OWN_KEY_ORDER = 'ORDER BY is_primary DESC, updated_at DESC, id DESC'

function select(clauses: string, params: object = {}): KeyRow[] {
  return db.prepare<object, KeyRow>(`SELECT * FROM pgp_keys ${clauses}`).all(params)
}

export function getById(id: number | null): KeyRow | undefined {
  return select('WHERE id = @id', { id })[0]
}

export function getByFingerprint(fingerprint: string, isPrivate: boolean): KeyRow | undefined {
  return select('WHERE fingerprint = @fingerprint AND is_private = @kind', {
    fingerprint,
    kind: Number(isPrivate),
  })[0]
}

export function hasPrivateKey(fingerprint: string): boolean {
  return getByFingerprint(fingerprint, true) !== undefined
}

export function listPrivateFingerprints(): Set<string> {
  return new Set(
    db.prepare<[], string>('SELECT fingerprint FROM pgp_keys WHERE is_private = 1').pluck().all(),
  )
}

export function list(filter: { mail_account_id?: number | null; is_private?: number | null } = {}): KeyRow[] {
  return select(
    `WHERE (@account IS NULL OR mail_account_id = @account) AND (@kind IS NULL OR is_private = @kind)
     ORDER BY is_private DESC, is_primary DESC, created_at DESC`,
    { account: filter.mail_account_id ?? null, kind: filter.is_private ?? null },
  )
}

/** Of all accounts: a mail may have been moved from one to the other, and a key may serve several addresses. */
export function listDecryptionKeys(): KeyRow[] {
  return select(`WHERE is_private = 1 ${OWN_KEY_ORDER}`)
}

/**
 * The account's own ones, then those of other accounts that serve the sender. Local Folders have no address of their own,
 * so there every own key counts.
 */
export function listPrivateKeysForAccount(accountId: number, from?: string | null): KeyRow[] {
  const { own = [], others = [] } = Object.groupBy(listDecryptionKeys(), ({ mail_account_id }) =>
    mail_account_id === accountId ? 'own' : 'others',
  )
  if (own.length === 0 && isLocalMailAccount(accountId)) return others
  return [...own, ...others.filter(key => canLendPgpKey(key, from))]
}

/** Never a mere public key under the sender's address: it may be what is left of a deleted key. */
export function ownPgpEncryptionKey(accountId: number, from: string | null | undefined) {
  return selectOwnPgpEncryptionKey(
    listPrivateKeysForAccount(accountId, from).filter(key => key.armored_key),
    from,
  )
}

/** The confirmed ones first. */
export function listPublicKeysByEmails(emails: readonly unknown[]): KeyRow[] {
  return select(
    `WHERE is_private = 0 AND (email IN (SELECT value FROM json_each(@emails)) OR id IN (
       SELECT pgp_keys.id FROM pgp_keys, json_each(more_emails_json) AS more
       WHERE more_emails_json IS NOT NULL AND more.value IN (SELECT value FROM json_each(@emails))
     ))
     ORDER BY ifnull(trust_status, 'trusted') = 'trusted' DESC, ifnull(trusted_at, 0) DESC, updated_at DESC, id DESC`,
    { emails: JSON.stringify(emails.map(normalizeAddress)) },
  )
}

/** Only the IDs of primary keys are stored, so a subkey's finds nothing. */
export function listKeysByKeyIds(keyIds: readonly string[]): KeyRow[] {
  return select('WHERE upper(key_id) IN (SELECT value FROM json_each(@ids)) ORDER BY updated_at DESC', {
    ids: JSON.stringify(keyIds),
  })
}

/** Returns the new row's id. Throws when the fingerprint has a row of that kind. */
export function insert(key: NewKey): number {
  const now = nowSeconds()
  const row = { trust_status: 'trusted', created_at: now, updated_at: now, ...key }
  if (!key.is_private)
    Object.assign(row, { trusted_at: trustOf(row) === 'trusted' ? now : null, last_seen_at: now })
  const columns = Object.keys(row)
  const { lastInsertRowid } = db
    .prepare(`INSERT INTO pgp_keys (${columns.join()}) VALUES (${columns.map(name => `@${name}`).join()})`)
    .run(row)
  onPgpKeyChanged({ armored_key: null, ...key })
  return Number(lastInsertRowid)
}

export function update(id: number, changes: KeyColumns): void {
  const before = getById(id)
  if (!before) return
  const after = { ...before, ...changes }
  const getsConfirmed = !before.is_private && trustOf(before) !== 'trusted' && trustOf(after) === 'trusted'
  const now = nowSeconds()
  const columns = { ...(getsConfirmed && { trusted_at: now }), updated_at: now, ...changes }
  const assignments = Object.keys(columns).map(name => `${name} = @${name}`)
  db.prepare(`UPDATE pgp_keys SET ${assignments.join()} WHERE id = @id`).run({ ...columns, id })
  const hasChanged = (name: keyof KeyRow) => before[name] !== after[name]
  if (VERDICT_FIELDS.some(hasChanged))
    onPgpKeyChanged(after, !before.is_private && TRUST_FIELDS.some(hasChanged))
  if (before.is_private) ensureOwnPublicTwin(before)
}

/**
 * `address` is what the user decides about, if not the key's main one: a trusted key serves it from then on as well, and one
 * that is rejected for it still serves the others.
 */
export function setTrust(id: number, trust_status: string, address: string | null): void {
  const key = getById(id)
  if (!key || key.is_private) return update(id, { trust_status })
  const servesOnlyOthers = address !== null && trustOf(key) === 'trusted' && !pgpKeyServes(key, address)
  if (servesOnlyOthers && trust_status !== 'trusted') return
  const staysTrusted = trust_status === 'trusted' && trustOf(key) === 'trusted'
  const served = staysTrusted ? pgpKeyAddresses(key) : []
  const [email = key.email, ...more] = new Set([...served, ...(address ? [address] : [])])
  update(id, {
    trust_status,
    email,
    more_emails_json: more.length > 0 ? JSON.stringify(more) : null,
    // Of several keys for the address, the one confirmed last is taken.
    ...(servesOnlyOthers && { trusted_at: nowSeconds() }),
  })
}

/** Creates or corrects the public row of an own key, and returns its id. */
export function ensureOwnPublicTwin({ id, fingerprint }: Pick<KeyRow, 'id' | 'fingerprint'>): number {
  const params = { id, now: nowSeconds() }
  db.prepare(OWN_TWIN_INSERT_SQL).run(params)
  for (const twin of db.prepare<object, KeyChange>(OWN_TWIN_NORMALIZE_SQL).all(params)) onPgpKeyChanged(twin)
  return getByFingerprint(fingerprint, false)!.id
}

/** An own key goes together with its twin. Throws for the twin alone. */
export function deleteKey(id: number): void {
  const key = getById(id)
  if (!key) return
  if (!key.is_private && hasPrivateKey(key.fingerprint))
    throw new Error('The public part of an own key is deleted with its private key.')
  db.prepare('DELETE FROM pgp_keys WHERE fingerprint = ?').run(key.fingerprint)
  onPgpKeyChanged(key)
}

export function setPrimary(id: number, accountId: number): void {
  db.prepare(`
    UPDATE pgp_keys SET is_primary = (id = @id), updated_at = unixepoch()
    WHERE mail_account_id = @accountId AND is_private = 1`).run({ id, accountId })
}

/** The user stays with a confirmed key: only a key that arrives from now on competes with it. */
export function keepConfirmed(id: number): boolean {
  const key = getById(id)
  if (!key || key.is_private || trustOf(key) !== 'trusted') return false
  update(id, { trusted_at: nowSeconds() })
  return true
}
