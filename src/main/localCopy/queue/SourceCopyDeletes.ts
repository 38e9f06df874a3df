import type { Connection } from '#main/database/connection.ts'
import { uidValidityOf } from '../folders/UidGenerationGuard.ts'
import { readActions } from './queueRows.ts'
import { extractUidReplayTargets } from './uidHandover.ts'

// A move can land its mail in the target and fail to delete it in the source. A queued delete finishes it.

/** Null without a usable uid. It names no pids: their rows are in the target by now, under other uids. */
export function sourceCopiesDeletePayload(
  mailboxPath: string,
  uids: readonly number[],
  uidValidities: readonly unknown[] = [],
) {
  const copies = uids
    .map((uid, index) => ({ uid, generation: uidValidityOf(uidValidities[index]) }))
    .filter(({ uid }) => uid > 0)
  if (copies.length === 0) return null
  return {
    mailUids: copies.map(copy => copy.uid),
    mailPids: [],
    mailbox_path: mailboxPath,
    mailUidValidities: copies.map(copy => copy.generation),
  }
}

/** The copies that the sync must not fetch. Behind a failed delete the copy stays on the server, and is shown. */
export function queuedSourceCopyUids(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  uidValidity: unknown,
): Set<number> {
  const generation = uidValidityOf(uidValidity)
  return new Set(
    readActions(db, `action_type = 'delete' AND mail_account_id = ? AND status <> 'failed'`, accountId)
      .filter(({ payload }) => Array.isArray(payload.mailPids) && payload.mailPids.length === 0)
      .flatMap(extractUidReplayTargets)
      .filter(copy => copy.uid > 0 && copy.mailboxPath === mailboxPath)
      .filter(copy => !generation || !copy.uidValidity || copy.uidValidity === generation)
      .map(copy => copy.uid),
  )
}
