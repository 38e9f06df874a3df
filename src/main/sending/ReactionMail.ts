/*
 * Answers a mail with an emoji. A request arrives with the local id of the mail; its row is read,
 * the reasons against sending are checked, sender and recipients are chosen, and one mail with
 * several alternatives goes to the SMTP sender. Expected obstacles come back as a result with an
 * error text, and the request handler turns thrown errors into the same form.
 */
import { toAddressStrings } from '#main/bodies/shared/replyRecipients.ts'
import { smtpSignInGate } from '#main/connections/AccountSignInGate.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { AddressEntry } from '#main/foundation/addresses/addressHeaders.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { toWireMessageId } from '#main/mime/content/headerValues.ts'
import { prefixedSubject } from '#main/mime/shared/subjectPrefix.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { Done } from './channels.ts'
import { plaintextRefusal } from './protection/confidential.ts'
import { replySender } from './replySender.ts'
import { sendSMTPMail } from './sendSMTPMail.ts'

/**
 * The address columns are untyped because they hold lists as stored in the row, which are parsed
 * only where they are used.
 */
interface Parent {
  mail_account_id: number
  message_id: string
  mail_from: unknown
  mail_replyto: unknown
  mail_to: unknown
  mail_cc: unknown
  subject: string | null
}

/**
 * The arguments are converted first: an id that is no number becomes NaN and a missing emoji an
 * empty string, and both are refused by the check at the start of sendReaction.
 */
export const reactionRequests = {
  'send-mail-reaction': (_event, pid, emoji) =>
    sendReaction(Number(pid), String(emoji ?? '')).catch((error): Done => {
      console.error('[Reaction] send-mail-reaction failed:', error)
      return refused(errorMessage(error))
    }),
} satisfies Handlers

/** One mail to the sender that reads three ways: as a reaction of RFC 9078, as one of Gmail, and as a short reply. */
export async function sendReaction(pid: number, emoji: string): Promise<Done> {
  if (!pid || !emoji) return refused('mailPid and emoji are required')
  const parent = db
    .prepare<[number], Parent>(
      `SELECT mail_account_id, message_id, mail_from, mail_replyto, mail_to, mail_cc, subject
       FROM mails WHERE pid = ?`,
    )
    .get(pid)
  if (!parent) return refused('Original message not found in local DB')
  // A reaction is tied to its mail by the Message-ID alone, so without a usable one it could not
  // be matched to anything.
  if (!toWireMessageId(parent.message_id)) return refused(t('compose.send_.reactionNoMessageId'))
  // The answer is either empty or the reason itself, which is passed on to the user.
  const needsEncryption = plaintextRefusal({ sourcePid: pid })
  if (needsEncryption) return refused(needsEncryption)

  // Whoever knows the user by one address is not told of another.
  const [sentTo, copiedTo] = [parent.mail_to, parent.mail_cc].map(toAddressStrings)
  // The sender may belong to another account than the one that holds the mail. That is why the
  // account to send from and the original account are handed on separately below.
  const sender = replySender(pid, { mailAccountId: parent.mail_account_id, to: sentTo, cc: copiedTo })
  if (!sender) return refused('Account credentials not found')
  if (!sender.fromAddress) return refused('Account has no outgoing email address configured')
  smtpSignInGate.allowRetry([sender.mailAccountId])
  const senders = authorsOf(parent)
  if (senders.length === 0) return refused('Original sender address could not be determined')

  const parentMessageId = getSanitizedMessageId(parent.message_id)
  // In the HTML body "&" is escaped before "<"; the other way round, the "&" of "&lt;" would be
  // escaped again. The names are keyed by lowercase address.
  const result = await sendSMTPMail({
    mail_account_id: sender.mailAccountId,
    originalAccountId: parent.mail_account_id,
    from: sender.fromAddress,
    to: senders.map(({ address }) => address),
    recipientNames: Object.fromEntries(
      senders.map(({ address, name }) => [address.toLowerCase(), name?.trim() ?? '']),
    ),
    subject: prefixedSubject(parent.subject, 'reply'),
    mail_body: `<p>${emoji.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</p>`,
    inReplyTo: parentMessageId,
    alternatives: [
      {
        contentType: 'text/vnd.google.email-reaction+json; charset=utf-8',
        content: JSON.stringify({ emoji, version: 1 }),
      },
      { contentType: 'text/plain; charset=utf-8', contentDisposition: 'reaction', content: `${emoji}\r\n` },
    ],
    headers: { 'Auto-Submitted': 'auto-generated' },
    reaction: { emoji, parentMessageId },
  })
  return result.ok ? { ok: true } : refused(result.error)
}

/** Many lists put themselves into From, and the author into Reply-To: the thumb is not meant for all subscribers. */
function authorsOf({ mail_from, mail_replyto, mail_to, mail_cc }: Parent): AddressEntry[] {
  // Entries without an address are dropped here, so an empty result means that there is nobody to
  // answer.
  const [senders, named] = [mail_from, mail_replyto].map(list =>
    parseRowJsonArray<AddressEntry>(list).filter(entry => entry?.address),
  ) as [AddressEntry[], AddressEntry[]]
  const readers = [mail_to, mail_cc].flatMap(toAddressStrings)
  const isReader = ({ address }: AddressEntry) => readers.includes(address.trim().toLowerCase())
  const authors = senders.every(isReader) ? named.filter(entry => !isReader(entry)) : []
  // Falls back to From when Reply-To names nobody new, as in a mail that the user wrote to
  // himself.
  return authors.length > 0 ? authors : senders
}

function refused(error: string): Done {
  return { ok: false, error }
}
