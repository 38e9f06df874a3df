import type { ImapFlow } from 'imapflow'
import { isMissingMailboxError } from '#main/connections/imapErrors.ts'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { usableUids } from '#main/connections/imapStoreOps.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { finderOfStoredMails } from './findStoredMails.ts'

/**
 * When a move into the Snoozed folder was cut off, replaying it by UID could move another mail, and dropping the
 * snooze could strand this one. So both folders are searched for the Message-ID first.
 */

/** How the last error of a `snooze_reconciliation` row begins. */
export const RECONCILIATION_INTERRUPTED = 'reconciliation:interrupted-snooze'
export const RECONCILIATION_UNRESOLVED = 'reconciliation:unresolved'

/** The replay found it neither where it was nor in the Snoozed folder. */
export const MOVE_RESOLVED_EXTERNALLY = 'queued move resolved externally'

const NO_CLIENT = 'no IMAP client available'
const NOT_BOTH_SEEN = 'could not inspect both mailboxes'
const NO_MESSAGE_ID = 'payload carries no message id'
const NO_PATHS = 'payload carries no mailbox paths'
export const IN_NEITHER = 'mail found in neither mailbox'
const IN_BOTH = 'mail found in both mailboxes'
const AMBIGUOUS = 'ambiguous match'
/** Another look would find the same. */
export const LOOKED = [NO_MESSAGE_ID, NO_PATHS, IN_NEITHER, IN_BOTH, AMBIGUOUS]
/** Reasons that say nothing about the mail: a later look may well decide. */
export const NOT_LOOKED = [NO_CLIENT, NOT_BOTH_SEEN]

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
  if (!client) return unresolved(NO_CLIENT)
  if (!messageId) return unresolved(NO_MESSAGE_ID)
  if (!origin || !target) return unresolved(NO_PATHS)
  const lookInto = (path: unknown) => findInMailbox(client, String(path), String(messageId))
  return decideReconciliation(await lookInto(target), await lookInto(origin))
}

/**
 * Only a single hit in exactly one folder is proof. A miss alone proves nothing: another program may have taken the
 * mail, and some servers search badly. Null stands for a folder that could not be searched.
 */
export function decideReconciliation(target: Look | null, origin: Look | null): SnoozeLocation {
  if (!target || !origin) return unresolved(NOT_BOTH_SEEN)
  const hits = target.uids.length + origin.uids.length
  if (hits === 0) return unresolved(IN_NEITHER)
  if (target.uids.length > 0 && origin.uids.length > 0) return unresolved(IN_BOTH)
  if (hits > 1) return unresolved(AMBIGUOUS)
  return target.uids[0]
    ? { kind: 'confirmed', targetUid: target.uids[0], targetUidValidity: target.uidValidity }
    : { kind: 'source-confirmed', sourceUid: origin.uids[0]!, sourceUidValidity: origin.uidValidity }
}

async function findInMailbox(client: ImapFlow, path: string, messageId: string): Promise<Look | null> {
  const look = async () => {
    const found = await finderOfStoredMails(client)(messageId)
    if (!found) return null
    return { uids: usableUids(found), uidValidity: selectedValidityIfPath(client, path) || undefined }
  }
  // Where there is no folder there is no mail.
  return withMailboxLock(client, path, look, { description: 'snooze-reconciliation' }).catch(error =>
    isMissingMailboxError(error) ? { uids: [] } : null,
  )
}

function unresolved(reason: string): SnoozeLocation {
  return { kind: 'unresolved', reason }
}
