import type { ImapFlow } from 'imapflow'
import { getFullMessageId, withoutStoredSuffixes } from '#main/foundation/mails/messageIds.ts'
import { identitiesOfEnvelope } from '#main/identity/envelopeIdentity.ts'

const MADE_UP_ID = /^[\da-f]{32}(?!.*@)/
const MOST_WITHOUT_ID = 5_000

/**
 * Finds mails of the selected folder by the ids of their rows; null when the server does not say. What a mail without
 * Message-ID is stored under, no header has.
 */
export function finderOfStoredMails(client: ImapFlow): (messageId: string) => Promise<number[] | null> {
  let withoutId: ReturnType<typeof mailsWithoutId> | undefined
  return async messageId => {
    const header = { 'message-id': getFullMessageId(messageId) }
    const named = await client.search({ header }, { uid: true })
    if (!Array.isArray(named)) return null
    // A sender's own id may look like a made-up one.
    if (named.length > 0 || !MADE_UP_ID.test(messageId)) return named
    withoutId ??= mailsWithoutId(client)
    const found = await withoutId
    return found && (found.get(withoutStoredSuffixes(messageId)) ?? [])
  }
}

/** Their uids, by every id that their rows may have. */
async function mailsWithoutId(client: ImapFlow): Promise<Map<string, number[]> | null> {
  const uids = await client.search({ not: { header: { 'message-id': true } } }, { uid: true })
  if (!Array.isArray(uids)) return null
  const newest = uids.slice(-MOST_WITHOUT_ID)
  const mails = newest.length > 0 ? await client.fetchAll(newest, { envelope: true }, { uid: true }) : []
  const byId = new Map<string, number[]>()
  for (const { uid, envelope } of mails)
    for (const id of identitiesOfEnvelope(envelope)) byId.set(id, [...(byId.get(id) ?? []), uid])
  return byId
}
