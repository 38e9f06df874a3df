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

/** The mails of `extra` whose message is not among `shown`, one copy of each. */
export function messagesNotShown<M extends Pick<ListRow, 'message_id'>>(
  extra: readonly M[],
  shown: readonly Pick<ListRow, 'message_id'>[],
): M[] {
  const present = new Set(shown.map(messageOf))
  return extra.filter(mail => {
    const message = messageOf(mail)
    if (message === null) return true
    return !present.has(message) && present.add(message)
  })
}

/** The id that all copies of a message have. Different mails may share a made-up one, which names no message. */
export function messageOf({ message_id }: Pick<ListRow, 'message_id'>): string | null {
  return message_id?.includes('@') ? message_id.replace(/__dup_uid\d+$/, '') : null
}
