import { withImapClient } from '#main/connections/withImapClient.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'
import { endSnooze, noteWakeUpBegun, settleMoveIn } from '#main/localCopy/mails/snoozeRows.ts'
import { type QueuedAction, SNOOZE_RECONCILIATION_ACTION } from '#main/localCopy/queue/actionTypes.ts'
import { idOf, listIn, sourcePathAt } from '#main/localCopy/queue/payloads.ts'
import {
  failAction,
  findSnoozeLinkedToAction,
  readAction,
  rewriteAction,
} from '#main/localCopy/queue/queueRows.ts'
import { clearReplayUidOverridesForAction } from '#main/localCopy/queue/uidHandover.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { noteTagsTakenOff } from '#main/tags/keywords/tagsTakenOff.ts'
import { endAction, PREDECESSOR_DISCARDED, PREDECESSOR_RESOLVED } from '../endings/endAction.ts'
import type { RowChanges } from '../endings/rowChanges.ts'
import { dropMovedGhostRows, placeMovedRow, rowHoldingUid } from '../MovedRowPlacement.ts'
import { emptyReplayResult, type Landed } from '../replay/replayResult.ts'
import {
  IN_NEITHER,
  inspectSnoozeLocation,
  MOVE_RESOLVED_EXTERNALLY,
  RECONCILIATION_UNRESOLVED,
} from '../snoozeLocation.ts'
import { syncSince } from './awaitedSyncs.ts'
import { completeActionWithUidHandover } from './completeAction.ts'

// When the move of a snoozed mail ends in doubt, a guess does harm either way. So the action becomes a check of
// which folder holds the mail; only then is the snooze confirmed, moved after all, or taken back.

export function asLocationCheck(move: QueuedAction): QueuedAction {
  const { payload } = move
  return {
    ...move,
    action_type: SNOOZE_RECONCILIATION_ACTION,
    payload: {
      mailPids: listIn(payload.mailPids),
      original_mailbox_path: sourcePathAt(payload, 0),
      target_mailbox_path: String(payload.target_mailbox_path ?? ''),
      message_ids: listIn(payload.message_ids),
    },
  }
}

/** False when no snooze waits for the move. The check waits for the user, and drags nothing along meanwhile. */
export function convertMoveToReconciliation(move: QueuedAction, reason: string): boolean {
  if (!findSnoozeLinkedToAction(db, move.id)) return false
  rewriteAction(db, asLocationCheck(move), `${RECONCILIATION_UNRESOLVED}: ${reason}`)
  broadcast('snooze-state-changed')
  return true
}

export function markReconciliationUnresolved(actionId: number, reason: string): void {
  console.warn(`[OfflineQueue] reconciliation ${actionId} undecided: ${reason}`)
  failAction(db, actionId, `${RECONCILIATION_UNRESOLVED}: ${reason}`)
  broadcast('snooze-state-changed')
}

/** Runs a claimed check. "moves-again": it has become a move, which the next run sends. */
export async function resolveSnoozeReconciliation(
  action: QueuedAction,
): Promise<'settled' | 'moves-again' | 'undecided'> {
  const { id, mail_account_id: accountId, payload } = action
  const location = await withImapClient(
    accountId,
    client => inspectSnoozeLocation(client, payload),
    () => inspectSnoozeLocation(null, payload),
  )
  const mailPid = idOf(listIn(payload.mailPids)[0])
  const originPath = String(payload.original_mailbox_path)

  if (location.kind === 'confirmed') {
    const landed = { uid: location.targetUid, uidValidity: location.targetUidValidity ?? 0 }
    // After a crash during an online move the row still lies in the origin, and must follow the mail.
    const row = prepared<{ uid: number }>(db, 'SELECT uid FROM mails WHERE pid = ?').get(mailPid)
    const source = { accountId, mailboxPath: originPath, uid: row?.uid ?? 0 }
    const moved = mailPid
      ? [{ accountId, mailPid, mailboxPath: String(payload.target_mailbox_path), ...landed, source }]
      : []
    await completeActionWithUidHandover(action, { ...emptyReplayResult(), moved })
    console.info(`[OfflineQueue] reconciliation ${id}: target confirmed, snooze settled`)
    return 'settled'
  }
  if (location.kind !== 'source-confirmed') {
    markReconciliationUnresolved(id, location.reason)
    return 'undecided'
  }

  const inOrigin = { uid: location.sourceUid, uidValidity: location.sourceUidValidity ?? 0 }
  if (payload.intent === 'discard' || payload.intent === 'wake') {
    const snoozeId = findSnoozeLinkedToAction(db, id)
    const andThen = (changes: RowChanges) => {
      if (payload.intent === 'wake' && snoozeId) leaveToWakeUp(snoozeId, changes)
      else deleteSnooze(snoozeId, changes)
      putBack(accountId, mailPid, originPath, inOrigin, changes)
    }
    await endAction(action, { reason: PREDECESSOR_DISCARDED, andThen })
    console.info(`[OfflineQueue] reconciliation ${id}: origin confirmed, snooze compensated`)
    return 'settled'
  }
  moveAfterAll(action, mailPid, inOrigin)
  console.info(
    `[OfflineQueue] reconciliation ${id}: source confirmed at uid ${inOrigin.uid}, restored as a move`,
  )
  return 'moves-again'
}

