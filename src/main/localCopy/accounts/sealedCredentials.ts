import { commitDurably } from '#main/database/commitDurably.ts'
import { decryptFromBase64, encryptToBase64 } from '#main/database/encryption/SecureStorage.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { settings } from '#main/foundation/settings.ts'

/**
 * The secrets of all accounts: one sealed value of the settings store, which holds an entry for each
 * account id. The server settings stand in the database; `readStoredEntries` makes sure that both
 * belong to the same save.
 */

const CREDENTIALS_KEY = 'mailCredentials'

/**
 * The values that did not open on this computer, separated by spaces. Each is kept until it opens, which one that another
 * computer has sealed never does. No page can reach them.
 */
export const UNREADABLE_CREDENTIALS_KEY = 'mailCredentialsUnreadable'

/** In the order in which they are written. */
const ENTRY_FIELDS = [
  'id',
  'incoming_username',
  'incoming_password',
  'outgoing_username',
  'outgoing_password',
  'incoming_starttls',
  'outgoing_starttls',
  'oauth_access_token',
  'oauth_refresh_token',
  'oauth_expiry',
  'oauth_client_id',
  'oauth_client_secret',
] as const

export type StoredEntry = Partial<Pick<MailAccountCredentials, (typeof ENTRY_FIELDS)[number]>>

/** A list has nulls where an account has no entry; either form is read and kept. */
type StoredEntries = Record<string, StoredEntry | null> | (StoredEntry | null)[]

/** An entry whose save has not ended: `next` counts once the database holds the row saved with it. */
type StagedEntry = StoredEntry & { next?: { row: string; entry: StoredEntry } }

export function entryOf(credentials: Partial<MailAccountCredentials>): StoredEntry {
  return Object.fromEntries(ENTRY_FIELDS.map(field => [field, credentials[field]]))
}

interface ReadEntries {
  entries?: StoredEntries
  /** The value does not open here, and the secrets in it must not be written over. */
  unreadable: boolean
  /** A save was interrupted: what is stored still holds both its old and its new secrets. */
  interrupted?: boolean
}

/** Nothing at all when no secrets were ever stored. Never throws. */
export function readStoredEntries(): ReadEntries {
  try {
    const text = decryptFromBase64(settings().get(CREDENTIALS_KEY) as string | undefined)
    if (text === null) return { unreadable: false }
    const entries: unknown = JSON.parse(text)
    if (typeof entries !== 'object' || entries === null) return { unreadable: true }
    const interrupted = settleInterruptedSaves(entries as Record<string, StagedEntry | null>)
    return { entries: entries as StoredEntries, unreadable: false, interrupted }
  } catch (error) {
    console.error('mailCredentials could not be opened:', error)
    return { unreadable: true }
  }
}

/** The new secrets count when the database holds the row that was saved with them. */
function settleInterruptedSaves(entries: Record<string, StagedEntry | null>): boolean {
  let interrupted = false
  for (const [accountId, staged] of Object.entries(entries)) {
    if (!staged?.next) continue
    interrupted = true
    const { next, ...old } = staged
    if (next.row === savedRow(Number(accountId))) entries[accountId] = next.entry
    else if (Object.keys(old).length > 0) entries[accountId] = old
    else delete entries[accountId]
  }
  return interrupted
}

export function createMissingCredentialsStore(): void {
  if (!settings().has(CREDENTIALS_KEY)) writeStoredEntries([])
}

export function writeStoredEntries(entries: StoredEntries): void {
  settings().set(CREDENTIALS_KEY, encryptToBase64(JSON.stringify(entries)))
}

/** The entries for a writer of new secrets, which must not fail because the old ones don't open. */
function entriesToWriteTo(): StoredEntries {
  const { entries, unreadable } = readStoredEntries()
  if (unreadable) quarantineUnreadableCredentials()
  else if (!entries) console.info('No stored credentials found, initializing fresh.')
  return entries ?? {}
}

