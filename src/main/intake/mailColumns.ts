import type { FetchMessageObject, MessageEnvelopeObject } from 'imapflow'
import addressparser from 'nodemailer/lib/addressparser'
import { authResultColumns } from '#main/authenticity/AuthenticationResultsParser.ts'
import { fieldsOfOwnServer } from '#main/authenticity/fieldPlace.ts'
import {
  isValidEmail,
  parsedAddressesToEnvelopeFormat,
  parseFromHeader,
} from '#main/foundation/addresses/addressHeaders.ts'
import { comparableAddress } from '#main/foundation/addresses/comparableAddress.ts'
import { cutAt } from '#main/foundation/cutText.ts'
import { decodeEncodedWords } from '#main/foundation/encodedWords.ts'
import { guarded } from '#main/foundation/failures.ts'
import { flagColorFromFlags } from '#main/foundation/flags/flagColors.ts'
import { hasMailFlag, normalizeFlagList } from '#main/foundation/flags/flagLists.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { MessageEnvelope } from '#main/foundation/mails/messageIds.ts'
import { resolveServerId, storedMessageIdOf } from '#main/identity/storedId.ts'
import { getAllOwnAddresses, normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import {
  answeredIdIn,
  buildMailReferencesValue,
  extractEmailPriority,
  parseHeadersBuffer,
  stripUndisclosedRecipients,
} from '#main/mime/content/headerValues.ts'
import type { HeaderLine, ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import type { Reaction } from '#main/mime/parser/ReactionParser.ts'
import { findHeaderBodySeparator } from '#main/mime/raw/MimeRaw.ts'
import { markSentMailAsReadByReceipt } from '#main/sending/receipts/ReadReceiptDAO.ts'
import { detectDeliveryReport, detectNewsletter } from './kinds/MailKindColumns.ts'
import { addressesFromRawHeader } from './kinds/NewsletterIdentity.ts'

// The columns that every path from a fetched message to a row of `mails` fills in the same way.

export type EnvelopedMessage = FetchMessageObject & { envelope: MessageEnvelopeObject }

/** Every window that lists a mail lays these out whole. */
const MAX_SUBJECT_LENGTH = 2_000
/** Of a name or an address; none that a server delivers to has more than 254. */
const MAX_NAME_LENGTH = 500
const DELIVERY_HEADERS = [
  ...['x-original-to', 'envelope-to', 'x-envelope-to'],
  ...['delivered-to', 'x-delivered-to', 'x-apparently-to'],
]
const MAX_DELIVERIES = 5

interface RowPlace {
  accountId: number
  mailboxId: string
  uid: number
}

export function hasEnvelope(message: FetchMessageObject): message is EnvelopedMessage {
  return Boolean(message.envelope)
}

/** As a server would describe a message that this device has whole. */
export function messageOfSource(source: Buffer, parsed: ParsedMessage): EnvelopedMessage {
  const { from, subject = '' } = parsed
  const message = {
    ...{ seq: 0, uid: 0, source, size: source.length, bodyStructure: parsed.structure },
    envelope: { ...parsed, subject, sender: from, replyTo: parsed.replyTo ?? from, bcc: undefined },
  }
  restorePeople(message, parsed)
  return message
}

/**
 * Corrects what a server makes of people whose program does not write them as it should. Returns the columns that only a
 * corrected row has at this point.
 */
export function restorePeople(message: EnvelopedMessage, parsed: ParsedMessage | null): MailRow {
  const headers = parsed?.headers.length ? parsed.headers : headersOf(message)
  const valuesOf = (name: string) =>
    headers.filter(({ key }) => key.toLowerCase() === name).map(({ value }) => value)
  const { envelope } = message
  return {
    ...(restoreSender(envelope, valuesOf) && {
      sender_email: envelope.from![0]!.address!.toLowerCase(),
    }),
    // In a draft an address may be half typed.
    ...(!message.flags?.has('\\Draft') &&
      restoreRecipients(envelope, valuesOf) && {
        first_recipient_email: envelope.to?.[0]?.address?.toLowerCase() ?? null,
      }),
  }
}

/**
 * Of a name with signs that belong in quotes, as in "Ann @ Work <ann@work.example>", a server makes an address of its own,
 * and "boss@work.example <eve@evil.example>" would pass for the boss. The header has the right one, which is the last.
 */
function restoreSender(envelope: MessageEnvelopeObject, valuesOf: (name: string) => string[]): boolean {
  const from = envelope.from ?? []
  if (from.filter(({ address }) => isValidEmail(address)).length > 1) return false
  const [written = '', ...others] = valuesOf('from')
  const { name, address } = parseFromHeader(written.replace(/>\s*\([^()]*\)$/, '>'))
  if (others.length > 0 || !name || !isValidEmail(address)) return false
  const listed = from[0]?.address ?? ''
  const isOfName = !isValidEmail(listed) || name.includes(listed)
  if (!isOfName || comparableAddress(address) === comparableAddress(listed)) return false
  ;(envelope as MessageEnvelope).fromAsListed ??= from
  envelope.from = [{ name: decodeEncodedWords(name), address }]
  // A server repeats the sender where these are missing.
  if (valuesOf('sender').length === 0) envelope.sender = envelope.from
  if (valuesOf('reply-to').length === 0) envelope.replyTo = envelope.from
  return true
}

/** Some programs put semicolons between people, and a server then lists only the first. */
function restoreRecipients(envelope: MessageEnvelopeObject, valuesOf: (name: string) => string[]): boolean {
  const isPerson = ({ address }: { address?: string | undefined }) => isValidEmail(address)
  const corrected = (['to', 'cc'] as const).filter(field => {
    const written = valuesOf(field).join(', ')
    const people = written.includes(';') ? addressparser(written, { flatten: true }).filter(isPerson) : []
    if (people.length <= (envelope[field] ?? []).filter(isPerson).length) return false
    envelope[field] = people.map(({ name, address }) => ({ name: decodeEncodedWords(name), address }))
    return true
  })
  return corrected.length > 0
}

/** A row whose body has not been fetched; the parse, if any, fills in what the envelope lacks. */
export function metadataRow(
  message: EnvelopedMessage,
  place: RowPlace,
  parsed: ParsedMessage | null,
): MailRow {
  const { envelope } = message
  const flags = normalizeFlagList(message.flags)
  const serverId = resolveServerId(message)
  const bcc = envelope.bcc?.length ? envelope.bcc : parsedAddressesToEnvelopeFormat(parsed?.bcc)
  const receivedAt = new Date(message.internalDate ?? Number.NaN).getTime()
  const headers = parsed?.headers.length ? parsed.headers : headersOf(message)
  return {
    id: message.id ?? null,
    server_id: serverId?.value ?? null,
    server_id_kind: serverId?.kind ?? null,
    uid: place.uid,
    subject: envelope.subject ? cutAt(envelope.subject, MAX_SUBJECT_LENGTH) : (envelope.subject ?? null),
    flag_color: flagColorFromFlags(flags),
    // The Date header is the sender's claim.
    date: Number.isNaN(receivedAt) ? Date.now() : receivedAt,
    mail_to: addressColumn(stripUndisclosedRecipients(envelope.to)),
    mail_from: addressColumn(envelope.from),
    mail_sender: addressColumn(envelope.sender),
    mail_cc: addressColumn(envelope.cc),
    mail_bcc: addressColumn(bcc),
    mail_replyto: addressColumn(envelope.replyTo),
    flags: JSON.stringify(flags),
    message_id: storedMessageIdOf(envelope),
    mail_body: METADATA_BODY_PLACEHOLDER,
    mail_preview: '',
    delivered_to: deliveredTo(headers, envelope),
    mail_references: buildMailReferencesValue(parsed, headers),
    in_reply_to: answeredIdIn(envelope.inReplyTo || parsed?.inReplyTo),
    thread_id: null,
    mailbox_id: place.mailboxId,
    mail_account_id: place.accountId,
    size: message.size ?? 0,
    priority: extractEmailPriority(parsed) ?? null,
    is_bounce: 0,
    is_read_receipt: 0,
    bounce_checked: 0,
    auth_checked: 0,
  }
}

function addressColumn(addresses: readonly object[] = []): string {
  const whole = JSON.stringify(addresses)
  if (whole.length <= MAX_NAME_LENGTH) return whole
  return JSON.stringify(addresses, (_, value) =>
    typeof value === 'string' ? cutAt(value, MAX_NAME_LENGTH) : value,
  )
}

function headersOf({ headers, source }: FetchMessageObject): HeaderLine[] {
  const block = headers ?? source?.subarray(0, findHeaderBodySeparator(source)?.bodyStart)
  return block ? parseHeadersBuffer(block) : []
}

/**
 * Servers note it in their own ways, for one recipient or a few. Null unless the mail came by Bcc, or through a list. What
 * the sender wrote would have the answer tell which addresses belong to one person.
 */
function deliveredTo(
  headers: readonly HeaderLine[],
  { to = [], cc = [] }: MessageEnvelopeObject,
): string | null {
  const named = new Set([...to, ...cc].map(({ address }) => normalizeAddress(address)))
  const found = fieldsOfOwnServer(headers).flatMap(({ key, value }) =>
    DELIVERY_HEADERS.includes(key.toLowerCase())
      ? addressesFromRawHeader(value)
      : (key.toLowerCase() === 'received' && normalizeAddress(/ for <([^<>\s]+)>/.exec(value)?.[1])) || [],
  )
  const others = [...new Set(found)].filter(
    address => address.length <= MAX_NAME_LENGTH && !named.has(address),
  )
  return others.slice(0, MAX_DELIVERIES).join(' ') || null
}

/** Tells bounces, read receipts, reactions and newsletters from ordinary mail and sets the row's columns. */
export function detectMailKinds(row: MailRow, parsed: ParsedMessage, envelope: MessageEnvelopeObject) {
  const report = detectDeliveryReport(parsed, envelope)
  Object.assign(row, report.columns, authResultColumns(Number(row.mail_account_id), parsed.headers))
  if (report.receiptRequestedBy) row.mdn_requested = report.receiptRequestedBy
  if (parsed.reaction && row.in_reply_to)
    Object.assign(row, reactionColumns(parsed.reaction, String(row.in_reply_to)))
  const found = detectNewsletter(parsed, {
    from: envelope.from,
    subject: envelope.subject,
    isBounce: row.is_bounce === 1,
    isReadReceipt: row.is_read_receipt === 1,
  })
  // The user is no newsletter, in Local Folders neither.
  const isOwn = () => getAllOwnAddresses().has(normalizeAddress(envelope.from?.[0]?.address) ?? '')
  const newsletter = found && !isOwn() ? found : null
  row.is_newsletter = newsletter ? 1 : 0
  const { from, to, cc } = envelope
  return {
    /** Recognised by its MIME structure, not only by its words. */
    structuralBounce: report.structuralBounce,
    readReceiptMark: report.receiptFor ? { ...report.receiptFor, mailDate: Number(row.date) } : null,
    newsletter: newsletter && {
      found: newsletter,
      mail: { from, to, cc, date: Number(row.date), isSeen: hasMailFlag(row.flags, 'seen') },
    },
  }
}

export type MailKinds = ReturnType<typeof detectMailKinds>

export function reactionColumns({ emoji, source }: Reaction, parentMessageId: string): MailRow {
  return {
    is_reaction: 1,
    reaction_emoji: emoji,
    reaction_parent_message_id: parentMessageId,
    reaction_source: source,
  }
}

/** Marks the user's sent mail that a read receipt answers. Never throws. */
export function applyReadReceiptMark(mark: MailKinds['readReceiptMark'], accountId: number): void {
  if (!mark) return
  guarded('[ReadReceipt] Failed to mark sent mail:', () =>
    markSentMailAsReadByReceipt(mark.originalMessageId, accountId, mark.mailDate, mark.originalRecipient),
  )
}
