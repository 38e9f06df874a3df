import type { ImapFlow } from 'imapflow'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { IMAP_UID_CHUNK_SIZE, runImapCommandOrThrow, usableUids } from '#main/connections/imapStoreOps.ts'
import { buildSequenceString, chunkArray } from '#main/foundation/mails/sequenceSets.ts'

/** Gmail's X-GM-LABELS on the selected folder, whose lock the caller holds. */

/** A read that failed is never "no labels". */
type LabelRead = { labels: string[] } | { labels?: undefined; error: unknown }

/** A UID that the server did not return has no read. */
export async function fetchGmailLabelsForUids(
  client: ImapFlow,
  uids: readonly number[],
): Promise<Map<number, LabelRead>> {
  const reads = new Map<number, LabelRead>()
  for (const chunk of chunkArray(usableUids(uids), IMAP_UID_CHUNK_SIZE)) {
    const asked = new Set(chunk)
    try {
      for await (const message of client.fetch(
        buildSequenceString(chunk),
        { uid: true, labels: true },
        { uid: true },
      )) {
        if (asked.has(message.uid)) reads.set(message.uid, { labels: [...(message.labels ?? [])] })
      }
      // A client whose connection went away yields no messages and no error.
      if (isImapConnectionGone(client)) throw imapConnectionGoneError()
    } catch (error) {
      for (const uid of chunk) if (!reads.has(uid)) reads.set(uid, { error })
    }
  }
  return reads
}

/** Throws when the server refuses. A label that the account does not have yet comes into being. */
export function storeGmailLabels(
  client: ImapFlow,
  uids: readonly number[] | 'all',
  labels: string[],
  operation: 'add' | 'remove',
): Promise<void> {
  const range = uids === 'all' ? '1:*' : buildSequenceString(uids)
  const detail = uids === 'all' ? 'all mails of a label' : `${uids.length} uids`
  const options = { uid: uids !== 'all', useLabels: true }
  return runImapCommandOrThrow(client, `store label ${operation}`, detail, () =>
    operation === 'add'
      ? client.messageFlagsAdd(range, labels, options)
      : client.messageFlagsRemove(range, labels, options),
  )
}
