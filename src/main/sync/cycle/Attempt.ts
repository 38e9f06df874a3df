import type { ImapFlow } from 'imapflow'
import type { BatchToken } from '#main/connections/SyncState.ts'
import type { MailAccount } from '#main/foundation/records/MailAccount.ts'
import type { FolderRowCounts } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import type { SyncProgress } from '../channels.ts'
import type { DeletionOrder } from '../reconcile/guardedDeletion.ts'
import type { SyncAsk } from './syncOptions.ts'

/** What the steps of one attempt at an account share. */
export interface Attempt {
  mailAccount: MailAccount
  ask: SyncAsk
  token: BatchToken
  /** Leased, and shared with whoever else works on the account. */
  client: ImapFlow
  isGmail: boolean
  /** The revision of the connection settings when the attempt began. */
  revision: number
  /** The app is quitting, the account is being removed, its settings changed, or the run was given up. */
  shouldStop(): boolean
  emitProgress(progress: SyncProgress): void
  /** The rows whose flags the offline queue still owes to the server. */
  pendingFlagPids(): Set<number>
  /** Their rows changed. The windows hear of them at the end of the cycle. */
  changedFolders: Set<string>
  /**
   * Counted for all folders at once before the first is visited. Empty as soon as a pass may change rows; what the user
   * or the live connection changes meanwhile costs a needless pass, or is seen by the next sync.
   */
  rowCounts: Promise<ReadonlyMap<string, FolderRowCounts>>
  /** Bodies that were fetched right away, over all folders. */
  bodyCount: number
  /**
   * Carried out after the last folder: by then a mail that was moved has its row in the other
   * folder, which takes over its snooze and its history.
   */
  deferredDeletions: DeletionOrder[]
}
