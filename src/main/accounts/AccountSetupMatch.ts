import { isAccountDeleted } from '#main/connections/SyncState.ts'
import type { Connection } from '#main/database/connection.ts'
import { canonicalIncomingHost } from '#main/localCopy/accounts/MailboxHost.ts'
import type { MatchedAccount, SetupMatch } from './channels.ts'

/** Whether an address that is about to be added has an account already, and on which server. */

interface CandidateRow {
  id: number
  name: string | null
  internal_name: string | null
  email_address: string | null
  incoming_server: string | null
}

const CANDIDATES = `
  SELECT id, name, internal_name, email_address, (
    SELECT incoming_server FROM mail_account_credentials
    WHERE mail_account_id = mail_accounts.id ORDER BY id DESC LIMIT 1
  ) AS incoming_server
  FROM mail_accounts WHERE ifnull(account_type, 'imap') <> 'local' ORDER BY id`

/** The form in which two addresses are compared; empty for anything that is no text. */
export function normalizeAccountAddress(value: unknown): string {
  return typeof value === 'string' ? value.trim().toLowerCase() : ''
}

/** Reports only the oldest of several accounts of one mailbox. */
export function findSetupMatch(db: Connection, address: unknown, incomingServer: unknown): SetupMatch {
  const match: SetupMatch = { sameMailbox: null, sameAddressElsewhere: [] }
  const host = canonicalIncomingHost(incomingServer)
  for (const row of candidatesFor(db, address)) {
    if (host === '' || host !== canonicalIncomingHost(row.incoming_server)) {
      match.sameAddressElsewhere.push(matchedAccount(row))
    } else {
      match.sameMailbox ??= matchedAccount(row)
    }
  }
  return match
}

/** The accounts of an address on whatever server, oldest first. */
export function accountIdsForAddress(db: Connection, address: unknown): number[] {
  return candidatesFor(db, address).map(row => row.id)
}

/** Tells a second account of an address from the first by its server. */
export function secondAccountLabel(name: string, address: string, incomingServer: string): string {
  const base = name.trim() || address.trim()
  const host = incomingServer.trim().replace(/\.+$/, '')
  return host ? `${base} (${host})` : base
}

function candidatesFor(db: Connection, address: unknown): CandidateRow[] {
  const key = normalizeAccountAddress(address)
  if (key === '') return []
  return db
    .prepare<[], CandidateRow>(CANDIDATES)
    .all()
    .filter(row => normalizeAccountAddress(row.email_address) === key && !isAccountDeleted(row.id))
}

function matchedAccount({ id, name, internal_name, incoming_server }: CandidateRow): MatchedAccount {
  return { id, name: name ?? '', internal_name, incoming_server: incoming_server?.trim() ?? '' }
}
