import type { IcsEvent, IcsMoment } from '#main/calendar/shared/IcsParser.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { createEvent, writeMailHistoryEvents } from '#main/threads/ThreadEventDAO.ts'
import { addToOutbox, discardOutboxItem, type OutboxRow } from './outbox/OutboxDAO.ts'

/** The answer to an invitation, with all that a later attempt from the outbox needs. */
export interface CalendarReplyPayload {
  /** Missing in an answer from before aliases could answer. */
  identityVersion?: 2
  /** With angle brackets. */
  messageId: string
  icsText: string
  subject: string
  bodyPlain: string
  fromEmail: string
  fromName: string
  attendeeEmail: string
  originalMailPid: number | null
  original_message_id: string | null
  organizerEmail: string | null
  organizerCN: string | null
  response: 'ACCEPTED' | 'TENTATIVE' | 'DECLINED'
  uid: string
  recurrenceId?: IcsMoment | null
  summary: string
}

/** The mail that carried the invitation. */
type InvitationMail = { pid: number; thread_id: string | null } | null

/** The title is empty for an invitation that came encrypted: the answer travels in plain. */
export function calendarReplyTexts(
  response: string,
  title: string,
  name: string,
  address: string,
): { subject: string; bodyPlain: string } {
  const word = response === 'ACCEPTED' ? 'accepted' : response === 'DECLINED' ? 'declined' : 'tentative'
  return {
    subject: t(`mainProcess.calendarReply.subject.${word}`, {
      title: title || t('mainProcess.calendarReply.untitled'),
    }),
    bodyPlain: t(`mainProcess.calendarReply.body.${word}`, { who: name ? `${name} <${address}>` : address }),
  }
}

/**
 * Puts the answer into the conversation's timeline; 0 when the mail has none yet, as while a sync runs. One that was
 * sent then waits for it.
 */
export function recordCalendarRsvpEvent(
  mail: InvitationMail,
  payload: CalendarReplyPayload,
  queued = false,
): number {
  if (!mail || (queued && !mail.thread_id)) return 0
  const { response, uid, summary, attendeeEmail, original_message_id } = payload
  const event = {
    thread_id: mail.thread_id,
    mail_pid: mail.pid,
    event_type: 'calendar_rsvp',
    actor: 'user',
    data: {
      response,
      uid,
      summary,
      ...('recurrenceId' in payload && { recurrenceId: payload.recurrenceId || null }),
      ...(attendeeEmail && { attendee_email: attendeeEmail }),
      // The row goes when another device moves the mail.
      ...(original_message_id && { message_id: original_message_id }),
      ...(queued && { queued }),
    },
  } as const
  if (mail.thread_id) return createEvent(event)
  writeMailHistoryEvents([event])
  return 0
}

/** With both names of the invitation's mail, which may lie in another row by now. */
type RecordedAnswer = Pick<CalendarReplyPayload, 'response' | 'originalMailPid' | 'original_message_id'> & {
  attendeeEmail: string | null
  givenAt: number
}

/**
 * A rule may ask before the sync that brought the mail has built its conversation, and about a mail that was answered in
 * another account.
 */
const LAST_ANSWER = `
  WITH answers AS (
    SELECT id, mail_pid, occurred_at, data FROM thread_events JOIN threads USING (thread_id)
    WHERE event_type = 'calendar_rsvp' AND (mail_account_id = @accountId OR mail_pid = @mailPid)
    UNION ALL
    SELECT w.id, w.mail_pid, event_json ->> '$.occurred_at', event_json -> '$.data'
    FROM waiting_thread_events w JOIN mails ON pid = w.mail_pid
    WHERE event_json ->> '$.event_type' = 'calendar_rsvp' AND mail_account_id = @accountId
  )
  SELECT data ->> '$.response' AS response, data ->> '$.attendee_email' AS attendeeEmail, occurred_at AS givenAt,
    mail_pid AS originalMailPid, data ->> '$.message_id' AS original_message_id
  FROM answers
  WHERE data ->> '$.uid' = @uid AND data ->> '$.recurrenceId.value' IS @occurrence
    AND (occurred_at >= @date OR mail_pid = @mailPid)
  ORDER BY occurred_at DESC, id DESC LIMIT 1`

/** The user's last answer to an event, given in whichever of its mails. If one is named, only since that came. */
export function lastAnswerTo(
  accountId: number,
  { uid, recurrenceId }: Pick<IcsEvent, 'uid'> & { recurrenceId?: IcsMoment | null },
  { mailPid, date } = { mailPid: 0, date: 0 },
): RecordedAnswer | undefined {
  if (!uid) return undefined
  const occurrence = recurrenceId?.value ?? null
  return db.prepare<object, RecordedAnswer>(LAST_ANSWER).get({ accountId, uid, occurrence, mailPid, date })
}

/** In whatever mail the invitation came: an update of it has a mail of its own. */
const ANSWERS_TO_SAME = `
  SELECT id, status, rsvp_event_id FROM outbox
  WHERE mail_account_id = @accountId AND ics_payload_json ->> '$.uid' = @uid
    AND ics_payload_json ->> '$.recurrenceId.value' IS @occurrence AND ics_payload_json ->> '$.attendeeEmail' = @attendee`

function answersInOutbox(
  accountId: number,
  { uid, recurrenceId, attendeeEmail: attendee }: CalendarReplyPayload,
): Pick<OutboxRow, 'id' | 'status' | 'rsvp_event_id'>[] {
  if (!uid) return []
  return db
    .prepare<object, Pick<OutboxRow, 'id' | 'status' | 'rsvp_event_id'>>(ANSWERS_TO_SAME)
    .all({ accountId, uid, occurrence: recurrenceId?.value ?? null, attendee })
}

/** Whether the user has answered the same invitation again since, which then waits behind the answer `outboxId`. */
export function hasLaterReply(accountId: number, payload: CalendarReplyPayload, outboxId: number): boolean {
  return answersInOutbox(accountId, payload).some(({ id }) => id > outboxId)
}

/**
 * Takes back the answers to the same invitation that still wait, since the new one replaces them. False while one of
 * them is on its way: the new one must then queue behind it, or it would be overtaken.
 */
export function withdrawWaitingReplies(accountId: number, payload: CalendarReplyPayload): boolean {
  const waiting = answersInOutbox(accountId, payload)
  const isFree = (row: (typeof waiting)[0]) => row.status !== 'sending'
  waiting.filter(isFree).forEach(discardOutboxItem)
  return waiting.every(isFree)
}

/** One that leaves at once stands there, too, as "sending": whatever ends the app meanwhile, the next start finds it. */
export function queueCalendarReply(
  accountId: number,
  mail: InvitationMail,
  payload: CalendarReplyPayload,
  status: 'pending' | 'sending',
): Pick<OutboxRow, 'id' | 'rsvp_event_id'> {
  const rsvpEventId = guarded(
    '[calendar] could not record the answer:',
    () => recordCalendarRsvpEvent(mail, payload, true),
    0,
  )
  const reply = {
    mail_account_id: accountId,
    subject: payload.subject,
    mail_body: payload.bodyPlain,
    from: payload.fromEmail,
    to: payload.organizerEmail ? [payload.organizerEmail] : [],
    messageId: payload.messageId,
    icsPayload: payload,
    rsvpEventId,
  }
  return { id: addToOutbox(reply, status), rsvp_event_id: rsvpEventId }
}
