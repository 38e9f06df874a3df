import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { pidsWithPendingFlagActionsAllAccounts } from '#main/localCopy/queue/PendingFlagActions.ts'
import type { MessageRef } from '../tagAssignments.ts'

const PENDING_TTL_MS = 2_000
const UNREADABLE = '[tags] could not read the queue, the tags of the mail stay as they are:'

const cache = new WeakMap<Connection, { pids: Set<number>; readAt: number }>()

/** The mails for which the queue owes the server a flag or tag write. A sync asks for every mail, hence the cache. */
export function pendingFlagPids(): ReadonlySet<number> {
  let cached = cache.get(db)
  if (!cached || wallAgeMs(cached.readAt) > PENDING_TTL_MS) {
    cached = { pids: pidsWithPendingFlagActionsAllAccounts(db), readAt: Date.now() }
    cache.set(db, cached)
  }
  return cached.pids
}

/** Whether the queue owes such a write for this copy. One that cannot be read may. */
export function queueOwesMail(pid: number): boolean {
  return guarded(UNREADABLE, () => pendingFlagPids().has(pid), true)
}

/** Those that went, too: another device may have moved the mail before the write reached it. */
const ROWS_OF_MESSAGE = `
  SELECT pid FROM mails WHERE mail_account_id = @accountId AND mail_identity = @identity
  UNION ALL SELECT pid FROM known_mails WHERE mail_account_id = @accountId AND message_id = @identity`

/** A queued write for any copy changes what all copies will report; until then the local tags lead. */
export function queueOwesMessage(message: MessageRef): boolean {
  const anyCopyIsOwed = () => {
    const pending = pendingFlagPids()
    if (pending.size === 0) return false
    return prepared<{ pid: number }>(db, ROWS_OF_MESSAGE)
      .all(message)
      .some(({ pid }) => pending.has(pid))
  }
  return guarded(UNREADABLE, anyCopyIsOwed, true)
}
