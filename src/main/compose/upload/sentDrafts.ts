import type { ImapFlow } from 'imapflow'
import { db } from '#main/database/sqliteDatabase.ts'
import { generateStableMessageId } from '#main/foundation/addresses/outgoingAddresses.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { revisionOfDraft } from '../drafts/draftRows.ts'
import { selectFolder } from './draftConnection.ts'
import { type DraftUpload, draftMark } from './draftMessage.ts'
import { findByField } from './draftRevisions.ts'
import { isUntouchedSinceRestore } from './draftsOnlyHere.ts'

/**
 * A backup brings back the drafts of mails that have been sent since. So the last group of a sent mail's Message-ID is
 * made from that of its draft, which stays the same on every device.
 */

/** For a mail that leaves now; with angle brackets. */
export function messageIdForSending(from: string, draftPid: number | null | undefined): string {
  const identity = draftPid && revisionOfDraft(draftPid)?.identity
  return generateStableMessageId(from, identity ? draftMark(plainMessageId(identity)) : undefined)
}

const ID_OF_SENT_MAIL = /^<?[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-([\da-f]{12})@/

/** The mark of the draft that a mail of this app was; it fits no draft if there was none. */
export function markOfSentMail(messageId: string | null | undefined): string | undefined {
  return ID_OF_SENT_MAIL.exec(messageId ?? '')?.[1]
}

/** In the folders of all accounts, as the user may have chosen another sender. */
const IS_AMONG_SENT_ROWS = `
  SELECT 1 FROM mailboxes folder JOIN mails sent ON sent.mailbox_id = folder.id
  WHERE folder.special_use = 'sent' AND sent.date >= (SELECT date FROM mails WHERE pid = @pid)
    AND instr(sent.message_id, '-' || @mark || '@')`

/** Throws when the server does not answer the search. */
export async function wasSentSinceBackup(
  client: ImapFlow,
  { pid, accountId, messageId }: DraftUpload,
): Promise<boolean> {
  if (!isUntouchedSinceRestore(pid)) return false
  const mark = draftMark(messageId)
  if (db.prepare(IS_AMONG_SENT_ROWS).get({ pid, mark })) return true
  // The server may know more than the last sync.
  const sent = findBySpecialUse(accountId, 'sent')
  if (!sent) return false
  await selectFolder(client, sent.path)
  return (await findByField(client, 'Message-ID', `-${mark}@`)).length > 0
}
