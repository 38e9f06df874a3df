import type { Connection } from '#main/database/connection.ts'
import { uidValidityOf } from '../folders/UidGenerationGuard.ts'
import type { QueuedAction } from './actionTypes.ts'
import { idOf, listIn } from './payloads.ts'
import { readActions } from './queueRows.ts'
import { extractUidReplayTargets, type ReplayTarget } from './uidHandover.ts'

// A move can land its mail in the target and fail to delete it in the source. A queued delete finishes it.

/**
 * Null without a usable uid. It names no pids: their rows are in the target by now, under other uids. `carrierPids` are
 * these rows, for mails that have left Gmail and are to go to its trash.
 */
export function sourceCopiesDeletePayload(
  mailboxPath: string,
  uids: readonly number[],
  uidValidities: readonly unknown[] = [],
  carrierPids?: readonly number[],
) {
  const copies = uids
    .map((uid, index) => ({
      uid,
      generation: uidValidityOf(uidValidities[index]),
      carrierPid: carrierPids?.[index] ?? 0,
    }))
    .filter(({ uid }) => uid > 0)
  if (copies.length === 0) return null
  return {
    mailUids: copies.map(copy => copy.uid),
    mailPids: [],
    mailbox_path: mailboxPath,
    mailUidValidities: copies.map(copy => copy.generation),
    ...(carrierPids && { to_trash: copies.map(copy => copy.carrierPid) }),
  }
}

/**
 * A Gmail message lies under each of its labels, and goes to another account as one mail. The move names one of these
 * places; the others stand here, parallel to its mails, and are deleted once the mail has landed.
 */
export function gmailCopiesField(
  copies: readonly (readonly { path: string; uid: number; uidValidity: number }[])[],
) {
  if (copies.every(places => places.length === 0)) return undefined
  return {
    gmail_copies: copies.map(places => places.map(({ path, uid, uidValidity }) => [path, uid, uidValidity])),
  }
}

export function gmailCopiesOf(
  { payload }: Pick<QueuedAction, 'payload'>,
  mail: ReplayTarget,
): ReplayTarget[] {
  return listIn(listIn(payload.gmail_copies)[mail.index]).map(place => {
    const [path, uid, uidValidity] = listIn(place)
    return { ...mail, mailboxPath: String(path), uid: idOf(uid), uidValidity: uidValidityOf(uidValidity) }
  })
}

const WAITS_IN_ACCOUNT = `mail_account_id = ? AND status <> 'failed'`

/** The copies that the sync must not fetch. Behind a failed delete the copy stays on the server, and is shown. */
export function queuedSourceCopyUids(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  uidValidity: unknown,
): Set<number> {
  const generation = uidValidityOf(uidValidity)
  const deletes = readActions(db, `action_type = 'delete' AND ${WAITS_IN_ACCOUNT}`, accountId).filter(
    ({ payload }) => Array.isArray(payload.mailPids) && payload.mailPids.length === 0,
  )
  const isMoveWithCopies = `action_type = 'move_to_mailbox' AND instr(payload, '"gmail_copies"') > 0`
  const moves = readActions(db, `${isMoveWithCopies} AND ${WAITS_IN_ACCOUNT}`, accountId)
  const copies = moves.flatMap(move =>
    extractUidReplayTargets(move).flatMap(mail => gmailCopiesOf(move, mail)),
  )
  return new Set(
    [...deletes.flatMap(extractUidReplayTargets), ...copies]
      .filter(copy => copy.uid > 0 && copy.mailboxPath === mailboxPath)
      .filter(copy => !generation || !copy.uidValidity || copy.uidValidity === generation)
      .map(copy => copy.uid),
  )
}