/** By account id, without the gaps of the list form. */
export function entriesByAccount(entries: StoredEntries): Record<string, StoredEntry> {
  return Object.fromEntries(
    Object.entries(entries).filter((pair): pair is [string, StoredEntry] => Boolean(pair[1])),
  )
}

const SAVED_ROW = `
  SELECT id, email_address, provider,
    incoming_server, incoming_port, incoming_secure, incoming_username, incoming_starttls,
    outgoing_server, outgoing_port, outgoing_secure, outgoing_username, outgoing_starttls
  FROM mail_account_credentials WHERE mail_account_id = ?`

/**
 * Saves an account's row and secrets so that a crash at any moment leaves either the old account or
 * the new one: the new secrets lie beside the old ones before the row is committed. `writeRow` runs
 * in the row's transaction. Throws with nothing saved.
 */
export function saveRowWithEntry(writeRow: () => { accountId: number; entry: StoredEntry }): void {
  const entries = entriesToWriteTo() as Record<string, StagedEntry | null>
  const { accountId, entry } = commitDurably(() => {
    const written = writeRow()
    const next = { row: savedRow(written.accountId), entry: written.entry }
    entries[written.accountId] = { ...entries[written.accountId], next }
    writeStoredEntries(entries)
    return written
  })
  entries[accountId] = entry
  try {
    writeStoredEntries(entries)
  } catch (error) {
    console.error('The replaced credentials stay stored beside the new ones until the next save:', error)
  }
}

function savedRow(accountId: number): string {
  return JSON.stringify(db.prepare(SAVED_ROW).get(accountId) ?? null)
}

/**
 * A keyring that was only away opens again what was set aside meanwhile: accounts that have got no new
 * secrets since have theirs back.
 */
export function takeBackUnreadableCredentials(): void {
  const copies = keptCopies()
  const kept: Record<string, StoredEntry> = {}
  const closed: string[] = []
  for (const copy of copies) {
    const opened = openKeptEntries(copy)
    if (opened) Object.assign(kept, opened)
    else closed.push(copy)
  }
  const { entries, unreadable } = readStoredEntries()
  if (closed.length === copies.length || unreadable) return
  const current = entriesByAccount(entries ?? {})
  const missing = Object.entries(kept).filter(
    ([accountId, entry]) => !current[accountId] && entry.incoming_username === usernameOf(Number(accountId)),
  )
  if (missing.length > 0) writeStoredEntries({ ...current, ...Object.fromEntries(missing) })
  if (closed.length > 0) settings().set(UNREADABLE_CREDENTIALS_KEY, closed.join(' '))
  else settings().delete(UNREADABLE_CREDENTIALS_KEY)
}

/** The oldest first. */
function keptCopies(): string[] {
  const copies = (settings().get(UNREADABLE_CREDENTIALS_KEY) as string | undefined) ?? ''
  return copies.split(' ').filter(Boolean)
}

function openKeptEntries(copy: string): Record<string, StoredEntry> | null {
  try {
    const entries = JSON.parse(decryptFromBase64(copy)!)
    settleInterruptedSaves(entries)
    return entriesByAccount(entries)
  } catch {
    return null
  }
}

/** After the local data was given up, another account may have the number. */
function usernameOf(accountId: number): unknown {
  return db
    .prepare('SELECT incoming_username FROM mail_account_credentials WHERE mail_account_id = ?')
    .pluck()
    .get(accountId)
}

function quarantineUnreadableCredentials(): void {
  try {
    const copies = new Set([...keptCopies(), settings().get(CREDENTIALS_KEY) as string])
    settings().set(UNREADABLE_CREDENTIALS_KEY, [...copies].join(' '))
    console.error(
      `mailCredentials could not be opened; kept under '${UNREADABLE_CREDENTIALS_KEY}' before writing a new one`,
    )
  } catch (error) {
    console.error('Keeping the unreadable mailCredentials failed:', error)
  }
}
