/** What is wanted of the sync of one account, or of all. */
export interface SyncAsk {
  /** Lists the folders on the server, although a recent list is remembered. */
  forceFreshList?: boolean
  /** An account in back-off is tried at once. */
  userRequested?: boolean
  /** Only these paths; without any, the whole account. */
  folders?: readonly string[]
}

export interface SyncOptions extends SyncAsk {
  /** What single accounts ask beyond that. */
  accounts?: ReadonlyMap<number, SyncAsk>
}

export type CycleOutcome =
  | { status: 'shutting-down' | 'busy' | 'no-accounts' | 'offline' }
  | { status: 'ran'; ok: boolean; accounts: ReadonlyMap<number, boolean> }

export function optionsForAccount(options: SyncOptions, accountId: number): SyncAsk {
  const own = options.accounts?.get(accountId)
  if (!own) return options
  return {
    forceFreshList: options.forceFreshList || own.forceFreshList,
    userRequested: options.userRequested || own.userRequested,
    folders: own.folders,
  }
}

/** A sync of opened folders refreshes the lists without showing itself. */
export function quietSyncPayload({ folders }: SyncAsk): { quiet?: true } {
  return folders?.length ? { quiet: true } : {}
}

export function isQuietSyncCycle(accountIds: readonly number[] | null, options: SyncOptions): boolean {
  if (!accountIds?.length) return false
  return accountIds.every(accountId => quietSyncPayload(optionsForAccount(options, accountId)).quiet)
}
