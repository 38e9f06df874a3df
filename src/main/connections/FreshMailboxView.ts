import type { ImapFlow } from 'imapflow'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { buildSequenceString, chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { describeImapError, imapConnectionGoneError, isImapConnectionGone } from './imapErrors.ts'
import { isMailboxSelected } from './imapMailbox.ts'
import { IMAP_UID_CHUNK_SIZE, usableUids } from './imapStoreOps.ts'

/**
 * A connection sees a folder as its last SELECT left it, and a server may answer OK to a command for
 * a UID that the session does not see while doing nothing. Call these inside your lock of the folder,
 * before the first command that names a UID.
 */

/** The highest of the UIDs when it arrived after the SELECT, else 0. */
export function uidBeyondView(
  client: Pick<ImapFlow, 'mailbox'>,
  uids: readonly unknown[] | undefined,
): number {
  const uidNext = client.mailbox ? Number(client.mailbox.uidNext) : 0
  const highest = usableUids(uids).reduce((a, b) => Math.max(a, b), 0)
  return uidNext > 0 && highest >= uidNext ? highest : 0
}

/** True when it selected the folder again. Throws only when that left no folder selected. */
export async function ensureUidsInView(client: ImapFlow, uids: readonly unknown[]): Promise<boolean> {
  const beyond = uidBeyondView(client, uids)
  if (beyond === 0 || !client.mailbox) return false
  const { path, readOnly } = client.mailbox
  try {
    await client.mailboxOpen(path, { readOnly })
    return true
  } catch (error) {
    console.warn(
      `[mailbox-view] could not select ${maskName(path)} again for uid ${beyond}:`,
      describeImapError(error),
    )
    if (!client.mailbox) throw error
    return false
  }
}

/**
 * Those of the UIDs whose mails another program has taken out of the selected folder. A server answers OK to a STORE for
 * them. What can't be told counts as there.
 */
export async function uidsGone(client: ImapFlow, uids: readonly unknown[]): Promise<Set<number>> {
  const asked = usableUids(uids)
  const gone = new Set<number>()
  try {
    // A session hears of what others did with the answer to a command.
    if (asked.length > 0) await client.noop()
    for (const chunk of chunkArray(asked, IMAP_UID_CHUNK_SIZE)) {
      const there = await client.search({ uid: buildSequenceString(chunk) }, { uid: true })
      if (!Array.isArray(there)) continue
      const found = new Set(there)
      for (const uid of chunk) if (!found.has(uid)) gone.add(uid)
    }
  } catch (error) {
    console.warn(
      '[mailbox-view] could not look whether mails have left their folder:',
      describeImapError(error),
    )
  }
  return gone
}

/**
 * The same after a write that may be repeated. Throws when the connection was lost: the mails may have been gone before the
 * server answered.
 */
export async function uidsMissed(client: ImapFlow, uids: readonly unknown[]): Promise<Set<number>> {
  const gone = await uidsGone(client, uids)
  if (isImapConnectionGone(client)) throw imapConnectionGoneError()
  return gone
}

/** Which of the UIDs the selected folder holds now. Null when it cannot tell: they may all be there. */
export async function uidsStillInFolder(
  client: ImapFlow,
  uids: readonly unknown[],
): Promise<Set<number> | null> {
  const wanted = usableUids(uids).join(',')
  if (!client.mailbox || wanted === '') return null
  const { path, readOnly } = client.mailbox
  try {
    await client.mailboxOpen(path, { readOnly })
    const found = isMailboxSelected(client, path) && (await client.search({ uid: wanted }, { uid: true }))
    return Array.isArray(found) ? new Set(found) : null
  } catch (error) {
    console.warn(
      `[mailbox-view] could not look for uids ${wanted} in ${maskName(path)}:`,
      describeImapError(error),
    )
    return null
  }
}
