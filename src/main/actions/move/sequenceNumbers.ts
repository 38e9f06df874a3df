import type { ImapFlow } from 'imapflow'
import { IMAP_UID_CHUNK_SIZE } from '#main/connections/imapStoreOps.ts'
import { buildSequenceString, chunkArray } from '#main/foundation/mails/sequenceSets.ts'

/**
 * The sequence numbers of mails in the selected folder, by uid. Moved mails arrive in a row as a rule: when the first
 * and the last lie as far apart in the folder as their uids do, every uid between them is there and needs no question.
 */
export async function fetchSequenceNumbers(
  client: ImapFlow,
  uids: readonly number[],
): Promise<Map<number, number>> {
  const seqOfUid = new Map<number, number>()
  const fetch = async (wanted: number[]) => {
    for (const chunk of chunkArray(wanted, IMAP_UID_CHUNK_SIZE)) {
      const messages = await client.fetchAll(buildSequenceString(chunk), { uid: true }, { uid: true })
      for (const { uid, seq } of messages) seqOfUid.set(uid, seq)
    }
  }
  const ascending = uids.toSorted((a, b) => a - b)
  const [first, last] = [ascending[0]!, ascending.at(-1)!]
  await fetch([first, last])
  const firstSeq = seqOfUid.get(first)
  if (firstSeq && seqOfUid.get(last) === firstSeq + last - first)
    return new Map(uids.map(uid => [uid, firstSeq + uid - first]))
  await fetch(ascending.slice(1, -1))
  return seqOfUid
}
