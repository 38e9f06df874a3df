import { createHash } from 'node:crypto'

/** The Message-ID as `mails.message_id` holds it: without angle brackets. */
export function getSanitizedMessageId<T extends string | null | undefined>(messageId: T): T {
  if (typeof messageId !== 'string' || !messageId.includes('<')) return messageId
  return messageId.replace(/[<>]/g, '') as T
}

/**
 * What a stored id carries behind the Message-ID: `__namesake…` tells different mails that share one apart,
 * `__dup_uid…` the copies of one mail in a folder.
 */
const STORED_SUFFIXES = /(?:__namesake\d+_\d+)?(?:__dup_uid\d+)?$/

export function withoutStoredSuffixes(messageId: string): string {
  return messageId.replace(STORED_SUFFIXES, '')
}

/** The Message-ID as headers carry it: in angle brackets. Takes a stored one too. */
export function getFullMessageId<T extends string | null | undefined>(messageId: T): T {
  if (!messageId || messageId.includes('<')) return messageId
  return `<${withoutStoredSuffixes(messageId)}>` as T
}

/** What is read of the envelope that the IMAP client reports. */
export interface MessageEnvelope {
  from?: ReadonlyArray<{ address?: string | null }> | null
  subject?: string | null
  /** Of a subject in another charset: as earlier versions read it, with replacement characters. Made-up ids stay so. */
  subjectAsUtf8?: string | undefined
  /** The senders as the server lists them, where they were corrected. Made-up ids stay so, too. */
  fromAsListed?: ReadonlyArray<{ address?: string | null }> | undefined
  date?: Date | string | null
}

/**
 * The id under which a mail without a Message-ID is stored. It has no "@",
 * which tells it from a real one, and it never identifies a message: mails of
 * one sender with one subject sent within one second share it.
 */
export function generateFallbackFullMessageId(envelope: MessageEnvelope): string {
  const listed = sendersAsListed(envelope)
  const senders = Array.isArray(listed)
    ? listed.map(sender => (sender?.address ?? '').trim().toLowerCase()).filter(address => address !== '')
    : []
  return md5(
    JSON.stringify(['fallback-2', senders, String(subjectInIds(envelope) ?? ''), wholeSecond(envelope.date)]),
  )
}

/** The id that rows stored by earlier versions carry: only to recognise them, never to store one. */
export function legacyFallbackMessageId(envelope: MessageEnvelope): string {
  return md5(`<${sendersAsListed(envelope)}${subjectInIds(envelope)}${envelope.date}>`)
}

export const sendersAsListed = ({ from, fromAsListed }: MessageEnvelope) => fromAsListed ?? from

const subjectInIds = ({ subject, subjectAsUtf8 }: MessageEnvelope) => subjectAsUtf8 ?? subject

function wholeSecond(date: Date | string | null | undefined): string {
  if (date === null || date === undefined) return ''
  const time = new Date(date).getTime()
  return Number.isNaN(time) ? String(date) : new Date(Math.floor(time / 1000) * 1000).toISOString()
}

function md5(text: string): string {
  return createHash('md5').update(text, 'utf8').digest('hex')
}
