/*
 * Handles two requests about an invitation: under which identity an answer would go out, and the
 * sending of that answer. A valid answer is first stored in the outbox, then sent at once if
 * nothing holds it back, and otherwise left there for a later run. Unless a newer answer has
 * overtaken it, the user's calendar is then updated on its own path. Failures reach the window as
 * values with ok false, not as rejections.
 */
import { smtpSignInGate } from '#main/connections/AccountSignInGate.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { calendarMailSender } from '#main/foundation/addresses/calendarMailSender.ts'
import { generateStableMessageId } from '#main/foundation/addresses/outgoingAddresses.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { finishBeforeExit, isLeaving } from '#main/runtime/exitState.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import {
  type CalendarReplyPayload,
  calendarReplyTexts,
  hasLaterReply,
  queueCalendarReply,
  withdrawWaitingReplies,
} from '#main/sending/calendarReplies.ts'
import { resetInterruptedSends } from '#main/sending/outbox/interruptedSends.ts'
import { discardOutboxItem, holdWhileSending, settleRow } from '#main/sending/outbox/OutboxDAO.ts'
import { processOutboxWhenFree, sendsUnderWayEnded } from '#main/sending/outbox/processOutbox.ts'
import { contentProtection } from '#main/sending/protection/confidential.ts'
import { applyInvitationReplyToCalDAV } from '../caldav/CalDAVInvitationSync.ts'
import type { InvitationInMail, ReplyAnswer, ReplyIdentityAnswer } from '../channels.ts'
import { buildIcsReply } from '../ics/buildIcsReply.ts'
import { unescapeText } from '../shared/icsLines.ts'
import { calendarCardKind, type InvitationResponse, isInvitationResponse } from '../shared/invitationKinds.ts'
import {
  findOwn,
  ownAddressesOf,
  type RsvpIdentity,
  resolveCalendarRsvpIdentity,
} from './CalendarRsvpIdentity.ts'
import { deliverCalendarReply } from './deliverReply.ts'
import { type InvitationMail, loadCalendarOriginalMailContext } from './invitationMail.ts'

type Answer = InvitationInMail & { response: InvitationResponse }

export const replyRequests = {
  'calendar:resolve-reply-identity': (_event, invitation) =>
    resolveIdentity(invitation).catch(refusal('calendar:resolve-reply-identity error:')),
  'calendar:send-reply': (_event, answer) =>
    finishBeforeExit(sendReply(answer)).catch(refusal('calendar:send-reply failed:')),
} satisfies Handlers

/**
 * Ends the promise chain of a request: the error is logged whole, and the window gets only its
 * message.
 */
function refusal(logText: string) {
  return (error: unknown) => {
    console.error(logText, error)
    return { ok: false as const, error: errorMessage(error) }
  }
}

/**
 * Both requests go through here, so the identity shown beforehand is found by the same rules as
 * the one that sends. The mail may be null; the identity then rests on the attendees and the own
 * addresses.
 */
function partiesOf(accountId: number, { ics, mail_pid, original_message_id }: InvitationInMail) {
  const own = ownAddressesOf(accountId)
  const mail = loadCalendarOriginalMailContext(accountId, mail_pid, original_message_id)
  return {
    mail,
    identity: resolveCalendarRsvpIdentity(own, ics.attendees, mail),
    organizerIsOwn: Boolean(findOwn(own, ics.organizer?.email)),
  }
}

async function resolveIdentity(invitation: InvitationInMail): Promise<ReplyIdentityAnswer> {
  const accountId = positiveInt(invitation.mail_account_id)
  if (!accountId) return { ok: false, error: 'invalid account' }
  const { identity, organizerIsOwn } = partiesOf(accountId, invitation)
  return identity ? { ok: true, ...identity, organizerIsOwn } : { ok: false, error: 'no sender identity' }
}

