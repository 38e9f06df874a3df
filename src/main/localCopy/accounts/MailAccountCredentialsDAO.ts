import type { BridgeCertificate, TokenRefreshResult } from '#main/connections/accountServices.ts'
import { clearGmailDetectionCache } from '#main/connections/providerProfile.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import {
  entriesByAccount,
  readStoredEntries,
  type StoredEntry,
  writeStoredEntries,
} from './sealedCredentials.ts'

/**
 * Where every connection of an account starts from: the server settings of its row in the database,
 * joined with its secrets. Nothing of it is kept in memory, so a save counts for the next reader and
 * a removed account leaves nothing behind.
 */

export type Credentials = Partial<MailAccountCredentials>
export type Side = 'incoming' | 'outgoing'

/** Accounts whose missing credentials the log has told of in this run. */
const reportedAccounts = new Set<number>()
let hasReportedMissingStore = false

const NEWEST_ROW = 'SELECT * FROM mail_account_credentials WHERE mail_account_id = ? ORDER BY id DESC LIMIT 1'
const ACCOUNT_TYPE = "SELECT ifnull(account_type, 'imap') AS type FROM mail_accounts WHERE id = ?"

// ── Reading ─────────────────────────────────────────────────────────────

/** Server settings and secrets; nothing for Local Folders and for an account without stored secrets. */
export function getStoredCredentialsForMailAccount(accountId: number): MailAccountCredentials | undefined {
  try {
    if (isLocalAccount(accountId)) return undefined
    const { entries, unreadable } = readStoredEntries()
    if (!entries && !unreadable && !hasReportedMissingStore) {
      hasReportedMissingStore = true
      console.warn('getStoredCredentialsForMailAccount: No stored credentials found.')
    }
    const entry = entries && entriesByAccount(entries)[accountId]
    const row = entry && newestRow(accountId)
    if (row) return Object.assign(MailAccountCredentials.fromDbRow(row), withoutRowId(entry))
    if (entry) removeOrphan(accountId)
    if (!reportedAccounts.has(accountId)) {
      reportedAccounts.add(accountId)
      console.warn(`getStoredCredentialsForMailAccount: no credentials found for account ${accountId}`)
    }
  } catch (error) {
    console.error('getStoredCredentialsForMailAccount: Error reading credentials:', error)
  }
  return undefined
}

/** New credentials were saved: should they be missing again, the log tells of it again. */
export function noteCredentialsPresent(accountId: number): void {
  reportedAccounts.delete(accountId)
  hasReportedMissingStore = false
}

/** The entry as it goes over a row; a flag that it lacks stays the row's own. */
function withoutRowId({ id: _id, ...secrets }: StoredEntry): StoredEntry {
  return secrets
}

function removeOrphan(accountId: number): void {
  console.warn('getStoredCredentialsForMailAccount: found credential in store but not in database')
  if (forgetStoredCredentials(accountId)) {
    console.info(`[cleanup] Removed orphaned credentials for account ${accountId} from store`)
  }
}

/** The server settings alone, which outlive the secrets; nothing for Local Folders. */
export function getCredentialRowForMailAccount(accountId: number): MailAccountCredentials | undefined {
  try {
    const type = accountType(accountId)
    const row = type === undefined || type === 'local' ? undefined : newestRow(accountId)
    return row && MailAccountCredentials.fromDbRow(row)
  } catch (error) {
    console.error(`Reading the server settings of account ${accountId} failed:`, error)
    return undefined
  }
}

/** Accounts that cannot connect before their user signs in again, ascending. */
export function listMailAccountIdsWithoutCredentials(): number[] {
  const entries = entriesByAccount(readStoredEntries().entries ?? {})
  const accountIds = db
    .prepare<[], number>(`
      SELECT DISTINCT mail_account_id FROM mail_account_credentials
      JOIN mail_accounts ON mail_accounts.id = mail_account_id
      WHERE ifnull(account_type, 'imap') <> 'local' ORDER BY mail_account_id
    `)
    .pluck()
    .all()
  return accountIds.filter(accountId => !entries[accountId])
}

/** Without secrets. */
export function newestRow(accountId: number): MailAccountCredentials | undefined {
  return prepared<MailAccountCredentials>(db, NEWEST_ROW).get(accountId)
}

export function accountType(accountId: number): string | undefined {
  return prepared<{ type: string }>(db, ACCOUNT_TYPE).get(accountId)?.type
}

function isLocalAccount(accountId: number): boolean {
  return accountType(accountId) === 'local'
}

// ── What a page sends ───────────────────────────────────────────────────

/**
 * Completes, in place, credentials that a page sent without the passwords it never received. A
 * stored password is filled in only for the server and user that it belongs to, so no page can have
 * it sent elsewhere; a pinned certificate only ever comes from the account's row.
 */
