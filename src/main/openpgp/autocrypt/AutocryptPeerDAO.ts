import { db } from '#main/database/sqliteDatabase.ts'
import type { AutocryptPeer, PreferEncrypt } from '../channels.ts'

/** What a header says of an address, at the effective date of its mail. */
interface Announcement {
  accountId: number
  email: string
  date: number
  keyId: number
}

/** Any header is taken over a peer known from gossip alone; otherwise it must not be older than the stored one. */
const unlessOlder = (column: string) =>
  `${column} = iif(@date >= ifnull(autocrypt_timestamp, @date), excluded.${column}, ${column})`

const UPSERT_DIRECT = `
  INSERT INTO autocrypt_peers (mail_account_id, email, last_seen, autocrypt_timestamp, prefer_encrypt, pgp_key_id)
  VALUES (@accountId, @email, @date, @date, @preferEncrypt, @keyId)
  ON CONFLICT (mail_account_id, email) DO UPDATE SET last_seen = max(last_seen, @date), updated_at = unixepoch(),
    ${['autocrypt_timestamp', 'prefer_encrypt', 'pgp_key_id'].map(unlessOlder).join(', ')}`

/** Only the peer's own mail counts as having seen it, so a known peer keeps its `last_seen`. */
const UPSERT_GOSSIP = `
  INSERT INTO autocrypt_peers (mail_account_id, email, last_seen, gossip_timestamp, gossip_key_id)
  VALUES (@accountId, @email, @date, @date, @keyId)
  ON CONFLICT (mail_account_id, email) DO UPDATE
    SET gossip_timestamp = @date, gossip_key_id = @keyId, updated_at = unixepoch()
    WHERE @date >= ifnull(gossip_timestamp, @date)`

export function upsertDirect(announcement: Announcement, preferEncrypt: PreferEncrypt): void {
  db.prepare(UPSERT_DIRECT).run({ ...announcement, preferEncrypt })
}

export function upsertGossip(announcement: Announcement): void {
  db.prepare(UPSERT_GOSSIP).run(announcement)
}

/** The peer's keys stay in the key store. */
export function removePeer(id: number): void {
  db.prepare('DELETE FROM autocrypt_peers WHERE id = ?').run(id)
}

/** The peers of one account or of all, the latest seen first. */
export function listPeers(accountId: number | null): AutocryptPeer[] {
  const sql =
    'SELECT * FROM autocrypt_peers WHERE @accountId IS NULL OR mail_account_id = @accountId ORDER BY last_seen DESC'
  return db.prepare<object, AutocryptPeer>(sql).all({ accountId })
}

/** Looks in all accounts; the addresses must be in lower case. */
export function listPeersByEmails(emails: readonly string[]): AutocryptPeer[] {
  const sql =
    'SELECT * FROM autocrypt_peers WHERE email IN (SELECT value FROM json_each(?)) ORDER BY last_seen DESC'
  return db.prepare<[string], AutocryptPeer>(sql).all(JSON.stringify(emails))
}

export function getAccountAutocryptPreferEncrypt(accountId: number): PreferEncrypt {
  const stored = db
    .prepare('SELECT autocrypt_prefer_encrypt FROM mail_accounts WHERE id = ?')
    .pluck()
    .get(accountId)
  return stored === 'mutual' ? stored : 'nopreference'
}

/** False when there is no such account. */
export function setAccountAutocryptPreferEncrypt(accountId: number, value: PreferEncrypt): boolean {
  const sql = 'UPDATE mail_accounts SET autocrypt_prefer_encrypt = @value WHERE id = @accountId'
  return db.prepare(sql).run({ accountId, value }).changes > 0
}