async function sendReply(answer: Answer): Promise<ReplyAnswer> {
  const accountId = positiveInt(answer.mail_account_id)
  if (!accountId) return { ok: false, error: 'invalid account' }
  // Cancellations and other people's answers also arrive as calendar mails, but there is nothing
  // in them to answer.
  if (calendarCardKind(answer.ics) !== 'invitation') return { ok: false, reason: 'not-an-invitation' }
  if (!isInvitationResponse(answer.response)) return { ok: false, error: 'invalid response' }
  smtpSignInGate.allowRetry([accountId])
  if (!getStoredCredentialsForMailAccount(accountId)) return { ok: false, error: 'no credentials' }
  const { mail, identity, organizerIsOwn } = partiesOf(accountId, answer)
  // Comes before the identity check, so an organizer who looks at his own invitation gets this
  // reason even if no identity was found.
  if (organizerIsOwn) return { ok: false, reason: 'own-invitation' }
  if (!identity) return { ok: false, error: 'no sender identity' }

  const payload = payloadOf(answer, identity, mail)
  // Must run before the new answer is queued, which would otherwise count among the waiting ones
  // itself.
  const isFirst = withdrawWaitingReplies(accountId, payload)
  const leavesNow = isFirst && networkMonitor.isOnline
  // Stored before the attempt, so the answer is not lost if the sending breaks off. Online and
  // first it starts as 'sending'; offline, or behind another answer, as 'pending'.
  const row = queueCalendarReply(accountId, mail, payload, leavesNow ? 'sending' : 'pending')
  // Three outcomes: true when sent, false when the answer stays in the outbox, and a throw when it
  // was refused. The throw leaves the function here, so a refused answer does not reach the
  // calendar below.
  const isSent = leavesNow && (await holdWhileSending(row.id, sendFromOutbox(accountId, payload, mail, row)))
  // A successful delivery tells the windows itself; an answer that still waits has to be announced
  // here. After a failed attempt its row has not been settled either.
  if (!isSent) {
    resetInterruptedSends()
    broadcast('refresh-all-mail-data-from-db')
  }
  // Not awaited: the sends under way must end first, and the user need not wait for them.
  if (!isFirst)
    void guarded('[calendar] the outbox could not be run:', () =>
      sendsUnderWayEnded().then(processOutboxWhenFree),
    )
  // The user may have answered again while the sending was awaited. The calendar then belongs to
  // the newer answer, and this one must not set it back.
  const { attendeeEmail, response, summary, uid, messageId } = payload
  // The calendar has a queue of its own; the answer neither waits for it nor fails with it.
  if (!hasLaterReply(accountId, payload, row.id))
    void applyInvitationReplyToCalDAV({
      icsRaw: answer.ics.raw,
      expectedUid: uid,
      response,
      attendeeEmail,
      summary,
      sender: calendarMailSender(mail),
    })
  // A queued answer counts as a success too, because the outbox keeps it; queued lets the window
  // tell the two apart.
  return isSent ? { ok: true, messageId, attendeeEmail } : { ok: true, queued: true, attendeeEmail }
}

/** False when the network failed; a refusal is thrown, unless the app is closing and nobody would read it. */
async function sendFromOutbox(
  accountId: number,
  payload: CalendarReplyPayload,
  mail: InvitationMail | null,
  row: ReturnType<typeof queueCalendarReply>,
): Promise<boolean> {
  try {
    // With the event's ID, the delivery clears the flags of the event that queueing made and
    // records no second one.
    await deliverCalendarReply(accountId, payload, mail, row.rsvp_event_id)
  } catch (error) {
    // Only a refusal while the app stays open discards the row, and the error then reaches the
    // user. In the other cases the row is kept, so the outbox can try again.
    if (!isNetworkError(error) && !isLeaving()) {
      settleRow(row.id, () => discardOutboxItem(row))
      throw error
    }
    console.warn('calendar:send-reply failed, the answer waits in the outbox:', error)
    return false
  }
  settleRow(row.id)
  return true
}

function payloadOf(
  answer: Answer,
  identity: RsvpIdentity,
  mail: InvitationMail | null,
): CalendarReplyPayload {
  const { ics, response } = answer
  const { attendeeEmail, fromEmail, fromName } = identity
  const repliedTo = mail?.message_id ?? answer.original_message_id ?? null
  const summary = unescapeText(ics.summary).trim()
  // The answer travels in plain, so it repeats neither title nor times of an invitation that did not.
  const isSecret =
    contentProtection({ sourcePid: mail?.pid ?? answer.mail_pid, inReplyTo: repliedTo }) !== null
  // The times go as well as the title, so a secret invitation's answer is matched by what remains,
  // such as its UID.
  const repeated = isSecret ? { ...ics, summary: undefined, dtstart: undefined, dtend: undefined } : ics
  // Version 2 makes the outbox send this payload without an upgrade. For a secret invitation the
  // texts get an empty title, while summary keeps the real one: it serves the calendar and is not
  // part of the mail.
  return {
    identityVersion: 2,
    messageId: generateStableMessageId(fromEmail),
    icsText: buildIcsReply(repeated, identity, response),
    ...calendarReplyTexts(response, isSecret ? '' : summary, fromName, attendeeEmail),
    fromEmail,
    fromName,
    attendeeEmail,
    originalMailPid: mail?.pid ?? null,
    organizerEmail: ics.organizer?.email ?? '',
    organizerCN: ics.organizer?.cn ?? '',
    original_message_id: repliedTo,
    response,
    uid: ics.uid ?? '',
    recurrenceId: ics.recurrenceId ?? null,
    summary,
  }
}
