/** What is wanted of the sync of an account. */
export interface SyncAsk {
  /** Lists the folders on the server, although a recent list is remembered. */
  forceFreshList?: boolean
  /** An account in back-off is tried at once. */
  userRequested?: boolean
  /** Only these paths; without any, the whole account. */
  folders?: readonly string[]
  /** It follows another device, and nobody waits for it. */
  isQuiet?: boolean
}

/**
 * "unfinished": the first sync of a large mailbox may take hours, and what waits for the end of a cycle gets its turn in
 * between. All behind it say that nothing was tried.
 */
export type CycleOutcome =
  'synced' | 'failed' | 'unfinished' | 'busy' | 'offline' | 'shutting-down' | 'no-account'

/** A sync of opened folders, too, refreshes the lists without showing itself. */
export function quietSyncPayload({ folders, isQuiet }: SyncAsk): { quiet?: true } {
  return folders?.length || isQuiet ? { quiet: true } : {}
}
