/*
 * Keeps the reminders in the table follow_up_reminders and hands their changes to the windows.
 * Scheduling finds the watched mail, replaces a pending reminder for it, and marks the answers
 * that are already there as known. Later status changes go through resolveFollowUp, which checks
 * the allowed transition in the UPDATE itself and returns the changed row or undefined. Callers
 * pass that result to announceFollowUpChanges, whose boolean tells whether anything changed.
 * Events in the conversation are written after the row, so their failure leaves the reminder as it
 * is.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { positiveIds } from '#main/foundation/positiveIds.ts'
import {
  FOLLOW_UP_COUNT_SQL,
  FOLLOW_UP_OPEN_SQL,
  FOLLOW_UP_STATUS_SQL,
  HAS_FOLLOW_UP_SQL,
} from '#main/localCopy/columns/FollowUpSql.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'
import type {
  FollowUp,
  FollowUpChange,
  FollowUpRequest,
  FollowUpState,
  FollowUpStatus,
  OpenFollowUp,
} from '../channels.ts'
import { identityOf, noteKnownAnswers } from './answers.ts'

/**
 * A follow-up watches one mail and the addresses whose answer is awaited. It never talks to a server. Its pid dies
 * when another program moves the mail; the identity then finds a living copy.
 */

const MIN_LEAD_MS = 5_000

export interface TrackedMail {
  pid: number
  mail_account_id: number
  message_id: string | null
  thread_id: string | null
  subject: string | null
  date: number | null
}

/**
 * Selects exactly the columns of TrackedMail; the type isn't checked at runtime, so the two have
 * to change together.
 */
const MAILS = 'SELECT pid, mail_account_id, message_id, thread_id, subject, date FROM mails'

/**
 * With an identity it matches copies in the same account, plus older rows without one that name
 * the same pid. Without an identity the pid decides, and without a pid the message id as it was
 * given.
 */
const CANCEL_EARLIER = `
  UPDATE follow_up_reminders SET status = 'canceled'
  WHERE status = 'pending' AND CASE
    WHEN @identity IS NOT NULL
      THEN mail_account_id = @accountId AND (identity = @identity OR (identity IS NULL AND mail_pid = @pid))
    WHEN @pid IS NOT NULL THEN mail_pid = @pid
    ELSE tracked_message_id = NULLIF(@messageId, '')
  END`

/**
 * Leaves out replied_mail_pid, which noteKnownAnswers fills in once the row has its id.
 */
const INSERT = `
  INSERT INTO follow_up_reminders (mail_pid, mail_account_id, thread_id, tracked_message_id, tracked_recipients,
    remind_at, created_at, note, notify, identity, identity_kind)
  VALUES (@pid, @accountId, @threadId, @messageId, @recipients,
    @remind_at, @now, @note, @notify, @identity, iif(@identity IS NULL, NULL, 'message-id'))
  RETURNING *`

/**
 * Checks the old status in the same statement, so a second call for the same transition finds no
 * row. Without a reply, ifnull keeps the answer that was noted before.
 */
const CHANGE_STATUS = `
  UPDATE follow_up_reminders SET status = @to, replied_mail_pid = ifnull(@replyPid, replied_mail_pid)
  WHERE id = @id AND status IN (SELECT value FROM json_each(@from)) RETURNING *`

/** By its pid, else the newest copy of the message. */
export function findTrackedMail(
  pid: number | null,
  accountId: number | null,
  identity: string | null,
): TrackedMail | undefined {
  // A null pid equals nothing in SQL, so the search falls through to the identity, which is looked
  // up within one account only. A null account or identity finds nothing either.
  return (
    db.prepare<unknown[], TrackedMail>(`${MAILS} WHERE pid = ?`).get(pid) ??
    db
      .prepare<unknown[], TrackedMail>(
        `${MAILS} WHERE mail_account_id = ? AND mail_identity = ? ORDER BY pid DESC`,
      )
      .get(accountId, identity)
  )
}

/** Replaces a pending follow-up of the same mail. */
export function scheduleFollowUp(request: FollowUpRequest): boolean {
  const { remind_at, tracked_recipients: recipients } = request
  requireFuture('remind_at', remind_at)
  const namedIdentity = identityOf(request.tracked_message_id)
  const mail = findTrackedMail(request.mailPid ?? null, request.mail_account_id ?? null, namedIdentity)
  // What the stored mail says goes before what the request says. Without a mail the pid stays
  // null, and relocate fills it in once a copy turns up. A string of recipients is stored as it
  // came, an array as JSON.
  const row = {
    pid: mail?.pid ?? null,
    accountId: mail?.mail_account_id ?? request.mail_account_id ?? null,
    threadId: mail?.thread_id || request.thread_id || '',
    messageId: mail?.message_id || request.tracked_message_id || '',
    identity: identityOf(mail?.message_id) ?? namedIdentity,
    recipients: typeof recipients === 'string' ? recipients : JSON.stringify(recipients ?? []),
    remind_at,
    now: Date.now(),
    note: request.note || null,
    notify: Number(Boolean(request.notify ?? true)),
  }
  // The earlier reminder is canceled before the insert, since the new row would match the same
  // condition. In one transaction, a failing insert leaves the earlier one pending.
  const reminder = db.transaction(() => {
    db.prepare(CANCEL_EARLIER).run(row)
    const inserted = db.prepare<object, FollowUp>(INSERT).get(row)!
    noteKnownAnswers(inserted, mail)
    return inserted
  })()
  const { thread_id, mail_pid } = reminder
  guarded('follow-up event failed:', () =>
    createEvent({ thread_id, mail_pid, event_type: 'follow_up_set', data: { remind_at } }),
  )
  return announceFollowUpChanges([reminder])
}

