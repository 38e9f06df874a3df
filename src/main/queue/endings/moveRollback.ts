import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { MailboxAddress } from '#main/foundation/mailboxIds.ts'
import { isFallbackMessageId, withDupUidSuffix } from '#main/identity/storedId.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { mailboxSwitchedAt } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { payloadNamesUids } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'
import { isOneOf, QUEUED_MOVE_TYPES, type QueuedAction } from '#main/localCopy/queue/actionTypes.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { actionMailPids } from '#main/localCopy/queue/PendingFlagActions.ts'
import { crossAccountTargetOf } from '#main/localCopy/queue/payloads.ts'
import {
  extractUidReplayTargets,
  placeOf,
  type ReplayTarget,
  type UidTransition,
} from '#main/localCopy/queue/uidHandover.ts'
import { debtsOf } from '#main/owed/debts.ts'
import {
  collectQueuedMoveHistory,
  dropQueuedMoveHistory,
  historyFromPayload,
} from '#main/threads/MoveHistory.ts'
import {
  carryIdentityMetadata,
  releaseIdentityMetadata,
  replaceIdentityMetadata,
} from '../IdentityMetadataCarry.ts'
import { dropMovedGhostRows, rowNamed } from '../MovedRowPlacement.ts'
import { keepApartInAccount } from '../namesApart.ts'
import { releaseUid } from '../run/placeReplayedRows.ts'
import type { RowChanges } from './rowChanges.ts'

// A queued move has put its rows into the target, under their uids in the source. When it ends without reaching the
// server they are stranded: the target may give those numbers to other mails, and nothing protects them any more.

export type RollbackMode = 'restore' | 'keep-local-copy' | 'drop'

export interface EndedMove {
  action: QueuedAction
  mode: RollbackMode
}

interface StrandedRow {
  pid: number
  uid: number
  uid_validity: number | null
  mailbox_id: string
  identity: string | null
}

/** One row on its way back. */
interface Stranded {
  row: StrandedRow
  at: MailboxAddress
  /** Where the server still has the mail. */
  source: ReplayTarget
  move: EndedMove
}

/** Null for an action that is no move. */
export function targetOfMove({ action_type, mail_account_id, payload }: QueuedAction): MailboxAddress | null {
  const path = payload.target_mailbox_path
  if (!isOneOf(QUEUED_MOVE_TYPES, action_type) || typeof path !== 'string' || path === '') return null
  return { accountId: crossAccountTargetOf(payload, mail_account_id) ?? mail_account_id, path }
}

export function usualRollbackMode({ payload, mail_account_id }: QueuedAction): RollbackMode {
  const other = crossAccountTargetOf(payload, mail_account_id)
  return other && isLocalMailAccount(other) ? 'keep-local-copy' : 'restore'
}

/** Uids of a mailbox that the account was pointed away from; the new one may report the same UIDVALIDITY. */
export function namesOldMailboxUids({ payload, created_at, mail_account_id }: QueuedAction): boolean {
  const switchedAt = mailboxSwitchedAt(mail_account_id)
  return (
    payloadNamesUids(payload) &&
    (payload.uids_of_old_mailbox === true || (switchedAt > 0 && created_at <= switchedAt))
  )
}

/**
 * Puts right the rows of moves that have just ended, given in the queue's order, and removes their history. The
 * earliest move of a mail decides where its row goes. `handovers` are the uids that earlier moves left for them.
 * Run it in a transaction.
 */
export function rollBackEndedMoves(
  ended: readonly EndedMove[],
  handovers: readonly UidTransition[],
  changes: RowChanges,
): void {
  const moves = ended.flatMap(move => {
    const target = targetOfMove(move.action)
    return target ? [{ ...move, target, pids: new Set(actionMailPids(move.action.payload)) }] : []
  })
  if (moves.length === 0) return
  const history = collectQueuedMoveHistory(
    db,
    moves.map(({ action, target, pids }) => ({
      createdAt: action.created_at,
      targetPath: target.path,
      pids: [...pids],
      historyActionId: historyFromPayload(action.payload)?.actionId ?? null,
    })),
  )
  const handedOver = new Map(handovers.map(handover => [placeOf(handover), handover]))
  const stillMoving = pidsWithUnfinishedMoves(
    db,
    moves.flatMap(({ pids }) => [...pids]),
  )
  const rowOf = prepared<StrandedRow>(
    db,
    'SELECT pid, uid, uid_validity, mailbox_id, mail_identity AS identity FROM mails WHERE pid = ?',
  )

  const handled = new Set<number>()
  const rolledBack: number[] = []
  for (const move of moves) {
    for (const mail of extractUidReplayTargets(move.action)) {
      const row = handled.has(mail.mailPid) ? undefined : rowOf.get(mail.mailPid)
      handled.add(mail.mailPid)
      if (row?.uid !== mail.uid || mail.mailboxPath === '') continue
      // It may have gone on into the target of a later move.
      const at = moves.find(
        ({ target, pids }) => pids.has(row.pid) && mailboxIdOf(target) === row.mailbox_id,
      )?.target
      if (!at) continue
      const source = { ...mail, uidValidity: row.uid_validity ?? 0, ...handedOver.get(placeOf(mail)) }
      rollBackRow({ row, at, source, move }, stillMoving.has(row.pid), changes)
      rolledBack.push(row.pid)
    }
  }
  dropQueuedMoveHistory(db, history, rolledBack)
}

