import { createHash } from 'node:crypto'
import { getStoredCredentialsForMailAccount } from '#main/accounts/MailAccountCredentialsDAO.ts'
import { findAll as findAllAccounts } from '#main/accounts/MailAccountDAO.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { parseRowJsonArray, parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { settings } from '#main/foundation/settings.ts'
import { requestUidRemapSync } from '#main/live/reconcile/UidRemapSync.ts'
import { gmailLoginKey } from '#main/tags/GmailAccount.ts'
import { findAllForMailAccount } from './MailboxDAO.ts'
import { canonicalIncomingHost, GMAIL_IMAP_HOST } from './MailboxHost.ts'
import type { MailboxSwitchState } from './MailboxSwitchPending.ts'
import { replaceMailboxSwitchState } from './MailboxSwitchPending.ts'

// An account that is pointed at another server or user still holds the uids of the mailbox before. Where the new
// folders happen to have the same UIDVALIDITY nothing else would notice, and those uids would name other mails.

const STORE_KEY = 'mailboxSwitch'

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
  const state = readState()
  const known = state.identities[accountId]
  if (!(accountId > 0) || identity === '' || known === identity) return 'unchanged'

  const isSwitch = Boolean(known) && known !== legacyMailboxIdentityOf(login)
  // The marks are stored first: a run that ends in between notes the switch again at its next start.
  if (isSwitch) markFolders(state, accountId, readPaths(accountId))
  state.identities[accountId] = identity
  writeState(state)
  return isSwitch ? 'switched' : known ? 'unchanged' : 'first'
}

function readPaths(accountId: number): string[] {
  const read = () => findAllForMailAccount(accountId).map(folder => folder.path)
  return guarded(`[mailbox-switch] could not read the folders of account ${accountId}`, read, [])
}

function markFolders(state: MailboxSwitchState, accountId: number, paths: string[]): void {
  console.warn(
    `[mailbox-switch] account ${accountId} now names another mailbox: ${paths.length} folder(s) are matched with it again`,
  )
  state.pending[accountId] = [...new Set([...parseRowJsonArray<string>(state.pending[accountId]), ...paths])]
  state.switchedAt[accountId] = Date.now()
  writeState(state)
  for (const path of paths) requestUidRemapSync(accountId, path, { notify: false })
}

/** For the uid remap, once it has placed the folder's rows over a connection with the current settings. */
export function clearMailboxSwitchFolder(mailboxId: string): void {
  const folder = parseMailboxId(mailboxId)
  if (!folder) return
  const state = readState()
  const pending = parseRowJsonArray<string>(state.pending[folder.accountId])
  if (!pending.includes(folder.path)) return
  if (pending.length === 1) delete state.pending[folder.accountId]
  else state.pending[folder.accountId] = pending.filter(path => path !== folder.path)
  writeState(state)
}

/** At start, before any connection. Also notes a switch whose save was the last thing that the run before did. */
export function loadMailboxSwitchState(): void {
  replaceMailboxSwitchState(readState())
  for (const { id, isLocal } of findAllAccounts()) {
    if (!isLocal) noteMailboxIdentity(id, getStoredCredentialsForMailAccount(id))
  }
}

export function forgetMailboxSwitch(accountId: number): void {
  const state = readState()
  const records = Object.values(state).filter(record => accountId in record)
  for (const record of records) delete record[accountId]
  if (records.length > 0) writeState(state)
}

function readState(): MailboxSwitchState {
  const { identities, pending, switchedAt } = parseRowJsonObject(settings().get(STORE_KEY))
  return {
    identities: parseRowJsonObject(identities),
    pending: parseRowJsonObject(pending),
    switchedAt: parseRowJsonObject(switchedAt),
  } as MailboxSwitchState
}

/** The guards of this run follow the new state even when it could not be stored. */
function writeState(state: MailboxSwitchState): void {
  try {
    settings().set(STORE_KEY, state)
  } catch (error) {
    console.error('[mailbox-switch] could not store the switch state:', error)
  }
  replaceMailboxSwitchState(state)
}
