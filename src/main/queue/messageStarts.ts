import type { ImapFlow } from 'imapflow'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { IMAP_UID_CHUNK_SIZE } from '#main/connections/imapStoreOps.ts'
import { buildSequenceString, chunkArray } from '#main/foundation/mails/sequenceSets.ts'

/** The header with the mail's way and, where that was short, its text. */
const BYTES = 16 * 1024

/**
 * By uid, how the mails begin that the selected folder has. A device may send several reports in one second that agree in
 * Message-ID, subject and size, and so may what two addresses have got of one mail. A copy agrees to the byte: whoever is
 * about to delete a mail for its copy has to look at both. Undefined for a mail that the server does not give out.
 */
export async function readMessageStarts(
  client: ImapFlow,
  uids: Iterable<number>,
): Promise<Map<number, string | undefined>> {
  const starts = new Map<number, string | undefined>()
  for (const chunk of chunkArray([...new Set(uids)], IMAP_UID_CHUNK_SIZE)) {
    const query = { uid: true, source: { start: 0, maxLength: BYTES } }
    // Some servers give the whole message.
    for (const { uid, source } of await client.fetchAll(buildSequenceString(chunk), query, { uid: true }))
      starts.set(uid, source?.toString('latin1', 0, BYTES))
  }
  if (isImapConnectionGone(client)) throw imapConnectionGoneError()
  return starts
}
