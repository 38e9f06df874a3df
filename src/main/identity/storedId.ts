import {
  generateFallbackFullMessageId,
  getSanitizedMessageId,
  type MessageEnvelope,
  withoutStoredSuffixes,
} from '#main/foundation/mails/messageIds.ts'

// One message can have several rows: one in each folder, and two in one folder when the server keeps it twice there.
// What the user attaches to a message hangs off its identity, not off a row. Another message with the same Message-ID
// has an identity of its own (`namesakes.ts`).

/** Keeps the `message_id` of a second copy in one folder unique. Nobody reads the number behind it. */
const DUP_UID_MARKER = '__dup_uid'

/** Stands between the Message-ID and what tells its mails apart. */
export const NAMESAKE_MARKER = '__namesake'

/** A fetched mail's Message-ID without brackets. No sender can write one that passes for the stored id of another mail. */
export function messageIdOf(envelope: { messageId?: string | null } | null | undefined): string {
  return (getSanitizedMessageId(envelope?.messageId) ?? '').replace(/__(?=dup_uid|namesake)/g, '__-')
}

/** The id under which a fetched mail is stored: its Message-ID, or a made-up one. */
export function storedMessageIdOf(envelope: MessageEnvelope & { messageId?: string | null }): string {
  return messageIdOf(envelope) || generateFallbackFullMessageId(envelope)
}

export function withDupUidSuffix(messageId: string, uid: number): string {
  return `${messageId}${DUP_UID_MARKER}${uid}`
}

export function stripDupUidSuffix<T extends string | null | undefined>(messageId: T): T {
  return (messageId ? messageId.replace(/__dup_uid\d+$/, '') : messageId) as T
}

/** The Message-ID without brackets and without what stored ids carry behind it. */
export function plainMessageId(raw: string): string {
  return withoutStoredSuffixes(getSanitizedMessageId(raw).trim())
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
  const value =
    typeof source?.message_id === 'string'
      ? stripDupUidSuffix(getSanitizedMessageId(source.message_id).trim())
      : ''
  return isServerMessageId(value) ? { value, kind: 'message-id' } : null
}

/** The server's own id of a message (EMAILID, X-GM-MSGID). It is stored beside the identity, never in it. */
export function resolveServerId(
  source: { emailId?: unknown } | null | undefined,
): { value: string; kind: 'server-id' } | null {
  const value = typeof source?.emailId === 'string' ? source.emailId.trim() : ''
  return value === '' ? null : { value, kind: 'server-id' }
}
