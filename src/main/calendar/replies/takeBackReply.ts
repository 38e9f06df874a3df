import { readMailInvitationIcsText } from '#main/attachments/reading/invitationFiles.ts'
import { calendarMailSender } from '#main/foundation/addresses/calendarMailSender.ts'
import { type CalendarReplyPayload, lastAnswerTo } from '#main/sending/calendarReplies.ts'
import { getOutboxItems } from '#main/sending/outbox/OutboxDAO.ts'
import { applyInvitationReplyToCalDAV } from '../caldav/CalDAVInvitationSync.ts'
import { discardWaitingAnswers } from '../caldav/pendingWrites.ts'
import { loadCalendarOriginalMailContext } from './invitationMail.ts'

/** The organizer will never hear of the answer, so the calendar goes back to the one before. */
export async function takeBackReply(accountId: number, reply: CalendarReplyPayload): Promise<void> {
  const hadWaited = discardWaitingAnswers(reply.uid)
  const earlier = lastAnswerTo(accountId, reply)
  // The entry of a declined event may be there because the user has added it since.
  if (earlier && earlier.response !== 'DECLINED')
    await giveAgain(accountId, {
      ...reply,
      ...earlier,
      attendeeEmail: earlier.attendeeEmail ?? reply.attendeeEmail,
    })
  if (!hadWaited) return
  // It waited together with the answers to other dates, and from other addresses.
  for (const { mail_account_id, ics_payload_json } of getOutboxItems()) {
    const other = ics_payload_json as CalendarReplyPayload | null
    if (other?.uid === reply.uid) await giveAgain(mail_account_id, other)
  }
}

async function giveAgain(accountId: number, answer: CalendarReplyPayload): Promise<void> {
  const { uid, response, attendeeEmail, summary, originalMailPid, original_message_id } = answer
  const mail = loadCalendarOriginalMailContext(accountId, originalMailPid, original_message_id)
  const icsRaw = mail && (await readMailInvitationIcsText(mail.pid))
  if (!icsRaw) return
  await applyInvitationReplyToCalDAV({
    icsRaw,
    expectedUid: uid,
    response,
    attendeeEmail,
    summary,
    sender: calendarMailSender(mail),
  })
}
