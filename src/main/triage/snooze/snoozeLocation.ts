import type { ImapFlow } from 'imapflow'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { usableUids } from '#main/connections/imapStoreOps.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { getFullMessageId } from '#main/foundation/mails/messageIds.ts'

/**
 * When a move into the Snoozed folder was cut off, replaying it by UID could move another mail, and dropping the
 * snooze could strand this one. So both folders are searched for the Message-ID first.
 */

/** How the last error of a `snooze_reconciliation` row begins. */
export const RECONCILIATION_INTERRUPTED = 'reconciliation:interrupted-snooze'
export const RECONCILIATION_UNRESOLVED = 'reconciliation:unresolved'

interface ReconciliationPayload {
  original_mailbox_path?: unknown
  target_mailbox_path?: unknown
  message_ids?: unknown
}

type SnoozeLocation =
  /** The mail is in the Snoozed folder. */
  | { kind: 'confirmed'; targetUid: number; targetUidValidity?: number }
  /** It never left its folder. */
  | { kind: 'source-confirmed'; sourceUid: number; sourceUidValidity?: number }
  | { kind: 'unresolved'; reason: string }

interface Look {
  uids: number[]
  uidValidity?: number
}

/** The caller owns the client. Never rejects. */
export async function inspectSnoozeLocation(
  client: ImapFlow | null | undefined,
  { original_mailbox_path: origin, target_mailbox_path: target, message_ids }: ReconciliationPayload,
): Promise<SnoozeLocation> {
  const messageId: unknown = Array.isArray(message_ids) && message_ids[0]
  if (!client) return unresolved('no IMAP client available')
  if (!messageId) return unresolved('payload carries no message id')
  if (!origin || !target) return unresolved('payload carries no mailbox paths')
  const lookInto = (path: unknown) =>
    countInMailbox(client, String(path), getFullMessageId(String(messageId)))
  return decideReconciliation(await lookInto(target), await lookInto(origin))
}

/**
 * Only a single hit in exactly one folder is proof. A miss alone proves nothing: another program may have taken the
 * mail, and some servers search badly. Null stands for a folder that could not be searched.
 */
export function decideReconciliation(target: Look | null, origin: Look | null): SnoozeLocation {
  if (!target || !origin) return unresolved('could not inspect both mailboxes')
  const hits = target.uids.length + origin.uids.length
  if (hits === 0) return unresolved('mail found in neither mailbox')
  if (target.uids.length > 0 && origin.uids.length > 0) return unresolved('mail found in both mailboxes')
  if (hits > 1) return unresolved('ambiguous match')
  return target.uids[0]
    ? { kind: 'confirmed', targetUid: target.uids[0], targetUidValidity: target.uidValidity }
    : { kind: 'source-confirmed', sourceUid: origin.uids[0]!, sourceUidValidity: origin.uidValidity }
}

async function countInMailbox(client: ImapFlow, path: string, messageId: string): Promise<Look | null> {
  const search = async () => {
    const found = await client.search({ header: { 'message-id': messageId } }, { uid: true })
    if (!Array.isArray(found)) return null
    return { uids: usableUids(found), uidValidity: selectedValidityIfPath(client, path) || undefined }
  }
  return withMailboxLock(client, path, search, { description: 'snooze-reconciliation' }).catch(() => null)
}

function unresolved(reason: string): SnoozeLocation {
  return { kind: 'unresolved', reason }
}
