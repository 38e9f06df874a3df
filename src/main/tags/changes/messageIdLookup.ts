import type { ImapFlow, SearchObject } from 'imapflow'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { usableUids } from '#main/connections/imapStoreOps.ts'
import { plainMessageId } from '#main/identity/storedId.ts'

/**
 * The UID of a message in the selected folder; null unless exactly one fits. Servers differ in which search finds
 * a Message-ID, so several are tried. Throws when the connection is gone, which must not read as "not there".
 */
export async function resolveUidByMessageId(
  client: ImapFlow,
  messageId: string | null | undefined,
): Promise<number | null> {
  const plain = plainMessageId(messageId ?? '')
  // A search for the empty text would hit any mail.
  if (plain === '') return null
  const searches: SearchObject[] = [
    { header: { 'Message-ID': `<${plain}>` } },
    { header: { 'Message-ID': plain } },
    { header: { 'Message-Id': plain } },
    { gmraw: `rfc822msgid:${plain}` },
    { text: plain },
  ]
  for (const search of searches) {
    const hits = usableUids(await client.search(search, { uid: true }).catch(() => []))
    if (isImapConnectionGone(client)) throw imapConnectionGoneError()
    // The text search also finds the replies that quote the id.
    const isCertain = hits.length === 1 && !search.text
    const uid = isCertain ? hits[0]! : await verifyCandidateByHeader(client, hits, plain)
    if (uid !== null) return uid
  }
  return null
}

/** The one candidate whose envelope carries the Message-ID, which is given without angle brackets. */
async function verifyCandidateByHeader(
  client: ImapFlow,
  candidates: readonly number[],
  plain: string,
): Promise<number | null> {
  const matches: number[] = []
  for (const uid of candidates) {
    const message = await client.fetchOne(String(uid), { envelope: true }, { uid: true }).catch(() => null)
    const found = plainMessageId(message ? (message.envelope?.messageId ?? '') : '')
    if (found.toLowerCase() === plain.trim().toLowerCase()) matches.push(uid)
  }
  return matches.length === 1 ? matches[0]! : null
}
