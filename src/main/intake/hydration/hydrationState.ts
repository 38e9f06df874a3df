import type { ImapFlow } from 'imapflow'
import { isFolderOperationRunning } from '#main/connections/FolderOperationHold.ts'
import { isAccountDeleted, isEmailSyncActive, isShuttingDown } from '#main/connections/SyncState.ts'
import { textsRestMs } from './textBudget.ts'

// What the scheduling and the passes of the background hydration share. All of it is lost at the exit: rows that
// still wait are found again by the next sync.

export interface FolderEntry {
  mailboxId: string
  mailboxPath: string
  pendingUids: Set<number>
}

interface HydrationCounts {
  appliedSelective: number
  appliedSource: number
  unfetchable: number
  skipped: number
  unmatched: number
}

interface LargePhase {
  mailboxId: string
  mailboxPath: string
  processed: number
  total: number
  /** The mails come over `extraClient`, which nothing else uses: whatever begins meanwhile need not wait for them. */
  isApart: boolean
}

/** One pass over an account's queue. */
export interface HydrationPass {
  accountId: number
  queue: Map<string, FolderEntry>
  counts: HydrationCounts
  /** The account's hydration was stopped; the pass ends at its next check. */
  stopped: boolean
  /** More was queued during the large mails; the next pass takes it before the rest of them. */
  isOutdated: boolean
  /** It told the windows that it started. */
  announced: boolean
  /** The second connection, while it is in use. */
  extraClient: ImapFlow | null
  /** While the large mails are fetched. */
  largePhase: LargePhase | null
}

/** Accounts that get no second connection any more, since the server turned one down. */
export const degradedToSingleConnection = new Set<number>()

/** Asked before every folder and batch: the hydration gives way to everything else that the account does. */
export function shouldContinue({ accountId, stopped, isOutdated }: HydrationPass): boolean {
  return !(
    stopped ||
    isOutdated ||
    isAccountDeleted(accountId) ||
    isEmailSyncActive(accountId) ||
    isFolderOperationRunning(accountId) ||
    textsRestMs(accountId) > 0 ||
    isShuttingDown()
  )
}

export function queuedUidCount(queue: Map<string, FolderEntry> | undefined): number {
  return [...(queue?.values() ?? [])].reduce((sum, entry) => sum + entry.pendingUids.size, 0)
}

export function folderNameOf(path: string): string {
  return path.split('/').at(-1) || path
}
