import { readMailInvitationIcsText } from '#main/attachments/reading/invitationFiles.ts'
import { calendarMailSender } from '#main/foundation/addresses/calendarMailSender.ts'
import { type CalendarReplyPayload, lastAnswerTo } from '#main/sending/calendarReplies.ts'
import { applyInvitationReplyToCalDAV } from '../caldav/CalDAVInvitationSync.ts'
import { discardWaitingAnswers } from '../caldav/pendingWrites.ts'
import { loadCalendarOriginalMailContext } from './invitationMail.ts'

/** The organizer will never hear of the answer, so the calendar goes back to the one before. */
export async function takeBackReply(accountId: number, reply: CalendarReplyPayload): Promise<void> {
  const { uid, summary } = reply
  discardWaitingAnswers(uid)
  const earlier = lastAnswerTo(accountId, reply)
  // The entry of a declined event may be there because the user has added it since.
  if (!earlier || earlier.response === 'DECLINED') return
  const { response, attendeeEmail, mailPid, messageId } = earlier
  const mail = loadCalendarOriginalMailContext(accountId, mailPid, messageId)
  const icsRaw = mail && (await readMailInvitationIcsText(mail.pid))
  if (!icsRaw) return
  await applyInvitationReplyToCalDAV({
    icsRaw,
    expectedUid: uid,
    response,
    attendeeEmail: attendeeEmail ?? reply.attendeeEmail,
    summary,
    sender: calendarMailSender(mail),
  })
}
