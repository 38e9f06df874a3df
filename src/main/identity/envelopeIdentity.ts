import {
  generateFallbackFullMessageId,
  legacyFallbackMessageId,
  type MessageEnvelope,
  withoutStoredSuffixes,
} from '#main/foundation/mails/messageIds.ts'
import { messageIdOf, storedMessageIdOf } from './storedId.ts'

// Whether the message that a server holds under a uid is still the mail of a stored row.

type Envelope = (MessageEnvelope & { messageId?: string | null }) | null | undefined

function normalizeMailIdentity(identity: unknown): string {
  return withoutStoredSuffixes(String(identity ?? '').replace(/[<>\s]/g, ''))
}

/** The id that the sync stores for the mail. */
export function identityOfEnvelope(envelope: Envelope): string {
  return envelope ? storedMessageIdOf(envelope) : ''
}

/** Every id that a row of the mail may be stored under. Only to recognise rows, never to store one. */
export function identitiesOfEnvelope(envelope: Envelope): string[] {
  const messageId = messageIdOf(envelope)
  if (messageId) return [messageId]
  return envelope ? [generateFallbackFullMessageId(envelope), legacyFallbackMessageId(envelope)] : []
}

/** The exact test, for callers that delete something when it holds. */
export function identityMatches(rowIdentity: unknown, envelope: Envelope): boolean {
  const identity = normalizeMailIdentity(rowIdentity)
  return identity !== '' && identitiesOfEnvelope(envelope).map(normalizeMailIdentity).includes(identity)
}

/** The tolerant test, for callers that only add to a row: "mismatch" needs a Message-ID on both sides. */
export function checkEnvelopeIdentity(
  rowIdentity: unknown,
  envelope: Envelope,
): 'match' | 'mismatch' | 'unverifiable' {
  const stored = normalizeMailIdentity(rowIdentity)
  const fetched = normalizeMailIdentity(messageIdOf(envelope))
  if (stored === '' || fetched === '') return 'unverifiable'
  if (stored === fetched) return 'match'
  // A copied row gets an id of its own, while the server's copy keeps the message's.
  return stored.endsWith('@local') ? 'unverifiable' : 'mismatch'
}