/** Only before it fired; afterwards it is dismissed. */
export function cancelFollowUp(id: number): boolean {
  return announceFollowUpChanges([resolveFollowUp(id, 'canceled')])
}

/**
 * Takes only a reminder that has fired; for a pending one it returns false and changes nothing.
 */
export function dismissFollowUp(id: number): boolean {
  return announceFollowUpChanges([resolveFollowUp(id, 'dismissed')])
}

/**
 * The new created_at also restarts the age that the cleanup goes by, and moves the reminder to the
 * top of listFollowUps.
 */
export function rescheduleFollowUp(id: number, newRemindAt: number): boolean {
  requireFuture('newRemindAt', newRemindAt)
  // By its creation a time that was set while the clock was ahead is known.
  const reschedule = db.prepare<[number, number, number], FollowUp>(
    `UPDATE follow_up_reminders SET remind_at = ?, created_at = ? WHERE id = ? AND status = 'pending' RETURNING *`,
  )
  return announceFollowUpChanges([reschedule.get(newRemindAt, Date.now(), id)])
}

/**
 * An answer may still close a reminder that has fired, so 'replied' has two origins. No transition
 * leads out of 'replied', 'canceled' or 'dismissed'.
 */
const TRANSITIONS = {
  reminded: { from: ['pending'], actor: 'system' },
  replied: { from: ['pending', 'reminded'], actor: 'system' },
  canceled: { from: ['pending'], actor: 'user' },
  dismissed: { from: ['reminded'], actor: 'user' },
} as const

/** Changes the status and notes that in the conversation. Nothing when the reminder is not in a state that allows it. */
export function resolveFollowUp(
  id: number,
  to: Exclude<FollowUpStatus, 'pending'>,
  replyPid: number | null = null,
): FollowUp | undefined {
  const { from, actor } = TRANSITIONS[to]
  const reminder = db
    .prepare<object, FollowUp>(CHANGE_STATUS)
    .get({ id, to, replyPid, from: JSON.stringify(from) })
  if (!reminder) return undefined
  const { thread_id, mail_pid } = reminder
  // Spreading false adds no key, so the event names a reply only when there is one.
  const data = { reason: to, ...(replyPid !== null && { reply_mail_pid: replyPid }) }
  guarded(`follow-up ${to} event failed:`, () =>
    createEvent({ thread_id, mail_pid, event_type: 'follow_up_resolved', actor, data }),
  )
  return reminder
}

/** A short push instead of a reload of the lists. False when nothing changed. */
export function announceFollowUpChanges(changed: readonly (FollowUp | undefined)[]): boolean {
  const changes = changed
    .filter(reminder => reminder !== undefined)
    .map(
      ({ id, mail_pid, thread_id, status }): FollowUpChange => ({
        followUpId: id,
        mailPid: mail_pid,
        threadId: thread_id,
        status,
      }),
    )
  if (changes.length === 0) return false
  broadcast('follow-up-state-changed', { changes })
  broadcast('sidebar-counts-changed')
  return true
}

/**
 * Without a pid, or with 0, it returns the reminders of all mails, whatever their status.
 */
export function listFollowUps(mailPid?: number | null): FollowUp[] {
  return db
    .prepare<object, FollowUp>(
      'SELECT * FROM follow_up_reminders WHERE @pid IS NULL OR mail_pid = @pid ORDER BY created_at DESC',
    )
    .all({ pid: mailPid || null })
}

/**
 * The LEFT JOIN keeps reminders whose mail is gone; their subject and addresses are null.
 */
export function listOpenFollowUps(): OpenFollowUp[] {
  const open = db.prepare<[], OpenFollowUp>(`
    SELECT fu.*, m.subject, m.mail_to, m.first_recipient_email
    FROM follow_up_reminders fu LEFT JOIN mails m ON m.pid = fu.mail_pid
    WHERE ${FOLLOW_UP_OPEN_SQL} ORDER BY fu.remind_at`)
  return open.all()
}

export function countOpenFollowUps(): number {
  return db.prepare<[], number>(FOLLOW_UP_COUNT_SQL).pluck().get() ?? 0
}

/**
 * SQLite keeps the order of a CROSS JOIN, so it starts from the wanted pids instead of walking
 * through all mails. A pid without a mail gets no entry.
 */
export function followUpStatesForPids(pids: unknown): FollowUpState[] {
  const states = db.prepare<[string], FollowUpState>(`
    SELECT m.pid, ${FOLLOW_UP_STATUS_SQL} AS followUpStatus, iif(${HAS_FOLLOW_UP_SQL}, 1, 0) AS hasActiveFollowUpForPid
    FROM json_each(?) wanted CROSS JOIN mails m ON m.pid = wanted.value`)
  return states.all(JSON.stringify(positiveIds(pids)))
}

function requireFuture(name: string, time: number): void {
  // Written as a negation so that NaN is refused, too. A time 4 seconds ahead fails, as the lead
  // has to exceed 5 seconds.
  if (!(time > Date.now() + MIN_LEAD_MS)) throw new Error(`${name} must be in the future`)
}