export function withStoredSecrets<C extends Credentials>(credentials: C): C {
  if (typeof credentials !== 'object' || credentials === null) return credentials
  withStoredBridgeCert(credentials)
  const accountId = Number(credentials.mail_account_id)
  const lacksPassword = !credentials.incoming_password || !credentials.outgoing_password
  const stored = accountId > 0 && lacksPassword ? getStoredCredentialsForMailAccount(accountId) : undefined
  for (const side of ['incoming', 'outgoing'] as const) {
    const password = `${side}_password` as const
    if (!credentials[password] && stored?.[password] && isSameLogin(credentials, stored, side)) {
      credentials[password] = stored[password]
    }
  }
  return credentials
}

function withStoredBridgeCert(credentials: Credentials): void {
  const pin = getBridgeCertForMailAccount(Number(credentials.mail_account_id))
  credentials.bridge_cert_pem = pin?.pem
  credentials.bridge_cert_sha256 = pin?.sha256
  credentials.bridge_cert_pinned_at = pin?.pinnedAt ?? undefined
}

export function isSameLogin(one: Credentials, other: Credentials, side: Side): boolean {
  return (
    textOf(one[`${side}_server`]).toLowerCase() === textOf(other[`${side}_server`]).toLowerCase() &&
    textOf(one[`${side}_username`]) === textOf(other[`${side}_username`])
  )
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

// ── Secrets without a save ──────────────────────────────────────────────

/**
 * Stores what a token refresh answered unless somebody else was first: then the stored refresh token
 * is no longer the one that the refresh used, and the caller reads the stored credentials again.
 */
export function storeRefreshedOAuthTokens(
  accountId: number,
  usedRefreshToken: string,
  tokens: Pick<Extract<TokenRefreshResult, { ok: true }>, 'access_token' | 'expires_at' | 'refresh_token'>,
): 'stored' | 'superseded' | 'failed' {
  const { entries } = readStoredEntries()
  if (!entries) return 'failed'
  const entry = entriesByAccount(entries)[accountId]
  if (!entry || !usedRefreshToken || entry.oauth_refresh_token !== usedRefreshToken) return 'superseded'
  entry.oauth_access_token = tokens.access_token
  entry.oauth_expiry = tokens.expires_at ?? entry.oauth_expiry
  entry.oauth_refresh_token = tokens.refresh_token || usedRefreshToken
  try {
    writeStoredEntries(entries)
    return 'stored'
  } catch (error) {
    console.error(`Storing the refreshed tokens of account ${accountId} failed:`, error)
    return 'failed'
  }
}

/**
 * Removes an account's secrets once its rows are gone and returns them. Secrets that do not open
 * here stay as they are: the other accounts' lie among them.
 */
export function forgetStoredCredentials(accountId: number): StoredEntry | undefined {
  if (!(accountId > 0)) return undefined
  reportedAccounts.delete(accountId)
  clearGmailDetectionCache(accountId)
  const { entries, unreadable } = readStoredEntries()
  if (unreadable) {
    console.error(
      `forgetStoredCredentials: the stored credentials do not open, account ${accountId} stays in them`,
    )
  }
  const { [accountId]: removed, ...others } = entriesByAccount(entries ?? {})
  if (!removed) return undefined
  try {
    writeStoredEntries(others)
    return removed
  } catch (error) {
    console.error(`Removing the credentials of account ${accountId} failed:`, error)
    return undefined
  }
}

// ── The pinned certificate of a local mail bridge ───────────────────────

/** Also answers for an account whose secrets are gone. Throws when it cannot be read: a new one would be trusted in its place. */
export function getBridgeCertForMailAccount(
  accountId: number,
): (BridgeCertificate & { pinnedAt: number | null }) | undefined {
  const row = accountId > 0 ? newestRow(accountId) : undefined
  if (!row?.bridge_cert_pem || !row.bridge_cert_sha256) return undefined
  return {
    pem: row.bridge_cert_pem,
    sha256: row.bridge_cert_sha256,
    pinnedAt: row.bridge_cert_pinned_at ?? null,
  }
}

/** For a bridge that the user sets up again: the next connection pins what it presents then. */
export function forgetBridgeCertOfMailAccount(accountId: number): void {
  db.prepare(`
    UPDATE mail_account_credentials
    SET bridge_cert_pem = NULL, bridge_cert_sha256 = NULL, bridge_cert_pinned_at = NULL
    WHERE mail_account_id = ?
  `).run(accountId)
}

/** True when it was written. Only the user's word replaces a pin, so first connections set `onlyIfUnpinned`. */
export function setBridgeCertForMailAccount(
  accountId: number,
  { pem, sha256 }: BridgeCertificate,
  { onlyIfUnpinned = false } = {},
): boolean {
  if (!(accountId > 0) || !pem || !sha256) return false
  try {
    const update = db.prepare(`
      UPDATE mail_account_credentials
      SET bridge_cert_pem = @pem, bridge_cert_sha256 = @sha256, bridge_cert_pinned_at = @now
      WHERE mail_account_id = @accountId ${onlyIfUnpinned ? "AND ifnull(bridge_cert_pem, '') = ''" : ''}
    `)
    return update.run({ accountId, pem, sha256, now: Date.now() }).changes > 0
  } catch (error) {
    console.error(`Pinning the certificate of account ${accountId} failed:`, error)
    return false
  }
}
