import { createHash } from 'node:crypto'
import type { ImapFlow } from 'imapflow'
import { generateStableMessageId } from '#main/foundation/addresses/outgoingAddresses.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { revisionOfDraft } from '../drafts/draftRows.ts'
import { selectFolder } from './draftConnection.ts'
import type { DraftUpload } from './draftMessage.ts'
import { findMessageIds } from './draftRevisions.ts'
import { isUntouchedSinceRestore } from './draftsOnlyHere.ts'

/**
 * A backup brings back the drafts of mails that have been sent since. So the last group of a sent mail's Message-ID is
 * made from that of its draft, which stays the same on every device.
 */

const markOf = (draftId: string) => createHash('sha256').update(draftId).digest('hex').slice(0, 12)

/** For a mail that leaves now; with angle brackets. */
export function messageIdForSending(from: string, draftPid: number | null | undefined): string {
  const identity = draftPid && revisionOfDraft(draftPid)?.identity
  return generateStableMessageId(from, identity ? markOf(plainMessageId(identity)) : undefined)
}

/** Throws when the server does not answer the search. */
export async function wasSentSinceBackup(
  client: ImapFlow,
  { pid, accountId, messageId }: DraftUpload,
): Promise<boolean> {
  const sent = findBySpecialUse(accountId, 'sent')
  if (!sent || !isUntouchedSinceRestore(pid)) return false
  await selectFolder(client, sent.path)
  return (await findMessageIds(client, `-${markOf(messageId)}@`)).length > 0
}
