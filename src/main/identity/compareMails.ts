import type { FetchMessageObject } from 'imapflow'
import { sameSubject } from './envelopeFingerprint.ts'
import { isFallbackMessageId, plainMessageId, storedMessageIdOf } from './storedId.ts'

/**
 * What tells one mail from another. A Message-ID alone does not: lists deliver a mail twice, scanners give all their
 * mails the same one, and anybody can copy the id of a mail that he has seen. What is not known is left out.
 */
export interface MailTraits {
  /** As it is stored, made up for a mail that has none. */
  messageId?: string
  /** The server's own id of the message, of use within one account. */
  serverId?: string
  /** Of the whole source. */
  sha256?: string
  /** The second in which the server received it. */
  receivedAt?: number
  size?: number
  subject?: string
}

/** The columns of `mails AS m` that `traitsOf` reads. */
export const TRAIT_COLUMNS = `m.message_id, m.server_id, m.uid, m.uid_validity, m.date, m.size, m.subject,
  (SELECT nullif(sha256, '') FROM local_mail_sources WHERE pid = m.pid) AS sha256`

export interface TraitRow {
  message_id?: unknown
  server_id?: unknown
  uid?: unknown
  uid_validity?: unknown
  date?: unknown
  size?: unknown
  subject?: unknown
  sha256?: unknown
}

/** Of a message that was fetched with its envelope, or of a row. */
export function traitsOf(mail: FetchMessageObject | TraitRow): MailTraits {
  if ('envelope' in mail && mail.envelope) {
    const { envelope, emailId, internalDate, size } = mail as FetchMessageObject
    return {
      messageId: plainMessageId(storedMessageIdOf(envelope!)),
      serverId: emailId?.trim() || undefined,
      receivedAt: secondOf(internalDate),
      size: size || undefined,
      subject: envelope!.subject ?? '',
    }
  }
  const row = mail as TraitRow
  const traits: MailTraits = {
    messageId: plainMessageId(String(row.message_id ?? '')) || undefined,
    serverId: String(row.server_id ?? '') || undefined,
    sha256: String(row.sha256 ?? '') || undefined,
  }
  // Until a server or this device has the whole mail, its time and size are this app's own.
  const isOnServer = Number(row.uid) > 0 || Number(row.uid_validity) > 0
  if (!isOnServer && !traits.sha256) return traits
  return {
    ...traits,
    receivedAt: secondOf(row.date),
    size: Number(row.size) || undefined,
    subject: String(row.subject ?? ''),
  }
}

export function secondOf(time: unknown): number | undefined {
  const ms = new Date((time as Date | string | number | null | undefined) ?? Number.NaN).getTime()
  return Number.isNaN(ms) ? undefined : Math.floor(ms / 1000)
}

const ENVELOPE_TRAITS = ['messageId', 'receivedAt', 'size', 'subject'] as const

/**
 * Only "same" may take over a text, merge, delete or skip a mail. "unknown" lets a row that waits for its UID take it,
 * and nothing more.
 */
export function compareMails(one: MailTraits, other: MailTraits): 'same' | 'different' | 'unknown' {
  for (const decisive of ['sha256', 'serverId'] as const) {
    if (one[decisive] && other[decisive]) return one[decisive] === other[decisive] ? 'same' : 'different'
  }
  // Earlier versions made up other ids.
  const areMadeUp =
    one.messageId !== other.messageId && [one, other].every(mail => isFallbackMessageId(mail.messageId))
  const shared = ENVELOPE_TRAITS.filter(
    trait => one[trait] !== undefined && other[trait] !== undefined && !(trait === 'messageId' && areMadeUp),
  )
  const agrees = (trait: (typeof ENVELOPE_TRAITS)[number]) =>
    trait === 'subject' ? sameSubject(one.subject, other.subject) : one[trait] === other[trait]
  if (!shared.every(agrees)) return 'different'
  return shared.length === ENVELOPE_TRAITS.length ? 'same' : 'unknown'
}

/** Of a mail on a server; in seconds. */
export interface StoredTraits {
  size: number | undefined
  receivedAt: number | undefined
  /** By its Date header. */
  writtenAt: number | undefined
}

export function storedTraitsOf({ size, internalDate, envelope }: Partial<FetchMessageObject>): StoredTraits {
  return {
    size: size || undefined,
    receivedAt: secondOf(internalDate),
    writtenAt: secondOf(envelope?.date),
  }
}

const DAY_SECONDS = 24 * 60 * 60

/**
 * Whether a mail is another one than that of a row with its Message-ID, such as the next of a scanner: it was written after
 * that one came. A server that stores a mail anew, as on the way to another provider, may change its size and its time, and
 * leaves its Date header. That may be far older than both times.
 */
export function isSurelyAnother(row: MailTraits, { size, receivedAt, writtenAt }: StoredTraits): boolean {
  if (!(row.size && size && row.receivedAt && receivedAt && writtenAt)) return false
  const isStoredAnew = row.size !== size && row.receivedAt !== receivedAt
  return isStoredAnew && writtenAt - row.receivedAt > DAY_SECONDS
}
