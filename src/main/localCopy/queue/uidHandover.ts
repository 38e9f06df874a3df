import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { isNonRetryableError } from '#main/foundation/mails/queueErrors.ts'
import {
  listOf,
  payloadUidGenerationsWellFormed,
  payloadUidValidity,
  shapeOf,
} from '../folders/UidGenerationGuard.ts'
import {
  BULK_UID_ACTION_TYPES,
  FLAG_WRITING_ACTION_TYPES,
  isOneOf,
  type QueuedAction,
} from './actionTypes.ts'
import { pidsWithUnfinishedMoves } from './movingMails.ts'
import { idOf, sourcePathAt } from './payloads.ts'
import { readActionsBehindFor } from './queueRows.ts'

// An action names its mails by the uids that its writer read. When an earlier action moves a mail, the new uid is
// handed to the actions that need a uid of that mail in that folder (table `replay_uid_overrides`).

/** Where a mail is on the server. A generation of 0 is unknown. */
export interface UidTransition {
  accountId: number
  mailPid: number
  mailboxPath: string
  uid: number
  uidValidity: number
}

/** One mail of an action; `mailPid` is 0 where the payload names only a uid. */
export interface ReplayTarget extends UidTransition {
  /** In the lists of the payload. */
  index: number
}

type Action = Pick<QueuedAction, 'id' | 'mail_account_id' | 'payload'>

/** The mails as the payload names them. */
export function extractUidReplayTargets({ mail_account_id: accountId, payload }: Action): ReplayTarget[] {
  const shape = shapeOf(payload)
  if (!shape) return []
  const pids = listOf(payload[shape.pids], shape.list)
  return listOf(payload[shape.uids], shape.list).map((uid, index) => ({
    index,
    accountId,
    mailPid: idOf(pids[index]),
    mailboxPath: sourcePathAt(payload, index),
    uid: idOf(uid),
    uidValidity: payloadUidValidity(payload, index),
  }))
}

/**
 * The `last_error` for a bulk action that must not be sent, or null. Uids without pids are not repaired from
 * local rows: losing a read mark weighs less than touching somebody else's mail.
 */
export function bulkPayloadFault({ action_type, payload }: QueuedAction): string | null {
  if (!isOneOf(BULK_UID_ACTION_TYPES, action_type)) return null
  const { mail_uids: uids, mailPids: pids } = payload
  if (Array.isArray(uids) && uids.length === 0) return null
  if (Array.isArray(uids) && pids === undefined) return 'migration:missing-mail-pids'
  const isValid =
    Array.isArray(uids) &&
    Array.isArray(pids) &&
    uids.length === pids.length &&
    [...uids, ...pids].every(idOf) &&
    payloadUidGenerationsWellFormed(payload)
  return isValid ? null : 'migration:invalid-bulk-payload'
}

/**
 * The mails of an action with the uids to send: the one handed over, else that of the mail's row, else the
 * payload's. The row counts only in the action's folder or while it runs ahead of a queued move: anywhere else its
 * uid names another mail. Mails without a uid are left out, but for those of `forgetUids`.
 */
export function resolveReplayUids(db: Connection, action: Action): ReplayTarget[] {
  const targets = extractUidReplayTargets(action)
  const movingPids = pidsWithUnfinishedMoves(
    db,
    targets.map(target => target.mailPid),
  )
  const handedOver = new Map(handoversOf(db, action.id).map(handover => [placeOf(handover), handover]))
  const rowOf = prepared<Pick<UidTransition, 'uid' | 'uidValidity'>>(
    db,
    `
    SELECT uid, ifnull(uid_validity, 0) AS uidValidity FROM mails
    WHERE pid = @mailPid AND +mail_account_id = @accountId AND +uid > 0
      AND (@isMoving OR +mailbox_id = mail_account_id || '-' || @mailboxPath)
  `,
  )
  return targets
    .map(target => {
      const isMoving = Number(movingPids.has(target.mailPid))
      return { ...target, ...(handedOver.get(placeOf(target)) ?? rowOf.get({ ...target, isMoving })) }
    })
    .filter(target => target.uid > 0 || handedOver.has(placeOf(target)))
}

const HANDOVERS = `
  SELECT action_id AS actionId, mail_account_id AS accountId, mail_pid AS mailPid, mailbox_path AS mailboxPath, uid,
    ifnull(uid_validity, 0) AS uidValidity
  FROM replay_uid_overrides`

export function handoversOf(db: Connection, actionId: number): UidTransition[] {
  return prepared<Handover>(db, `${HANDOVERS} WHERE action_id = ?`)
    .all(actionId)
    .map(({ actionId: _, ...handover }) => handover)
}

interface Handover extends UidTransition {
  actionId: number
}

/** Of every action. */
export function allHandovers(db: Connection): Handover[] {
  return prepared<Handover>(db, HANDOVERS).all()
}

const BIND = `
  INSERT OR REPLACE INTO replay_uid_overrides (action_id, mail_account_id, mail_pid, mailbox_path, uid, uid_validity)
  VALUES (@actionId, @accountId, @mailPid, @mailboxPath, @uid, nullif(@uidValidity, 0))`

/**
 * Binds each uid to the actions behind `from` that will use it, up to the one that takes the mail out of that folder.
 * Their status does not matter: one that failed, waits or is discarded needs it just as well. Run it in the
 * transaction that ends `from`.
 */
export function handOver(db: Connection, from: QueuedAction, transitions: readonly UidTransition[]): void {
  if (transitions.length === 0) return
  const open = new Map(transitions.map(transition => [placeOf(transition), transition]))
  const bind = prepared(db, BIND)
  const pids = transitions.map(transition => transition.mailPid)
  for (const action of readActionsBehindFor(db, from, pids)) {
    if (isNonRetryableError(action.last_error) || bulkPayloadFault(action)) continue
    for (const place of extractUidReplayTargets(action).map(placeOf)) {
      const transition = open.get(place)
      if (transition) bind.run({ ...transition, actionId: action.id })
      if (!isOneOf(FLAG_WRITING_ACTION_TYPES, action.action_type)) open.delete(place)
    }
  }
}

/**
 * For a change whose mails another device has taken to where only a sync can find them: the payload's uids could name other
 * mails by now, so 0 is handed over.
 */
export function forgetUids(db: Connection, action: QueuedAction, pids: ReadonlySet<number>): void {
  for (const target of extractUidReplayTargets(action))
    if (pids.has(target.mailPid))
      prepared(db, BIND).run({ ...target, uid: 0, uidValidity: 0, actionId: action.id })
}

export function clearReplayUidOverridesForAction(db: Connection, actionId: number): void {
  prepared(db, 'DELETE FROM replay_uid_overrides WHERE action_id = ?').run(actionId)
}

export function clearReplayUidOverridesOfMails(
  db: Connection,
  actionId: number,
  pids: readonly number[],
): void {
  const sql =
    'DELETE FROM replay_uid_overrides WHERE action_id = ? AND mail_pid IN (SELECT value FROM json_each(?))'
  prepared(db, sql).run(actionId, JSON.stringify(pids))
}

/** The key of a mail in a folder. */
export function placeOf({ accountId, mailPid, mailboxPath }: UidTransition): string {
  return `${accountId}:${mailPid}:${mailboxPath}`
}