function rollBackRow(stranded: Stranded, isStillMoving: boolean, changes: RowChanges): void {
  const { row, at, source, move } = stranded
  // Another mail with its Message-ID may have arrived in the account that it left.
  const home = mailboxIdOf({ accountId: source.accountId, path: source.mailboxPath })
  row.identity = keepApartInAccount(db, row.pid, source.accountId, home)
  const identities = [row.identity]
  const wasCarried =
    move.action.payload.metadata_carried === true && at.accountId === targetOfMove(move.action)?.accountId

  if (move.mode === 'keep-local-copy') {
    prepared(db, 'UPDATE mails SET uid = NULL, uid_validity = NULL WHERE pid = ?').run(row.pid)
    changes.kept.push(row.pid)
    if (!wasCarried) carryIdentityMetadata(db, source.accountId, at.accountId, identities)
    return
  }

  const changesAccount = at.accountId !== source.accountId
  const carryBack = wasCarried ? replaceIdentityMetadata : carryIdentityMetadata
  if (changesAccount && move.mode !== 'drop') carryBack(db, at.accountId, source.accountId, identities)
  if (move.mode === 'drop' || !restoreRow(stranded, isStillMoving, changes)) {
    const ghost = { pid: row.pid, mailboxId: row.mailbox_id, uid: row.uid }
    // A draft with a newer text than the server's stays, and goes up from here.
    if (move.mode === 'restore' && debtsOf({ pids: [row.pid] }, ['draft']).length > 0) {
      releaseUid(row.pid, row.mailbox_id)
    } else {
      dropMovedGhostRows(db, at.accountId, [ghost], new Set())
      changes.deleted.push({ pid: row.pid, from: at })
    }
  }
  if (changesAccount) releaseIdentityMetadata(db, at.accountId, identities)
}

/** False when the source folder is gone, or has a row for this very mail already. */
function restoreRow(
  { row, at, source, move }: Stranded,
  isStillMoving: boolean,
  changes: RowChanges,
): boolean {
  const to = { accountId: source.accountId, path: source.mailboxPath }
  const mailboxId = mailboxIdOf(to)
  const folder = prepared<{ uid_validity: number | null }>(
    db,
    'SELECT uid_validity FROM mailboxes WHERE id = ?',
  ).get(mailboxId)
  if (!folder) return false
  const twin = rowNamed(db, to.accountId, mailboxId, row.identity, row.pid)
  const isMadeUp = isFallbackMessageId(row.identity)
  const uidReleased = namesOldMailboxUids(move.action)
  const uid = uidReleased ? 0 : source.uid
  const generation = source.uidValidity || (uidReleased && folder.uid_validity) || null

  if (uidReleased) {
    // Only its Message-ID can find the mail in the new mailbox.
    if (twin || isMadeUp || !generation) return false
  } else if (!isStillMoving) {
    const wasFetchedAgain = prepared(
      db,
      `
      SELECT 1 FROM mails WHERE mailbox_id = ? AND uid = ? AND +mail_identity = ? AND pid <> ?
    `,
    ).get(mailboxId, uid, row.identity, row.pid)
    const isRenumberedTwin = twin && !isMadeUp && twin.uid_validity !== generation
    if (wasFetchedAgain || isRenumberedTwin) return false
  }

  const { changes: restored } = prepared(
    db,
    `
    UPDATE OR IGNORE mails SET mail_account_id = @accountId, mailbox_id = @mailboxId, message_id = @messageId,
      uid = @uid, uid_validity = @generation
    WHERE pid = @pid
  `,
  ).run({
    pid: row.pid,
    accountId: to.accountId,
    mailboxId,
    messageId: twin ? withDupUidSuffix(row.identity!, uid) : row.identity,
    uid,
    generation,
  })
  if (restored > 0) changes.moved.push({ pid: row.pid, from: at, to, uidReleased })
  return restored > 0
}
