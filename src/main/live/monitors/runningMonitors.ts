import type { ImapFlow } from 'imapflow'
import type { Monitor } from './Monitor.ts'

export interface AccountMonitors {
  inbox: Monitor
  /** On Gmail. */
  allMail?: Monitor
  /** Ends the folder poll. */
  ended: AbortController
}

/** By account. Only `ImapLiveSync` changes it. */
export const running = new Map<number, AccountMonitors>()

/** The connection that has the account's INBOX selected, while it stands. It must never select another folder. */
export function liveInboxClient(accountId: number): ImapFlow | null {
  return running.get(accountId)?.inbox.client ?? null
}
