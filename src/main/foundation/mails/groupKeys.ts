import { parsedJson } from '../rowShaping.ts'

export const SENDER_GROUP_KEY_PREFIX = 'sender:'
export const SINGLE_GROUP_KEY_PREFIX = 'single-'

interface ListRow {
  pid: number
  thread_id?: string | null
  message_id?: string | null
  mail_from?: unknown
}

/**
 * The key that the rows of one list group share. `mode` is "thread", "sender" or "hybrid", which groups the
 * given senders by sender and the rest by conversation; any other mode groups nothing.
 */
export function groupKeyOf(mail: ListRow, mode: string, senderGroupEmails?: ReadonlySet<string>): string {
  if (mode === 'thread') return threadGroupKeyOf(mail)
  if (mode !== 'sender' && mode !== 'hybrid') return singleKeyOf(mail)
  const sender = extractSenderEmail(mail.mail_from)
  if (sender && (mode === 'sender' || senderGroupEmails?.has(sender))) return SENDER_GROUP_KEY_PREFIX + sender
  return mode === 'sender' ? singleKeyOf(mail) : threadGroupKeyOf(mail)
}

function threadGroupKeyOf(mail: ListRow): string {
  return mail.thread_id || mail.message_id || singleKeyOf(mail)
}

function singleKeyOf(mail: ListRow): string {
  return SINGLE_GROUP_KEY_PREFIX + mail.pid
}

/** The first address of a From field in lower case; older rows hold free text, which is taken whole. */
function extractSenderEmail(mailFrom: unknown): string {
  const senders = typeof mailFrom === 'string' ? parsedJson(mailFrom) : mailFrom
  if (senders === undefined && typeof mailFrom === 'string') return mailFrom.toLowerCase()
  return Array.isArray(senders) ? String(senders[0]?.address ?? '').toLowerCase() : ''
}

interface MessageCopy extends Pick<ListRow, 'message_id'> {
  mailbox_id?: string
  date?: Date
  mail_preview?: string | null
}

const HOUR_MS = 3_600_000

/**
 * Finds the copies of messages. They have one id, and come to one folder within an hour with the same text, as directly and
 * by a list, which adds a footer: a device may give all its reports the same id.
 */
export class KnownMessages {
  readonly #folders = new Map<string, Set<unknown>>()
  readonly #previewsByHour = new Map<string, string[]>()

  constructor(mails: readonly MessageCopy[]) {
    for (const mail of mails) this.add(mail)
  }

  add(mail: MessageCopy): void {
    const message = messageOf(mail)
    if (message === null) return
    if (!this.#folders.has(message)) this.#folders.set(message, new Set())
    this.#folders.get(message)!.add(mail.mailbox_id)
    const hour = placeOf(mail, 0)
    if (!this.#previewsByHour.has(hour)) this.#previewsByHour.set(hour, [])
    this.#previewsByHour.get(hour)!.push(mail.mail_preview ?? '')
  }

  hasCopyOf(mail: MessageCopy): boolean {
    const folders = this.#folders.get(messageOf(mail) ?? '')
    if (!folders) return false
    const isElsewhere = folders.size > 1 || !folders.has(mail.mailbox_id)
    const preview = mail.mail_preview ?? ''
    // One that is still to come tells nothing.
    const isOfSameText = (other: string) => other.startsWith(preview) || preview.startsWith(other)
    const cameThen = (hours: number) => this.#previewsByHour.get(placeOf(mail, hours))?.some(isOfSameText)
    return isElsewhere || [0, -1, 1].some(cameThen)
  }
}

function placeOf(mail: MessageCopy, hoursLater: number): string {
  const hour = Math.floor(Number(mail.date) / HOUR_MS) + hoursLater
  return JSON.stringify([messageOf(mail), mail.mailbox_id, hour])
}

/** The mails of `extra` whose message is not among `shown`, one copy of each. */
export function messagesNotShown<M extends MessageCopy>(
  extra: readonly M[],
  shown: readonly MessageCopy[],
): M[] {
  const present = new KnownMessages(shown)
  return extra.filter(mail => {
    const isNew = !present.hasCopyOf(mail)
    if (isNew) present.add(mail)
    return isNew
  })
}

/** The id that all copies of a message have. Different mails may share a made-up one, which names no message. */
export function messageOf({ message_id }: Pick<ListRow, 'message_id'>): string | null {
  return message_id?.includes('@') ? message_id.replace(/__dup_uid\d+$/, '') : null
}
