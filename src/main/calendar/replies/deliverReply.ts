/*
 * Sends a calendar answer by SMTP and then does the bookkeeping of a sent mail: the job for the
 * Sent copy, the record of the answer and the local copy. An answer just given enters through
 * deliverCalendarReply; one that waited enters through sendCalendarReplyFromOutbox, which loads
 * the mail again, upgrades an old payload and turns an error into a result. The order matters:
 * what can stop the answer comes before the delivery, and what follows it must not make a sent
 * answer look like a failed one.
 */
import { playSendSound } from '#main/desktop/sounds.ts'
import { saveSentMailLocally } from '#main/folders/localSentCopy.ts'
import { guarded } from '#main/foundation/failures.ts'
import { getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { buildThreadingHeaders } from '#main/mime/content/headerValues.ts'
import { plainTextToHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import {
  type CalendarReplyPayload,
  calendarReplyTexts,
  recordCalendarRsvpEvent,
} from '#main/sending/calendarReplies.ts'
import { freshSmtpCredentials } from '#main/sending/deliverMessage.ts'
import { compileMessage } from '#main/sending/messageAssembly.ts'
import { noteGivenId } from '#main/sending/outbox/OutboxDAO.ts'
import { deliver, failedSend, type SendResult, withoutCredentials } from '#main/sending/sendSMTPMail.ts'
import { processSentCopies } from '#main/sending/sentCopies/processSentCopies.ts'
import { attachLocalMailPid, enqueueSentCopy, withStoredCopy } from '#main/sending/sentCopies/SentCopyDAO.ts'
import { updateEventData } from '#main/threads/ThreadEventDAO.ts'
import { buildIcsReply } from '../ics/buildIcsReply.ts'
import { parseICS } from '../shared/IcsParser.ts'
import { ownAddressesOf, ownRecipients } from './CalendarRsvpIdentity.ts'
import { addressEntries, type InvitationMail, loadCalendarOriginalMailContext } from './invitationMail.ts'

const REPLY_TYPE = 'text/calendar; method=REPLY; charset=UTF-8'
/**
 * Outlook.com names an organizer the first way who signs in with an address of another provider, and Google the second way
 * one whom it does not know.
 */
const PLACEHOLDER_ORGANIZER = /^(outlook_[a-z\d]+@outlook\.com|unknownorganizer@calendar\.google\.com)$/i

/** Throws until the server has taken the answer; whatever fails after that is only logged. */
export async function deliverCalendarReply(
  accountId: number,
  payload: CalendarReplyPayload,
  mail: InvitationMail | null,
  queuedEventId: number | null = null,
): Promise<void> {
  const credentials = await freshSmtpCredentials(accountId, { toastOnReauth: false })
  if (!credentials) throw new Error('no credentials')
  const to = recipientsOf(payload, mail)
  // Empty only when the payload has no organizer address and the mail offers none that takes mail:
  // recipientsOf otherwise falls back on the organizer as given.
  if (to.length === 0) throw new Error('no valid recipient')

  const { subject, bodyPlain, icsText } = payload
  const from = { name: payload.fromName, address: payload.fromEmail }
  // The payload's own ID keeps the answer in its thread when the mail is no longer found.
  const repliedTo = mail?.message_id ?? getSanitizedMessageId(payload.original_message_id)
  const threading = buildThreadingHeaders(repliedTo, mail)
  // The same calendar text goes out twice, as an alternative of the body and as a file, so that a
  // program which handles just one of them still gets the answer.
  const message = await compileMessage({
    from,
    to,
    subject,
    messageId: payload.messageId,
    inReplyTo: threading.inReplyToFull,
    references: threading.referencesHeader,
    headers: { 'Auto-Submitted': 'auto-generated' },
    text: bodyPlain,
    alternatives: [{ contentType: REPLY_TYPE, content: icsText }],
    attachments: [{ filename: 'invite-reply.ics', contentType: REPLY_TYPE, content: icsText }],
  })
  // Shared on purpose: takeGivenId may change its message_id during the delivery, and both the
  // Sent job and the local copy spread it afterwards. Spreading it before the delivery would keep
  // the old ID.
  const copy = {
    mail_account_id: accountId,
    message_id: getSanitizedMessageId(payload.messageId),
    subject,
    in_reply_to: repliedTo ?? undefined,
  }
  const jobId = await withStoredCopy(message.raw, async raw_file => {
    // Runs when the message ends up under another Message-ID than the one it was sent with. The
    // outbox notes the new one, and the copies carry it.
    const takeGivenId = (givenId: string) => {
      noteGivenId(accountId, payload.messageId, givenId)
      copy.message_id = getSanitizedMessageId(givenId)
    }
    await deliver(accountId, credentials, { ...message, takeGivenId })
    // Guarded inside the callback, because the server already has the answer: an error from here
    // would reach the outbox as a failed send. Without a job, jobId is empty and the local copy is
    // simply not tied to one.
    return guarded('[calendar] could not record the post-send job:', () =>
      enqueueSentCopy({ ...copy, raw_file }),
    )
  })
  // An answer that went through the outbox already has its event, so only the flags are cleared;
  // recording it again would add a second event.
  guarded('[calendar] could not record the answer:', () =>
    queuedEventId
      ? updateEventData(queuedEventId, { queued: false, failed: false })
      : recordCalendarRsvpEvent(mail, payload),
  )
  guarded('[calendar] the send sound failed:', playSendSound)
  // Not awaited, so the caller learns of the sending without waiting for the copy. The windows are
  // told and the Sent jobs run only once the copy has been tried, when the job can already know
  // its local row.
  void guarded('[calendar] local Sent copy failed:', async () => {
    const mail_body = plainTextToHtml(bodyPlain)
    const row = await saveSentMailLocally({ ...copy, mail_body, mail_from: [from], mail_to: to })
    if (row && jobId) attachLocalMailPid(jobId, row.pid)
  }).then(() => {
    broadcast('refresh-all-mail-data-from-db')
    return guarded('[calendar] post-send processing failed:', processSentCopies)
  })
}

/** Exchange may name an organizer by a path of its directory. */
function takesMail(address: string): boolean {
  return address.includes('@') && !PLACEHOLDER_ORGANIZER.test(address)
}

/** The organizer alone; the addresses of the mail count only where the organizer has none that takes mail. */
function recipientsOf({ organizerEmail, organizerCN }: CalendarReplyPayload, mail: InvitationMail | null) {
  const organizer = addressEntries([{ address: organizerEmail, name: organizerCN }])
  // The lists are tried in order and not merged: organizer, Reply-To, From, Sender. With a
  // placeholder as organizer and an empty Reply-To, the answer goes to the usable addresses of
  // From, and Sender is not looked at.
  const usable = [organizer, ...[mail?.mail_replyto, mail?.mail_from, mail?.mail_sender].map(addressEntries)]
    .map(list => list.filter(({ address }) => takesMail(address)))
    .find(list => list.length > 0)
  // If nothing takes mail, the organizer is tried as he stands. Addresses that differ only in case
  // become one recipient, with the later entry's spelling and name.
  return [...new Map((usable ?? organizer).map(entry => [entry.address.toLowerCase(), entry])).values()]
}

/** One attempt of the outbox, whose Message-ID counts. Never rejects. */
export async function sendCalendarReplyFromOutbox(
  accountId: number,
  stored: CalendarReplyPayload,
  messageId: string,
  eventId: number | null,
): Promise<SendResult> {
  if (!getStoredCredentialsForMailAccount(accountId)) return withoutCredentials()
  try {
    const mail = loadCalendarOriginalMailContext(
      accountId,
      stored.originalMailPid,
      stored.original_message_id,
    )
    // Payloads of version 2 already carry the identity chosen when the user answered, so they go
    // out unchanged.
    const payload =
      stored.identityVersion === 2 ? stored : upgradeLegacyCalendarRsvpPayload(accountId, stored, mail)
    await deliverCalendarReply(accountId, { ...payload, messageId }, mail, eventId)
    return { ok: true, messageId }
  } catch (error) {
    // Errors of loading, upgrading and delivering all end here, so the outbox gets a result to act
    // on and not a rejection.
    return failedSend(error, accountId)
  }
}

/** An answer from before aliases could answer goes out under the alias, if plainly one was invited. */
function upgradeLegacyCalendarRsvpPayload(
  accountId: number,
  payload: CalendarReplyPayload,
  mail: InvitationMail | null,
): CalendarReplyPayload {
  const own = ownAddressesOf(accountId)
  // Exactly one invited address besides the first own one counts as plain. With one alias, other
  // is undefined and the upgrade goes on; with none or with two, the payload stays as it was.
  const [alias, other] = new Set(ownRecipients(own, mail).filter(address => address !== own[0]))
  const reply = parseICS(payload.icsText)
  if (!alias || other || !reply?.uid || !reply.organizer) return payload
  const { attendeeEmail, fromName } = alias
  // Sender, calendar text and body each name who answers, so they change together. Of the new
  // texts only bodyPlain is taken, which leaves the stored subject in place.
  return {
    ...payload,
    ...alias,
    fromEmail: attendeeEmail,
    icsText: buildIcsReply(reply, { attendeeEmail, attendeeCn: fromName || attendeeEmail }, payload.response),
    bodyPlain: calendarReplyTexts(payload.response, '', fromName, attendeeEmail).bodyPlain,
    recurrenceId: reply.recurrenceId ?? null,
  }
}
