import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import { guarded } from '#main/foundation/failures.ts'
import { newestComparedPid } from '#main/identity/knownMails.ts'
import type { QueueCounts } from '#main/queue/channels.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { PAYLOAD_START_SQL } from '#main/schema/tables/serverWork.ts'
import { isMailboxSwitchPending, mailboxSwitchedAt } from '../folders/MailboxSwitchPending.ts'
import { payloadNamesUids, stampUidGenerations } from '../folders/UidGenerationGuard.ts'
import {
  type ActionType,
  FLAG_WRITING_ACTION_TYPES,
  isOneOf,
  LABEL_ACTION_TYPES,
  type Payload,
  type QueuedAction,
  sqlListOf,
  TAG_ACTION_TYPES,
  UID_REWRITING_ACTION_TYPES,
} from './actionTypes.ts'
import { actionMailPids } from './PendingFlagActions.ts'
import { invalidateQueuedMovePidsForSync } from './PendingMoveActions.ts'
import { idOf, payloadUidPaths } from './payloads.ts'
import { deleteAction, readActions, readActionsBehindFor, readActionsFor } from './queueRows.ts'

/** Never before an older action: a clock that was set back must not turn a chain of moves around. */
const INSERT_ACTION = `
  INSERT INTO pending_actions (action_type, mail_account_id, payload, status, created_at, newest_mail_pid)
  VALUES (?, ?, ?, ?, max(?, (SELECT ifnull(max(created_at), 0) FROM pending_actions)),
    ifnull(?, (SELECT max(pid) FROM mails)))`

/**
 * Queues work for the server and returns the id of its row, or of an identical one that waits already. Throws on
 * a database error.
 */
export function enqueueAction(type: ActionType, accountId: number, given: object): number {
  const payload = { ...given } as Payload
  const text = textOfPayload(accountId, payload)
  const duplicate = findDuplicate(type, accountId, text)
  if (duplicate) return duplicate.id

  const id = Number(
    prepared(db, INSERT_ACTION).run(...valuesOf(type, accountId, text, 'pending')).lastInsertRowid,
  )
  if (isOneOf(UID_REWRITING_ACTION_TYPES, type)) invalidateQueuedMovePidsForSync()
  if (isOneOf(TAG_ACTION_TYPES, type)) {
    guarded('[OfflineQueue] could not withdraw contradicted actions:', () => {
      const opposite = type === 'add_tag' ? 'remove_tag' : 'add_tag'
      const isWaiting = `action_type = '${opposite}' AND status = 'pending'`
      const waiting = readActionsFor(db, [idOf(payload.mail_pid)], isWaiting)
      withdrawUnstartedRows(waiting.filter(action => isSameTag(action.payload, payload)))
    })
  }
  broadcastQueueStatus()
  return id
}

/** Of an action that belongs to an earlier change: the mail rows that came since are younger than it, too. */
export function setNewestPidOfAction(id: number, newestPid: number | null): void {
  prepared(db, 'UPDATE pending_actions SET newest_mail_pid = ? WHERE id = ?').run(newestPid, id)
}

/** Queues work that its caller has begun, as `enqueueAction` and `WorkInProgress` do, in a transaction of the caller's. */
export function insertClaimedAction(type: ActionType, accountId: number, payload: object): Statement {
  const text = textOfPayload(accountId, { ...payload } as Payload)
  return { sql: INSERT_ACTION, params: valuesOf(type, accountId, text, 'processing') }
}

function valuesOf(type: ActionType, accountId: number, payload: string, status: QueuedAction['status']) {
  // The user may mark a mail where another device has just taken it away: its new row is there before the mark.
  const newestPid = isOneOf(FLAG_WRITING_ACTION_TYPES, type) ? newestComparedPid(accountId) : null
  // Nor before the switch to another mailbox, or it would pass for an action on the one before.
  const createdAt = Math.max(Date.now(), mailboxSwitchedAt(accountId) + 1)
  return [type, accountId, payload, status, createdAt, newestPid]
}

function textOfPayload(accountId: number, payload: Payload): string {
  if (
    payloadNamesUids(payload) &&
    payloadUidPaths(payload).some(path => isMailboxSwitchPending(accountId, path))
  )
    payload.uids_of_old_mailbox = true
  return JSON.stringify(stampUidGenerations(db, payload))
}

// The pluses keep the planner off the indexes that would lead it through the whole queue.

/** Not when something else was queued for its mails since: there, back and there again are three moves. */
function findDuplicate(type: ActionType, accountId: number, text: string): QueuedAction | undefined {
  if (isOneOf(LABEL_ACTION_TYPES, type)) return undefined
  const condition = `action_type = ? AND ${PAYLOAD_START_SQL} = substr(?, 1, 120) AND payload = ?
    AND +mail_account_id = ? AND +status = 'pending'`
  const same = readActions(db, condition, type, text, text, accountId).at(-1)
  if (!same) return undefined
  const others = readActionsBehindFor(db, same, actionMailPids(same.payload)).filter(
    later => later.action_type !== type || JSON.stringify(later.payload) !== text,
  )
  return others.length > 0 ? undefined : same
}

/** Rows of earlier versions have no tag id. */
function isSameTag(a: Payload, b: Payload): boolean {
  if (a.tag_id && b.tag_id) return a.tag_id === b.tag_id
  return Boolean(a.tag_name) && a.tag_name === b.tag_name
}

/** Takes out actions that were just read as pending or failed. Unlike a discard it fails nothing behind them. */
export function withdrawUnstartedRows(actions: readonly QueuedAction[]): void {
  if (actions.length === 0) return
  db.transaction(() => {
    for (const { id } of actions) deleteAction(db, id)
  })()
}

/** Whether the account has a label action to wait for, among all or those before `beforeId`. In doubt it has. */
export function hasUnfinishedLabelAction(accountId: number, beforeId = Number.MAX_SAFE_INTEGER): boolean {
  const condition = `mail_account_id = ? AND id < ? AND action_type IN (${sqlListOf(LABEL_ACTION_TYPES)})`
  const read = () => readActions(db, condition, accountId, beforeId).length > 0
  return guarded('[OfflineQueue] could not read the queued label actions:', read, true)
}

export function getQueueCounts(): QueueCounts {
  return prepared<QueueCounts>(
    db,
    `
    SELECT count(*) FILTER (WHERE status = 'pending') AS pendingCount,
      count(*) FILTER (WHERE status = 'failed') AS failedCount
    FROM pending_actions
  `,
  ).get()!
}

/** After each the windows read the queue's first actions again, and a change of many mails takes many turns. */
const ANNOUNCED_EVERY_MS = 500

let isAnnouncing = false
let announcedAt = Number.NEGATIVE_INFINITY

/** Once for all that a turn has changed, and after its transactions. */
export function broadcastQueueStatus(): void {
  if (isAnnouncing) return
  isAnnouncing = true
  const announce = () => {
    isAnnouncing = false
    announcedAt = performance.now()
    if (!db?.open) return
    guarded('[OfflineQueue] could not announce its state:', () =>
      broadcast('offline-queue:changed', getQueueCounts()),
    )
  }
  const early = announcedAt + ANNOUNCED_EVERY_MS - performance.now()
  if (early > 0) setTimeout(announce, early).unref()
  else setImmediate(announce)
}
