import { hash } from 'node:crypto'
import type { ImapFlow } from 'imapflow'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { buildSequenceString, chunkArray } from '#main/foundation/mails/sequenceSets.ts'

/** The header with the mail's way and, where that was short, its text. */
const BYTES = 16 * 1024

export const startOf = (source: Buffer) => hash('sha256', source.subarray(0, BYTES))

/** Some servers give the whole message. */
const MAILS_AT_ONCE = 50

/**
 * By uid, a digest of how a mail of the selected folder begins; undefined where the server does not give it out. A device may
 * send several reports in one second that agree in Message-ID, subject and size, and so may what two addresses have got of
 * one mail. A copy agrees to the byte: whoever is about to delete a mail for its copy has to look at both.
 */
export async function readMessageStarts(
  client: ImapFlow,
  uids: Iterable<number>,
): Promise<Map<number, string | undefined>> {
  const starts = new Map<number, string | undefined>()
  for (const chunk of chunkArray([...new Set(uids)], MAILS_AT_ONCE)) {
    const query = { uid: true, source: { start: 0, maxLength: BYTES } }
    for (const { uid, source } of await client.fetchAll(buildSequenceString(chunk), query, { uid: true }))
      starts.set(uid, source && startOf(source))
  }
  if (isImapConnectionGone(client)) throw imapConnectionGoneError()
  return starts
}
