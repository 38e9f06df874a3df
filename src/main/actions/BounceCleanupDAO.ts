import { setImmediate as nextTurn } from 'node:timers/promises'
import { isArrivalHeld } from '#main/arrivals/waitingArrivals.ts'
import { hasDeferredAutomationFor } from '#main/automation/engine/deferredQueue.ts'
import { getBounceSettings } from '#main/bodies/kinds/BounceSettings.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { folderRoleOf } from '#main/folders/MailboxDAO.ts'
import { guarded } from '#main/foundation/failures.ts'
import { onePassPerAccount } from '#main/foundation/onePassAtATime.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { isAccountBatchSyncing } from '#main/sync/SyncState.ts'
import { writeReadState } from './flags/readState.ts'
import { specialUseOf } from './MailBroadcastDAO.ts'
import { partition, readPlaces } from './mailPlaces.ts'
import { moveMessagesToArchiveMailbox } from './move/roleMoves.ts'

// Tidies a delivery failure report away as the user chose: marks it read, or also archives it.

interface Cleanup {
  pid: number
  accountId: number | undefined
}

/** In memory only: a cleanup that still waits when the app ends never runs. */
let deferred: Cleanup[] = []

function cleanupMode() {
  const { enabled, autoCleanup } = getBounceSettings()
  return enabled ? autoCleanup : 'off'
}

function mustWait({ pid, accountId }: Cleanup): boolean {
  if (accountId !== undefined && isAccountBatchSyncing(accountId)) return true
  // Its rules come first.
  return hasDeferredAutomationFor(pid) || isArrivalHeld(pid)
}

/** For a bounce that has just arrived. While its account is being synchronised, the cleanup waits. */
export async function queueOrRunBounceCleanup(pid: number, accountId?: number): Promise<void> {
  if (cleanupMode() === 'off') return
  const cleanup = { pid, accountId: accountId ?? readPlaces([pid])[0]?.accountId }
  if (mustWait(cleanup)) deferred.push(cleanup)
  else await executeBounceCleanup(pid)
}

const accountOf = ({ accountId = 0 }: Cleanup) => accountId

/** Runs the cleanups that need not wait any longer. */
export const processDeferredBounceCleanupQueue = onePassPerAccount(
  () => deferred.map(accountOf),
  drainDeferredBounceCleanups,
)

async function drainDeferredBounceCleanups(accountId: number): Promise<void> {
  const [waiting, due] = partition(deferred, cleanup => accountOf(cleanup) !== accountId || mustWait(cleanup))
  if (due.length === 0) return
  deferred = waiting
  console.info('[bounce] processing', due.length, 'deferred cleanup(s)')
  let hasChanged = false
  for (const { pid } of due) {
    if (await guarded(`[bounce] deferred cleanup failed for mailPid ${pid}`, () => executeBounceCleanup(pid)))
      hasChanged = true
    await nextTurn()
  }
  if (hasChanged) broadcast('refresh-all-mail-data-from-db')
}

/** False when there was nothing to do. */
async function executeBounceCleanup(pid: number): Promise<boolean> {
  const mode = cleanupMode()
  const [mail] = readPlaces([pid])
  if (mode === 'off' || !mail || !db.prepare('SELECT 1 FROM mails WHERE pid = ? AND is_bounce = 1').get(pid))
    return false
  if (mode === 'mark-read' || folderRoleOf(specialUseOf(mail.mailboxId)) === 'archive') {
    return mail.unseen && writeReadState([mail], true)
  }
  return moveMessagesToArchiveMailbox([pid], [mail.uid], [mail.messageId], mail.accountId, [mail.path], {
    markAsReadFirst: true,
    history: { actor: 'system', reason: 'bounce_cleanup' },
  })
}
