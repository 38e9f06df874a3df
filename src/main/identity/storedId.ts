import {
  generateFallbackFullMessageId,
  getSanitizedMessageId,
  type MessageEnvelope,
} from '#main/foundation/mails/messageIds.ts'

// One message can have several rows: one in each folder, and two in one folder when the server keeps two
// messages with one Message-ID there. What the user attaches to a message hangs off its identity, not off a row.

/** Keeps the `message_id` of a second copy in one folder unique. Nobody reads the number behind it. */
const DUP_UID_MARKER = '__dup_uid'

/** The id under which a fetched mail is stored: its Message-ID without brackets, or a made-up one. */
export function storedMessageIdOf(envelope: MessageEnvelope & { messageId?: string | null }): string {
  return getSanitizedMessageId(envelope.messageId) || generateFallbackFullMessageId(envelope)
}

export function withDupUidSuffix(messageId: string, uid: number): string {
  return `${messageId}${DUP_UID_MARKER}${uid}`
}

export function stripDupUidSuffix<T extends string | null | undefined>(messageId: T): T {
  return (messageId ? messageId.replace(/__dup_uid\d+$/, '') : messageId) as T
}

export function plainMessageId(raw: string): string {
  return stripDupUidSuffix(getSanitizedMessageId(raw).trim())
}

function isServerMessageId(plain: string): boolean {
  return plain.includes('@')
}

/** Different mails can share a made-up id, so nothing may be copied between rows that were found by one. */
export function isFallbackMessageId(messageId: unknown): boolean {
  const plain = typeof messageId === 'string' ? plainMessageId(messageId) : ''
  return plain !== '' && !isServerMessageId(plain)
}

/** Null without a real Message-ID. The caller then does nothing: a guessed identity would hit another mail. */
export function resolveMailIdentity(
  source: { message_id?: unknown } | null | undefined,
): { value: string; kind: 'message-id' } | null {
  const value = typeof source?.message_id === 'string' ? plainMessageId(source.message_id) : ''
  return isServerMessageId(value) ? { value, kind: 'message-id' } : null
}

/** The server's own id of a message (EMAILID, X-GM-MSGID). It is stored beside the identity, never in it. */
export function resolveServerId(
  source: { emailId?: unknown } | null | undefined,
): { value: string; kind: 'server-id' } | null {
  const value = typeof source?.emailId === 'string' ? source.emailId.trim() : ''
  return value === '' ? null : { value, kind: 'server-id' }
}
