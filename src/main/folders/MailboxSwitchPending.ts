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
