import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { isFallbackMessageId, plainMessageId, stripDupUidSuffix } from '#main/identity/storedId.ts'
import { bareSubject } from './shared/bareSubject.ts'

// Which mails are one conversation. The build of a whole account and the threading of a single mail both ask here, and
// only look up the mails that an id may mean.

/** The ending of the id that a build gives a row without any Message-ID. */
export const SYNTHETIC_MESSAGE_ID_SUFFIX = '@synthetic.invalid'

const PLAIN_PREFIXES =
  're|res|fw|fwd|aw|wg|ant|antw|ré|rép|tr|rv|ri|rif|i|enc|doorst|sv|vs|odp|pd|otv|תגובה|השב|رد|回复|转发'
const COUNTED_PREFIX = '(?:re|fw|fwd|aw|wg)\\s*[[(]\\d+[\\])]'
const SUBJECT_PREFIXES = new RegExp(`^(?:(?:${PLAIN_PREFIXES}|${COUNTED_PREFIX})\\s*:\\s*)+`, 'i')

const WORD = /[\p{L}\p{M}\p{N}]+/gu
const UNSPACED_SCRIPT =
  /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u

type Subject = string | null | undefined

/** Lower case, without reply and forward prefixes: mails whose headers lead nowhere are grouped by it. */
export function normalizeSubject(subject: Subject): string {
  return (subject ?? '').trim().replace(SUBJECT_PREFIXES, '').replace(/\s+/g, ' ').toLowerCase()
}

/** The distinct words of a subject, without prefixes, list tags and "(was: …)" notes. */
export function threadSubjectKey(subject: Subject): string {
  const words = (bareSubject(subject).match(WORD) ?? []).filter(
    word => word.length > 1 || UNSPACED_SCRIPT.test(word),
  )
  return [...new Set(words)].join(' ')
}

/** The headers tie the two mails together already, so little is asked: more than half of the shorter key. */
export function threadSubjectKeysAgree(a: string, b: string): boolean {
  if (a === '' || b === '' || a === b) return true
  if (UNSPACED_SCRIPT.test(a + b) && (a.includes(b) || b.includes(a))) return true
  const wordsOfA = a.split(' ')
  const wordsOfB = b.split(' ')
  const shared = new Set(wordsOfA).intersection(new Set(wordsOfB)).size
  return 2 * shared > Math.min(wordsOfA.length, wordsOfB.length)
}

export interface ReportColumns {
  is_reaction?: unknown
  is_bounce?: unknown
  is_read_receipt?: unknown
}

export function isThreadReport(row: ReportColumns | null | undefined): boolean {
  return [row?.is_reaction, row?.is_bounce, row?.is_read_receipt].some(value => Number(value) === 1)
}

/** A message, whichever of its copies was read. */
export interface Message {
  /** A reaction, bounce or read receipt. */
  readonly isReport: boolean
  readonly subjectKey: string
}

/** A reply on a new topic does not; a report stays with the mail that it names, whatever its subject. */
export function fitsBelow(reply: Message, parent: Message): boolean {
  return reply.isReport || threadSubjectKeysAgree(reply.subjectKey, parent.subjectKey)
}

/** A scanner may give all its mails one Message-ID: no more of them are compared with a reply. */
export const MAX_NAMESAKES = 64

/** What the headers of a mail name. */
export interface NamedIds {
  inReplyTo: string[]
  /** Oldest first, each once, and never the mail itself. */
  references: string[]
  /** The Message-ID of a mail that names no other and had come to another address of the user's before. */
  sharedId?: string
}

/** `isClean` tells whether the References are stored like this, too. */
export function namedIdsOf(
  messageId: string | null,
  { in_reply_to, mail_references }: { in_reply_to: unknown; mail_references: unknown },
  isSecondDelivery: boolean,
): NamedIds & { isClean: boolean } {
  const stored = idsIn(mail_references)
  const references = [...new Set(stored)].filter(id => id !== messageId)
  // As a rule it is a single id.
  const isList = typeof in_reply_to !== 'string' || in_reply_to === '' || in_reply_to.startsWith('[')
  const inReplyTo = isList ? idsIn(in_reply_to) : [in_reply_to]
  const namesNone = inReplyTo.length + references.length === 0
  return {
    inReplyTo,
    references,
    ...(namesNone && messageId && isSecondDelivery && { sharedId: plainMessageId(messageId) }),
    isClean: references.length === stored.length,
  }
}

function idsIn(list: unknown): string[] {
  return parseRowJsonArray(list).filter((id): id is string => typeof id === 'string' && id !== '')
}

/**
 * The mail that a reply hangs below: the first that it names and fits below, In-Reply-To before the newest reference.
 * `named` gives the messages that an id may mean, and the reply itself where it means that. A reply on a new topic
 * names others, fits below none, and starts a conversation of its own.
 */
export function findParent<M extends Message>(
  reply: M,
  { inReplyTo, references, sharedId }: NamedIds,
  named: (id: string) => readonly M[],
): { parent?: M; isNewTopic: boolean } {
  let isNewTopic = false
  for (const id of [...inReplyTo.slice(0, 1), ...references.toReversed()]) {
    const messages = named(id)
    const parent = messages.find(message => message !== reply && fitsBelow(reply, message))
    if (parent) return { parent, isNewTopic: false }
    if (messages[0] && messages[0] !== reply) isNewTopic = true
  }
  const first = sharedId && named(sharedId)[0]
  if (first && first !== reply) return { parent: first, isNewTopic }
  return { isNewTopic }
}

/** The id of the conversation rooted at this row. Different mails may share a made-up id, so it needs the pid. */
export function builderThreadId(
  accountId: number,
  messageId: string | null | undefined,
  pid?: number | null,
): string | null {
  if (!messageId) return null
  const id = stripDupUidSuffix(messageId)
  if (!isFallbackMessageId(id)) return `${accountId}:${id}`
  return Number(pid) > 0 ? `${accountId}:${id}#${pid}` : null
}
