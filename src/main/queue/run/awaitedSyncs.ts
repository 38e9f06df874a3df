import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { QueuedAction } from '#main/localCopy/queue/actionTypes.ts'

// Another device may have moved or deleted a mail, or the server renumbered its folder, before a change of it was sent.
// Which of these it was, a sync tells.

/** After a sync that could not read every folder, and may not soon. */
const ASK_AGAIN_MS = 5 * 60_000

/** A folder that can never be read must not hold an action for ever. */
const MOST_SYNCS_IN_VAIN = 5

interface AwaitedSync {
  state: 'to be asked for' | 'awaited' | 'done'
  /** How many could not read every folder. */
  inVain: number
}

/** By action. After a restart it waits for another one. */
const syncs = new Map<number, AwaitedSync>()

export function isAwaitingSync(actionId: number): boolean {
  return syncs.get(actionId)?.state === 'awaited'
}

/** In the run that follows that sync. */
export function isAfterAwaitedSync(actionId: number): boolean {
  return syncs.get(actionId)?.state === 'done'
}

let isRunPlanned = false

/** Once for all that waited for the same sync. */
function runSoon(runQueue: () => unknown): void {
  if (isRunPlanned) return
  isRunPlanned = true
  setImmediate(() => {
    isRunPlanned = false
    void guarded('[OfflineQueue] run after a sync failed:', async () => runQueue())
  })
}

/**
 * 'synced' once a whole sync has begun and ended since the first call for this action; `runQueue` is called then. After
 * 'in vain' nobody knows where its mails are, and a further call begins anew.
 */
export function syncSince(
  { id, mail_account_id: accountId }: Pick<QueuedAction, 'id' | 'mail_account_id'>,
  runQueue: () => unknown,
): 'awaited' | 'synced' | 'in vain' {
  const sync = syncs.get(id) ?? { state: 'to be asked for', inVain: 0 }
  const isSynced = sync.state === 'done'
  if (isSynced || sync.inVain >= MOST_SYNCS_IN_VAIN) {
    syncs.delete(id)
    return isSynced ? 'synced' : 'in vain'
  }
  if (sync.state === 'to be asked for') {
    sync.state = 'awaited'
    syncs.set(id, sync)
    // The mails may lie in a folder that is new.
    void syncWhenFree([accountId], { forceFreshList: true }).then(isWhole => {
      if (isWhole) {
        sync.state = 'done'
        runSoon(runQueue)
      } else {
        sync.inVain++
        setTimeout(() => {
          sync.state = 'to be asked for'
        }, ASK_AGAIN_MS).unref()
      }
    })
  }
  return 'awaited'
}
