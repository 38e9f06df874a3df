import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { parseRowJsonArray, parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { settings } from '#main/foundation/settings.ts'

const STORE_KEY = 'mailboxSwitch'

/** What is stored of mailbox switches, each by the account's id. */
export interface MailboxSwitchState {
  identities: Record<string, string>
  /** Folders that still hold the uids of the mailbox before. */
  pending: Record<string, string[]>
  /** Epoch milliseconds. */
  switchedAt: Record<string, number>
}

// The guards ask before every uid command, so they read this copy and never the settings.
let mirror: Omit<MailboxSwitchState, 'identities'> = { pending: {}, switchedAt: {} }

export function replaceMailboxSwitchState({
  pending,
  switchedAt,
}: Omit<MailboxSwitchState, 'identities'>): void {
  mirror = structuredClone({ pending, switchedAt })
}

/** True while the folder's rows hold uids of the mailbox that the account was pointed away from. */
export function isMailboxSwitchPending(accountId: number, path: string): boolean {
  const paths = mirror.pending[accountId]
  return Array.isArray(paths) && paths.includes(path)
}

/** When the account was last pointed at another mailbox; 0 for never. */
export function mailboxSwitchedAt(accountId: number): number {
  return Math.max(0, Number(mirror.switchedAt[accountId]) || 0)
}

export function readMailboxSwitchState(): MailboxSwitchState {
  const { identities, pending, switchedAt } = parseRowJsonObject(settings().get(STORE_KEY))
  return {
    identities: parseRowJsonObject(identities),
    pending: parseRowJsonObject(pending),
    switchedAt: parseRowJsonObject(switchedAt),
  } as MailboxSwitchState
}

/** The guards of this run follow the new state even when it could not be stored. */
export function writeMailboxSwitchState(state: MailboxSwitchState): void {
  try {
    settings().set(STORE_KEY, state)
  } catch (error) {
    console.error('[mailbox-switch] could not store the switch state:', error)
  }
  replaceMailboxSwitchState(state)
}

/** For a rename that is about to give folders these paths. */
export function followSwitchPending(
  accountId: number,
  renames: readonly { fromPath: string; toPath: string }[],
): void {
  const marked = renames.filter(({ fromPath }) => isMailboxSwitchPending(accountId, fromPath))
  if (marked.length === 0) return
  const state = readMailboxSwitchState()
  const pending = parseRowJsonArray<string>(state.pending[accountId])
  state.pending[accountId] = [...new Set([...pending, ...marked.map(({ toPath }) => toPath)])]
  writeMailboxSwitchState(state)
}

/** For the uid remap, once it has placed the folder's rows over a connection with the current settings. */
export function clearMailboxSwitchFolder(mailboxId: string): void {
  const folder = parseMailboxId(mailboxId)
  if (!folder) return
  const state = readMailboxSwitchState()
  const pending = parseRowJsonArray<string>(state.pending[folder.accountId])
  if (!pending.includes(folder.path)) return
  if (pending.length === 1) delete state.pending[folder.accountId]
  else state.pending[folder.accountId] = pending.filter(path => path !== folder.path)
  writeMailboxSwitchState(state)
}
