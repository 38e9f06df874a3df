import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Snooze } from '#main/triage/channels.ts'
import { copyElsewhereSql } from './otherAccounts.ts'
import {
  hasLeftSnoozedSql,
  isUnsettledSnoozeSql,
  ORPHANED_SNOOZED_MAIL_SQL,
  SNOOZED_FOLDER_IDS_SQL,
} from './SnoozeSql.ts'
import { correctSetAhead } from './setAhead.ts'

/**
 * The life of a row of `snoozed_mails`, which nobody else writes. It begins before its mail is moved into the Snoozed
 * folder, so that a crash leaves something to repair, and ends with the move back. Whoever moves, merges or deletes
 * rows of `mails` tells it in the same transaction.
 */

interface NewSnooze {
  pid: number
  accountId: number
  identity: string | null
  /** Where the mail lies now, and goes back to. */
  origin: string
  /** The mail lies in the Snoozed folder already. */
  isThere: boolean
  wake_at: number
  /** What is left out of these two stays as it was. */
  note?: string | null
  notify?: number
}

/** A copy that lies elsewhere has, or gets, a snooze of its own. */
const SNOOZE_OF_MAIL = `
  SELECT * FROM snoozed_mails s WHERE s.status = 'pending' AND iif(@isThere,
    s.mail_pid = @pid OR (s.mail_account_id = @accountId AND s.identity = @identity AND NOT EXISTS (
      SELECT 1 FROM mails WHERE pid = s.mail_pid AND mailbox_id IN (${SNOOZED_FOLDER_IDS_SQL}))),
    s.mail_pid = @pid AND ${isUnsettledSnoozeSql('s')})
  ORDER BY s.mail_pid IS @pid DESC LIMIT 1`

// With the failures of an earlier wake-up kept, the next start would wake the mail within a minute. By its creation a
// time that was set while the clock was ahead is known, and until the mail has moved in, which changes came after that.
const RESCHEDULE = `
  UPDATE snoozed_mails SET wake_at = @wake_at, created_at = iif(move_state = 'confirmed', @now, created_at), note = @note, notify = @notify, mail_pid = @pid,
    unsnooze_attempts = 0, wake_started_at = NULL
  WHERE id = @id`

/** What is over must not stand in the way of a new snooze, and what another copy waits for must not be taken over. */
const MAKE_ROOM = [
  `DELETE FROM snoozed_mails AS s WHERE s.status = 'pending'
    AND (s.mail_pid = @pid OR (s.mail_account_id = @accountId AND s.identity = @identity)) AND ${hasLeftSnoozedSql('s')}`,
  `UPDATE snoozed_mails SET mail_pid = NULL WHERE status = 'pending' AND mail_pid = @pid`,
]

// A second copy from the same folder is known by its row alone.
const INSERT = `
  INSERT INTO snoozed_mails (mail_pid, mail_account_id, original_mailbox_path, original_flags, wake_at, created_at,
    note, notify, identity, identity_kind, move_state)
  SELECT @pid, @accountId, @origin, (SELECT flags FROM mails WHERE pid = @pid), @wake_at, @now, @note, @notify,
    own.identity, iif(own.identity IS NULL, NULL, 'message-id'), iif(@isThere, 'confirmed', 'initializing')
  FROM (SELECT iif(EXISTS (
    SELECT 1 FROM snoozed_mails WHERE status = 'pending' AND mail_account_id = @accountId AND identity = @identity
      AND original_mailbox_path = @origin), NULL, @identity) AS identity) AS own`

// A wake-up of this device that was cut off still has to mark its mail.
const END_ELSEWHERE = `
  DELETE FROM snoozed_mails AS s
  WHERE s.mail_account_id = @accountId AND s.status = 'pending' AND s.move_state = 'confirmed' AND s.wake_started_at IS NULL
    AND EXISTS (
      SELECT 1 FROM mails WHERE mail_account_id = s.mail_account_id AND mail_identity = s.identity AND pid > @newestPid)
    AND ${hasLeftSnoozedSql('s')}`

/** `known`: the mail was snoozed already, and has only got another time. */
export function beginSnooze(snooze: NewSnooze): { id: number; known?: Snooze } {
  const values = { ...snooze, isThere: Number(snooze.isThere), now: Date.now() }
  return db.transaction(() => {
    const known = prepared<Snooze>(db, SNOOZE_OF_MAIL).get(values)
    const { note = known?.note ?? null, notify = known?.notify ?? 1 } = snooze
    if (known) {
      prepared(db, RESCHEDULE).run({ ...values, note, notify, id: known.id })
      return { id: known.id, known }
    }
    for (const sql of MAKE_ROOM) prepared(db, sql).run(values)
    return { id: Number(prepared(db, INSERT).run({ ...values, note, notify }).lastInsertRowid) }
  })()
}

/** The mail has moved into the Snoozed folder, or a queued action will move it. False when the snooze is gone. */
export function settleMoveIn(id: number, queuedActionId: number | null = null): boolean {
  const sql = `UPDATE snoozed_mails SET move_state = ?, queued_move_action_id = ? WHERE id = ? AND status = 'pending'`
  return prepared(db, sql).run(queuedActionId ? 'queued' : 'confirmed', queuedActionId, id).changes > 0
}

export function confirmQueuedSnooze(actionId: number): boolean {
  const sql = `UPDATE snoozed_mails SET move_state = 'confirmed', queued_move_action_id = NULL WHERE queued_move_action_id = ?`
  return prepared(db, sql).run(actionId).changes > 0
}

