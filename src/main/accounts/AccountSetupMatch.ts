import { isAccountDeleted } from '#main/connections/SyncState.ts'
import type { Connection } from '#main/database/connection.ts'
import { gmailLoginKey } from '#main/localCopy/accounts/GmailAccount.ts'
import { canonicalIncomingHost } from '#main/localCopy/accounts/MailboxHost.ts'
import type { MatchedAccount, SetupMatch } from './channels.ts'

/** Whether an address that is about to be added has an account already, and on which server. */

interface CandidateRow {
  id: number
  name: string | null
  internal_name: string | null
  email_address: string | null
  incoming_server: string | null
  incoming_username: string | null
}

const CANDIDATES = `
  SELECT a.id, a.name, a.internal_name, a.email_address, c.incoming_server, c.incoming_username
  FROM mail_accounts a LEFT JOIN mail_account_credentials c
    ON c.id = (SELECT max(id) FROM mail_account_credentials WHERE mail_account_id = a.id)
  WHERE ifnull(a.account_type, 'imap') <> 'local' ORDER BY a.id`

/** The form in which two addresses are compared; empty for anything that is no text. */
export function normalizeAccountAddress(value: unknown): string {
  return typeof value === 'string' ? value.trim().toLowerCase() : ''
}

/**
 * Reports only the oldest of several accounts of one mailbox. Where a login is given, an account with another one is
 * another mailbox, such as a shared one.
 */
export function findSetupMatch(
  db: Connection,
  address: unknown,
  incomingServer: unknown,
  login = '',
): SetupMatch {
  const match: SetupMatch = { sameMailbox: null, sameAddressElsewhere: [] }
  const host = canonicalIncomingHost(incomingServer)
  for (const row of candidatesFor(db, address)) {
    const isSameServer = host !== '' && host === canonicalIncomingHost(row.incoming_server)
    if (!isSameServer || !isSameUser(login, row)) {
      match.sameAddressElsewhere.push(matchedAccount(row))
    } else {
      match.sameMailbox ??= matchedAccount(row)
    }
  }
  return match
}

/** Many servers take a login with and without the domain. */
function isSameUser(login: string, { email_address, incoming_username }: CandidateRow): boolean {
  const domain = gmailLoginKey(email_address).replace(/^.*@/, '@')
  const [one, other] = [login, incoming_username].map(user => {
    const key = gmailLoginKey(user)
    return key.endsWith(domain) ? key.slice(0, -domain.length) : key
  })
  return !one || !other || one === other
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