/** The row and an earlier handover may hold a uid from before the folder was renumbered, and would win. */
function moveAfterAll({ id, payload }: QueuedAction, mailPid: number, { uid, uidValidity }: Landed): void {
  const move = {
    mailUids: [uid],
    mailPids: payload.mailPids,
    message_ids: payload.message_ids,
    current_mailbox_paths: [payload.original_mailbox_path],
    target_mailbox_path: payload.target_mailbox_path,
    ...(uidValidity > 0 && { mailUidValidities: [uidValidity] }),
  }
  db.transaction(() => {
    rewriteAction(db, { id, action_type: 'move_to_mailbox', payload: move })
    clearReplayUidOverridesForAction(db, id)
    prepared(db, 'UPDATE mails SET uid = ?, uid_validity = nullif(?, 0) WHERE pid = ?').run(
      uid,
      uidValidity,
      mailPid,
    )
  })()
  broadcast('snooze-state-changed')
}

/** Only a row that came after the move was queued tells where the mail has gone. */
const NOT_FOUND = `
    SELECT q.id AS actionId, s.id AS snoozeId, m.pid, m.mailbox_id AS mailboxId, m.mail_account_id AS accountId, (
      SELECT max(other.pid) FROM mails other
      WHERE other.mail_account_id = m.mail_account_id AND other.mail_identity = m.mail_identity
        AND other.pid > ifnull(q.newest_mail_pid, m.pid) AND other.uid > 0 AND other.mailbox_id <> m.mailbox_id
    ) AS holderPid
    FROM pending_actions q JOIN snoozed_mails s ON s.queued_move_action_id = q.id JOIN mails m ON m.pid = s.mail_pid
    WHERE q.action_type = '${SNOOZE_RECONCILIATION_ACTION}' AND q.status = 'failed'
      AND q.last_error IN (${[MOVE_RESOLVED_EXTERNALLY, IN_NEITHER].map(reason => `'${RECONCILIATION_UNRESOLVED}: ${reason}'`).join()})`

/**
 * Another device may have moved or deleted a mail before its snooze reached the server. Once a sync has found it elsewhere,
 * or nowhere, the snooze is over, and no row claims any more that the mail is in the Snoozed folder.
 */
export async function endSnoozesOfMailsElsewhere(runQueue: () => unknown): Promise<void> {
  interface Found {
    actionId: number
    snoozeId: number
    pid: number
    mailboxId: string
    accountId: number
    holderPid: number | null
  }
  for (const { actionId, snoozeId, accountId, holderPid, pid, mailboxId } of prepared<Found>(
    db,
    NOT_FOUND,
  ).all()) {
    const check = readAction(db, actionId)
    const from = parseMailboxId(mailboxId)
    if (!check || !from || (!holderPid && syncSince(check, runQueue) !== 'synced')) continue
    const andThen = (changes: RowChanges) => {
      deleteSnooze(snoozeId, changes)
      // A later move that ended with this one has just put the row back, into the Snoozed folder.
      const row = readPlace(pid)
      const holder = holderPid && readPlace(holderPid)
      if (row && holder) noteTagsTakenOff(row.flags, { pid: holderPid, accountId, ...holder })
      const ghost = row && { pid, ...row, holderPid: holderPid ?? undefined }
      if (!ghost || dropMovedGhostRows(db, accountId, [ghost]).length === 0) return
      changes.moved = changes.moved.filter(moved => moved.pid !== pid)
      changes.deleted.push({ pid, from })
    }
    await endAction(check, { reason: PREDECESSOR_RESOLVED, mode: null, andThen })
  }
}

export function deleteSnooze(snoozeId: number | null, changes: RowChanges): void {
  if (!snoozeId) return
  changes.isSnoozeChanged = endSnooze(snoozeId) || changes.isSnoozeChanged
}

/** The next run of the snooze job takes it for a wake-up that was cut off behind its move, and tells the user. */
function leaveToWakeUp(snoozeId: number, changes: RowChanges): void {
  settleMoveIn(snoozeId)
  noteWakeUpBegun(snoozeId)
  changes.isSnoozeChanged = true
}

function readPlace(pid: number) {
  const sql = 'SELECT mailbox_id AS mailboxId, uid, flags FROM mails WHERE pid = ?'
  return prepared<{ mailboxId: string; uid: number; flags: unknown }>(db, sql).get(pid)
}

function putBack(accountId: number, pid: number, path: string, found: Landed, changes: RowChanges): void {
  const row = readPlace(pid)
  const from = parseMailboxId(row?.mailboxId)
  if (!row || !from) return
  const to = { accountId, path }
  const mailboxId = mailboxIdOf(to)
  const holderPid = rowHoldingUid(db, accountId, mailboxId, found, pid)
  if (holderPid) {
    if (dropMovedGhostRows(db, accountId, [{ pid, ...row, holderPid }]).length > 0)
      changes.deleted.push({ pid, from })
  } else {
    placeMovedRow(db, { pid, mailboxId, mailboxPath: path, ...found })
    changes.moved.push({ pid, from, to, uid: found.uid })
  }
}