/** Leaves the mail where it is. False when there is no such open snooze. */
export function endSnooze(id: number): boolean {
  return prepared(db, `DELETE FROM snoozed_mails WHERE id = ? AND status = 'pending'`).run(id).changes > 0
}

/**
 * For mails that another device has brought back, and that have got rows above `newestPid` since: should it snooze them
 * again, they would come back at the old time.
 */
export function endSnoozesEndedElsewhere(accountId: number, newestPid: number): void {
  prepared(db, END_ELSEWHERE).run({ accountId, newestPid })
}

/** A sync may have replaced the mail's row. */
export function pointSnoozeAt(id: number, mailPid: number): void {
  prepared(db, 'UPDATE OR IGNORE snoozed_mails SET mail_pid = ? WHERE id = ?').run(mailPid, id)
}

export function noteWakeUpBegun(id: number): void {
  const sql = 'UPDATE snoozed_mails SET wake_started_at = coalesce(wake_started_at, ?) WHERE id = ?'
  prepared(db, sql).run(Date.now(), id)
}

export function postponeWakeUp(id: number, attempts: number, waitMs: number): void {
  const sql = 'UPDATE snoozed_mails SET unsnooze_attempts = ?, wake_at = ? WHERE id = ?'
  prepared(db, sql).run(attempts, Date.now() + waitMs, id)
}

/** Nothing wakes it any more; a mail in the Snoozed folder is an orphan from now on. */
export function giveSnoozeUp(id: number, status: 'repair_failed' | 'unsnooze_failed', attempts = 0): void {
  const sql = 'UPDATE snoozed_mails SET status = ?, unsnooze_attempts = ? WHERE id = ?'
  prepared(db, sql).run(status, attempts, id)
}

/** Once the clock has been set right. True when a snooze has got another time. */
export function correctWakeUpsSetAhead(): boolean {
  const isCorrected = correctSetAhead('snoozed_mails', 'wake_at')
  // No wake-up that failed waits for a day.
  const sql = `SELECT 1 FROM snoozed_mails WHERE status = 'pending' AND unsnooze_attempts > 0 AND wake_at > ?`
  const hasLateRetry = prepared(db, sql).get(Date.now() + 24 * 60 * 60_000) !== undefined
  return (hasLateRetry && pullWakeUpsForward(0) > 0) || isCorrected
}

/** For wake-ups that failed before the app was closed. Returns how many there are. */
export function pullWakeUpsForward(withinMs: number): number {
  const sql = `
    UPDATE snoozed_mails SET wake_at = @soon WHERE status = 'pending' AND unsnooze_attempts > 0 AND wake_at > @soon`
  return prepared(db, sql).run({ soon: Date.now() + withinMs }).changes
}

/** For `@ghost`, whose row of `mails` goes, and `@survivor`, which stands for the same mail. */
export const HAND_SNOOZE_OVER_SQL = `
  UPDATE snoozed_mails SET mail_pid = @survivor
  WHERE mail_pid = @ghost AND NOT EXISTS (SELECT 1 FROM snoozed_mails WHERE mail_pid = @survivor)`

/** Before rows of `mails` go. A snooze that stays finds its mail again by its identity. */
export function leaveSnoozedMailsSql(pids: string, snoozes: 'go' | 'stay'): string[] {
  const isOfMails = `mail_pid IN (${pids})`
  if (snoozes === 'go') return [`DELETE FROM snoozed_mails WHERE ${isOfMails}`]
  return [
    `DELETE FROM snoozed_mails WHERE identity IS NULL AND ${isOfMails}`,
    `UPDATE snoozed_mails SET mail_pid = NULL WHERE ${isOfMails}`,
  ]
}

/** Its mail lies in another account's Snoozed folder, too, where nothing would bring it back. */
const SNOOZE_HEIR = copyElsewhereSql('s', 'm.pid', ORPHANED_SNOOZED_MAIL_SQL)

export const HAND_SNOOZES_TO_OTHER_ACCOUNTS_SQL = `
  UPDATE OR IGNORE snoozed_mails AS s SET mail_pid = heir.pid, mail_account_id = heir.mail_account_id FROM mails AS heir
  WHERE s.mail_account_id = @accountId AND s.status = 'pending' AND s.move_state = 'confirmed' AND heir.pid = ${SNOOZE_HEIR}`

/** What the user loses with an account. */
export const SNOOZES_OF_ACCOUNT_ALONE_SQL = `
  snoozed_mails AS s WHERE s.status = 'pending' AND s.mail_account_id = ? AND NOT ${hasLeftSnoozedSql('s')}
    AND ${SNOOZE_HEIR} IS NULL`

export const END_SNOOZES_OF_ACCOUNT_SQL = `
  DELETE FROM snoozed_mails WHERE mail_account_id = @accountId
    OR mail_pid IN (SELECT pid FROM mails WHERE mail_account_id = @accountId)`

/** For snoozes whose mails went with their folders. */
export const END_SNOOZES_WITHOUT_MAIL_SQL = `
  DELETE FROM snoozed_mails WHERE mail_account_id = @accountId AND mail_pid IS NULL AND NOT EXISTS (
    SELECT 1 FROM mails WHERE mail_account_id = @accountId AND mail_identity = snoozed_mails.identity)`

export const RENAME_ORIGIN_SQL = `
  UPDATE snoozed_mails SET original_mailbox_path = @toPath
  WHERE mail_account_id = @accountId AND original_mailbox_path = @fromPath`

/** For mails that get another identity. */
export const RENAME_SNOOZED_MAILS_SQL = `
  UPDATE snoozed_mails SET identity = @name WHERE mail_pid IN (SELECT value FROM json_each(@pids))`
