import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isSqliteBusyError } from '#main/database/sqliteTransactions.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import type { MailboxAddress } from '#main/foundation/mailboxIds.ts'
import { forgetModseq } from '#main/localCopy/folders/MailboxState.ts'
import { RELEASE_UID } from '#main/localCopy/folders/releasedUids.ts'
import { mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'
import type { QueuedAction } from '#main/localCopy/queue/actionTypes.ts'
import { hasUnfinishedMoveForPid, pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { targetsOfQueuedMoves } from '#main/localCopy/queue/PendingMoveActions.ts'
import { historyEventFields, historyFromPayload, newHistoryActionId } from '#main/threads/MoveHistory.ts'
import { writeMailHistoryEvents } from '#main/threads/ThreadEventDAO.ts'
import type { RowChanges } from '../endings/rowChanges.ts'
import { dropMovedGhostRows, placeMovedRow, rowHoldingUid } from '../MovedRowPlacement.ts'
import type { ReplayedMail } from '../replay/replayResult.ts'

// What a replayed move means for the local rows. A uid is written only into a row that lies in its folder.

/** A mail whose row had stayed in the source, and moves in the app only now. */
interface Arrival {
  pid: number
  threadId: string | null
  from: MailboxAddress
  to: MailboxAddress
}

export interface Placing {
  changes: RowChanges
  arrivals: Arrival[]
  staleAccounts: Set<number>
}

interface Row {
  mailbox_id: string
  uid: number
  thread_id: string | null
}

/** What one server calls its mails means nothing on another. */
const FORGET_SERVER_ID = 'UPDATE mails SET server_id = NULL, server_id_kind = NULL WHERE pid = ?'

/** Run it in the transaction that ends the action, after the action has stopped naming these mails. */
export function placeReplayedRows(moved: readonly ReplayedMail[], placing: Placing): void {
  if (moved.length === 0) return
  // Until their turn comes, the rows of this very move hold numbers of the source folder.
  const ahead = new Set(moved.map(mail => mail.mailPid))
  const queuedTargets = new Set(
    targetsOfQueuedMoves(db, ahead).map(({ pid, ...target }) => `${pid} ${mailboxIdOf(target)}`),
  )
  const place = db.transaction((mail: ReplayedMail) => {
    // The mail goes on from here and comes back later, and the row lies here ahead of that.
    const isPassing = queuedTargets.has(`${mail.mailPid} ${mailboxIdOf({ ...mail, path: mail.mailboxPath })}`)
    placeRow(mail, isPassing, ahead, placing)
  })
  for (const mail of moved) {
    try {
      place(mail)
    } catch (error) {
      if (isSqliteBusyError(error)) throw error
      console.warn(
        `[OfflineQueue] row ${mail.mailPid} not given its uid ${mail.uid} in ${maskName(mail.mailboxPath)}, left for the sync:`,
        errorMessage(error),
      )
      if (!hasUnfinishedMoveForPid(db, mail.mailPid))
        releaseUid(mail.mailPid, mailboxIdOf({ accountId: mail.accountId, path: mail.mailboxPath }))
      placing.staleAccounts.add(mail.accountId)
    }
  }
}

/** The row lies in the target under a number of the source, which will be another mail's here. */
export function releaseUid(pid: number, targetId: string): void {
  prepared(db, `UPDATE mails SET ${RELEASE_UID} WHERE pid = ? AND mailbox_id = ?`).run(pid, targetId)
}

function placeRow(
  mail: ReplayedMail,
  isPassing: boolean,
  ahead: ReadonlySet<number>,
  placing: Placing,
): void {
  const { accountId, mailboxPath, uid, uidValidity, source } = mail
  const to = { accountId, path: mailboxPath }
  const from = { accountId: source.accountId, path: source.mailboxPath }
  const mailboxId = mailboxIdOf(to)
  const pid = mail.mailPid || pidUnderSourceUid(mail, mailboxId)
  const row = prepared<Row>(db, 'SELECT mailbox_id, uid, thread_id FROM mails WHERE pid = ?').get(pid)
  const holderPid = rowHoldingUid(db, accountId, mailboxId, { uid, uidValidity }, pid, ahead)
  const movingOn = pidsWithUnfinishedMoves(db, [pid])

  const isInTarget = row?.mailbox_id === mailboxId
  const hasStayed = !isInTarget && row?.mailbox_id === mailboxIdOf(from) && row.uid === source.uid
  // A later move has taken the row along, or will: that one gets the uid handed over.
  if (!row || isPassing || !(isInTarget || hasStayed) || (movingOn.has(pid) && (hasStayed || holderPid))) {
    if (holderPid || hasStayed) placing.staleAccounts.add(accountId)
    return
  }

  const target = { mailboxId, mailboxPath, uid, uidValidity, mailAccountId: accountId }
  if (holderPid) {
    // The sync was quicker. Its row stands for the mail from now on, and takes the plain Message-ID.
    const at = isInTarget ? to : from
    const ghost = { pid, mailboxId: row.mailbox_id, uid: row.uid, holderPid }
    if (dropMovedGhostRows(db, at.accountId, [ghost]).length === 0) {
      // A draft with a newer text than the server's goes up from here.
      releaseUid(pid, mailboxId)
      return
    }
    placeMovedRow(db, { ...target, pid: holderPid }, ahead)
    placing.changes.deleted.push({ pid, from: at })
  } else {
    placeMovedRow(db, { ...target, pid }, ahead)
    if (source.accountId !== accountId) {
      prepared(db, FORGET_SERVER_ID).run(pid)
      // Its flags came from the other account, and a sync may have passed its uid before the row had it.
      forgetModseq(mailboxId)
    }
    if (hasStayed) placing.changes.moved.push({ pid, from, to, uid })
  }
  if (hasStayed) placing.arrivals.push({ pid: holderPid ?? pid, threadId: row.thread_id, from, to })
}

/** For actions from before payloads had pids. The target's own mail of that number has the target's generation. */
function pidUnderSourceUid({ source, uidValidity }: ReplayedMail, mailboxId: string): number {
  const sql = 'SELECT pid FROM mails WHERE mailbox_id = ? AND uid = ? AND +uid_validity IS NOT ?'
  return prepared<{ pid: number }>(db, sql).get(mailboxId, source.uid, uidValidity)?.pid ?? 0
}

/** As an action of their own: the user saw these mails stay when the others moved. */
export function recordArrivedHistory(action: QueuedAction, arrivals: readonly Arrival[]): void {
  const history = historyFromPayload(action.payload)
  if (!history || arrivals.length === 0) return
  const hasEntry = prepared(
    db,
    `SELECT 1 FROM thread_events WHERE mail_pid = ? AND +action_id = ? AND +event_type = 'moved'`,
  )
  const actionId = newHistoryActionId()
  writeMailHistoryEvents(
    arrivals
      .filter(({ pid }) => !hasEntry.get(pid, history.actionId))
      .map(({ pid, threadId, from, to }) => ({
        mail_pid: pid,
        thread_id: threadId,
        event_type: 'moved',
        actor: history.actor,
        action_id: actionId,
        data: {
          from: from.path,
          to: to.path,
          from_account: from.accountId,
          to_account: to.accountId,
          ...historyEventFields(history),
        },
      })),
  )
}
