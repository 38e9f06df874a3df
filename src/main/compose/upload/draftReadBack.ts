import type { ImapFlow } from 'imapflow'
import { saveAttachments } from '#main/attachments/rows/attachmentRows.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { updateMailByPidInDB } from '#main/intake/rows/MailWriteDAO.ts'
import { getPendravellMessageForImapflowMessage } from '#main/mime/MailParserDAO.ts'
import { parseWithSimpleParser } from '#main/mime/parser/parsedMessage.ts'
import { buildWholeMessageFetchOptions } from '#main/sync/folder/fetchItems.ts'
import type { DraftRevision } from '../drafts/draftRows.ts'
import { isDraftAheadOf } from './DraftUploadDebt.ts'
import type { DraftUpload } from './draftMessage.ts'
import { isDraftDeleted } from './uploadState.ts'

type AppendedRevision = DraftRevision & { mailboxId: string }

/**
 * Gives the draft's row the identity of its new copy, and never its content: the row may have
 * been saved again meanwhile. False, with nothing written, for a draft that was deleted meanwhile.
 */
export async function readBackDraft(
  client: ImapFlow,
  draft: DraftUpload,
  appended: AppendedRevision,
): Promise<boolean> {
  const copy = draft.protection
    ? null
    : await guarded(
        'appendDraftToImap: read-back failed after the APPEND; the row takes the identity only',
        () => fetchCopy(client, appended),
      )

  // No wait from here to the last write: a save or a deletion lands wholly before or after.
  if (isDraftDeleted(draft.pid)) return false
  const isWritten = updateMailByPidInDB(draft.pid, {
    seq: null,
    ...copy?.columns,
    uid: appended.uid,
    uid_validity: appended.uidValidity || null,
    message_id: draft.messageId,
    mailbox_id: appended.mailboxId,
    mail_account_id: appended.accountId,
  })
  // The parts of an older revision would bring back files that the user has removed.
  if (!isWritten || isDraftAheadOf(draft.pid, draft.revision)) return true
  guarded('appendDraftToImap saveAttachments error:', () => {
    db.prepare('DELETE FROM attachments WHERE mail_pid = ? AND draft_local = 0').run(draft.pid)
    db.prepare('UPDATE attachments SET part_id = NULL WHERE mail_pid = ?').run(draft.pid)
    if (copy) saveAttachments(copy.message, draft.pid, copy.parsed)
  })
  return true
}

async function fetchCopy(client: ImapFlow, { accountId, mailboxId, uid }: AppendedRevision) {
  const message = (await client.fetchOne(String(uid), buildWholeMessageFetchOptions(), { uid: true })) || null
  if (!message?.source) return null
  const parsed = await parseWithSimpleParser(message.source)
  const row = await getPendravellMessageForImapflowMessage(message, accountId, mailboxId, uid, parsed)
  if (!row) return null
  const { id, seq, flag_color, flags, mail_references, size } = row
  return { message, parsed, columns: { id, seq, flag_color, flags, mail_references, size } }
}
