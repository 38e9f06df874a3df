import { createHash } from 'node:crypto'
import { forgetReadings } from '#main/arrivals/appearance.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { gmailLoginKey } from '#main/localCopy/accounts/GmailAccount.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { findAll as findAllAccounts } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { canonicalIncomingHost, GMAIL_IMAP_HOST } from '#main/localCopy/accounts/MailboxHost.ts'
import { findAllForMailAccount } from '#main/localCopy/folders/MailboxDAO.ts'
import {
  type MailboxSwitchState,
  readMailboxSwitchState,
  replaceMailboxSwitchState,
  writeMailboxSwitchState,
} from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { requestUidRemapSync } from '#main/localCopy/folders/UidRemapSync.ts'

// An account that is pointed at another server or user still holds the uids of the mailbox before. Where the new
// folders happen to have the same UIDVALIDITY nothing else would notice, and those uids would name other mails.

type Login = Partial<Pick<MailAccountCredentials, 'incoming_server' | 'incoming_username'>> | null | undefined

/** Server and user, but not port, TLS or password. Empty without a server. */
export function mailboxIdentityOf(login: Login): string {
  const host = canonicalIncomingHost(login?.incoming_server)
  const user = login?.incoming_username
  return digestOf(host, host === GMAIL_IMAP_HOST ? gmailLoginKey(user) : folded(user))
}

/** As earlier versions noted it; settings and backups may still hold this form. */
function legacyMailboxIdentityOf(login: Login): string {
  return digestOf(folded(login?.incoming_server), folded(login?.incoming_username))
}

function folded(text: string | undefined): string {
  return (text ?? '').trim().toLowerCase()
}

function digestOf(host: string, user: string): string {
  return (
    host &&
    createHash('sha256')
      .update(JSON.stringify([host, user]))
      .digest('hex')
  )
}

/** Must run in the same tick as the save of the credentials, before anything connects with them. */
export function noteMailboxIdentity(accountId: number, login: Login): 'unchanged' | 'first' | 'switched' {
  const identity = mailboxIdentityOf(login)
  const state = readMailboxSwitchState()
  const known = state.identities[accountId]
  if (!(accountId > 0) || identity === '' || known === identity) return 'unchanged'

  const isSwitch = Boolean(known) && known !== legacyMailboxIdentityOf(login)
  // The marks are stored first: a run that ends in between notes the switch again at its next start.
  if (isSwitch) {
    const paths = readPaths(accountId)
    // With the old identity, the next start finds the switch again.
    if (!paths) return 'switched'
    markFolders(state, accountId, paths)
    guarded('[mailbox-switch] the old readings stay:', () => forgetReadings(accountId))
  }
  state.identities[accountId] = identity
  writeMailboxSwitchState(state)
  return isSwitch ? 'switched' : known ? 'unchanged' : 'first'
}

function readPaths(accountId: number): string[] | undefined {
  const read = () => findAllForMailAccount(accountId).map(folder => folder.path)
  return guarded(`[mailbox-switch] could not read the folders of account ${accountId}`, read)
}

function markFolders(state: MailboxSwitchState, accountId: number, paths: string[]): void {
  console.warn(
    `[mailbox-switch] account ${accountId} now names another mailbox: ${paths.length} folder(s) are matched with it again`,
  )
  state.pending[accountId] = [...new Set([...parseRowJsonArray<string>(state.pending[accountId]), ...paths])]
  state.switchedAt[accountId] = Date.now()
  writeMailboxSwitchState(state)
  for (const path of paths) requestUidRemapSync(accountId, path, { notify: false })
}

/** At start, before any connection. Also notes a switch whose save was the last thing that the run before did. */
export function loadMailboxSwitchState(): void {
  replaceMailboxSwitchState(readMailboxSwitchState())
  for (const { id, isLocal } of findAllAccounts()) {
    if (!isLocal) noteMailboxIdentity(id, getStoredCredentialsForMailAccount(id))
  }
}

export function forgetMailboxSwitch(accountId: number): void {
  const state = readMailboxSwitchState()
  const records = Object.values(state).filter(record => accountId in record)
  for (const record of records) delete record[accountId]
  if (records.length > 0) writeMailboxSwitchState(state)
}
