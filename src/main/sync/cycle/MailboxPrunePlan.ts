// Which folders go because the server no longer lists them. A wrong removal loses a folder's mails and all that hangs
// off them, so whatever is in doubt stays.

interface PruneRow {
  id: string
  path: string
  server_confirmed: number
}

/** Mailbox id to the moment, on the monotonic clock, at which it was first seen missing. */
type HeldBackFolders = Map<string, number>

export interface PruneInput<Row extends PruneRow = PruneRow> {
  localRows: readonly Row[]
  serverMailboxIds: ReadonlySet<string>
  /** Folders that queued server work still names. */
  blockedByQueue: ReadonlySet<string>
  listWasFresh: boolean
  hadFailedMailboxes: boolean
  connectionLost: boolean
  mailboxIdOf?: (path: string) => string
  namespacePrefix?: string
  pendingMassRemoval?: ReadonlyMap<string, number> | null
  now?: number
}

interface PrunePlan<Row extends PruneRow = PruneRow> {
  prune: boolean
  reason?:
    | 'cached-list'
    | 'empty-server-list'
    | 'connection-lost'
    | 'failed-mailboxes'
    | 'implausible-mass-deletion'
  candidateCount: number
  toRemove: Row[]
  keptUnconfirmed: Row[]
  keptBlocked: Row[]
  /** Made locally, and listed by the server under its namespace prefix. */
  namespaceTwins: Row[]
  /** To remember for the next run; absent when what is remembered stays as it is. */
  pendingMassRemoval?: HeldBackFolders
}

const MASS_REMOVAL_MIN_FOLDERS = 5
const MASS_REMOVAL_MIN_SHARE = 0.5
/** How much later a second listing has to agree with a mass removal. */
const SECOND_LISTING_AFTER_MS = 5 * 60_000

export function computeMailboxPrunePlan<Row extends PruneRow>(input: PruneInput<Row>): PrunePlan<Row> {
  const { localRows, serverMailboxIds, blockedByQueue, now = performance.now() } = input
  if (!input.listWasFresh) return refusal('cached-list', 0)
  if (serverMailboxIds.size === 0) return refusal('empty-server-list', localRows.length)
  const absent = localRows.filter(row => !serverMailboxIds.has(row.id))
  if (input.connectionLost) return refusal('connection-lost', absent.length)
  if (input.hadFailedMailboxes) return refusal('failed-mailboxes', absent.length)

  const unconfirmed = absent.filter(row => !isConfirmed(row))
  const removable = [...absent.filter(isConfirmed), ...unconfirmed.filter(row => hasListedTwin(row, input))]
  let toRemove = removable.filter(row => !blockedByQueue.has(row.id))
  const vanished = toRemove.filter(isConfirmed)

  const heldBack: HeldBackFolders = new Map()
  const isMassRemoval =
    vanished.length >= MASS_REMOVAL_MIN_FOLDERS &&
    vanished.length >= localRows.filter(isConfirmed).length * MASS_REMOVAL_MIN_SHARE
  if (isMassRemoval) {
    for (const { id } of vanished) {
      const missingSince = input.pendingMassRemoval?.get(id) ?? now
      if (now - missingSince < SECOND_LISTING_AFTER_MS) heldBack.set(id, missingSince)
    }
    if (heldBack.size === vanished.length) {
      return { ...refusal('implausible-mass-deletion', toRemove.length), pendingMassRemoval: heldBack }
    }
    toRemove = toRemove.filter(row => !heldBack.has(row.id))
  }
  return {
    prune: true,
    candidateCount: toRemove.length,
    toRemove,
    keptUnconfirmed: unconfirmed.filter(row => !hasListedTwin(row, input)),
    keptBlocked: removable.filter(row => blockedByQueue.has(row.id)),
    namespaceTwins: toRemove.filter(row => hasListedTwin(row, input)),
    pendingMassRemoval: heldBack,
  }
}

function isConfirmed(row: PruneRow): boolean {
  return row.server_confirmed === 1
}

function hasListedTwin(
  { path }: PruneRow,
  { mailboxIdOf, namespacePrefix = '', serverMailboxIds }: PruneInput,
): boolean {
  if (!mailboxIdOf || path.toUpperCase() === 'INBOX' || path.startsWith(namespacePrefix)) return false
  return serverMailboxIds.has(mailboxIdOf(namespacePrefix + path))
}

function refusal(reason: PrunePlan['reason'], candidateCount: number): PrunePlan<never> {
  const nothing = { toRemove: [], keptUnconfirmed: [], keptBlocked: [], namespaceTwins: [] }
  return { prune: false, reason, candidateCount, ...nothing }
}
