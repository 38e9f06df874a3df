import type { ImapFlow } from 'imapflow'
import { saveAttachments } from '#main/attachments/rows/attachmentRows.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { plainMessageId, withDupUidSuffix } from '#main/identity/storedId.ts'
import { buildWholeMessageFetchOptions } from '#main/intake/fetchItems.ts'
import { getPendravellMessageForImapflowMessage } from '#main/intake/MailParserDAO.ts'
import { updateMailByPidInDB } from '#main/localCopy/mails/MailWriteDAO.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { type DraftFolder, dropRowsOfCopy } from '../drafts/draftRows.ts'
import { isDraftAheadOf } from './DraftUploadDebt.ts'
import type { DraftUpload } from './draftMessage.ts'

interface AppendedCopy extends DraftFolder {
  mailboxId: string
  uid: number
  uidValidity: number
  size: number
}

type CopyOnServer = Awaited<ReturnType<typeof fetchCopy>>

/** What the server made of the new copy; null when that cannot be had. */
export async function fetchAppendedCopy(client: ImapFlow, appended: AppendedCopy): Promise<CopyOnServer> {
  return guarded(
    'appendDraftToImap: read-back failed after the APPEND; the row takes the identity only',
    () => fetchCopy(client, appended),
    null,
  )
}

/**
 * Gives the draft's row the identity of its new copy, and never its content: the row may have
 * been saved again meanwhile. For the caller's transaction.
 */
export function takeOverCopy(draft: DraftUpload, appended: AppendedCopy, copy: CopyOnServer): void {
  const { mailboxId, accountId, uid, uidValidity, size } = appended
  dropRowsOfCopy(mailboxId, uid, draft.pid)
  const isWritten = updateMailByPidInDB(draft.pid, {
    id: null,
    seq: null,
    size,
    ...copy?.columns,
    uid,
    uid_validity: uidValidity || null,
    message_id: storedIdFor(draft, appended),
    mailbox_id: mailboxId,
    mail_account_id: accountId,
  })
  // The parts of an older revision would bring back files that the user has removed.
  if (!isWritten || isDraftAheadOf(draft.pid, draft.revision)) return
  guarded('appendDraftToImap saveAttachments error:', () => {
    db.prepare('DELETE FROM attachments WHERE mail_pid = ? AND draft_local = 0').run(draft.pid)
    db.prepare('UPDATE attachments SET part_id = NULL WHERE mail_pid = ?').run(draft.pid)
    if (copy) saveAttachments(copy.message, draft.pid, copy.parsed)
  })
}

/** Another device may have continued the draft at the same time: both texts stay, each in a row of its own. */
function storedIdFor({ pid, messageId }: DraftUpload, { mailboxId, uid }: AppendedCopy): string {
  const rows = db
    .prepare<[string, number, string], { pid: number; id: string | null }>(
      'SELECT pid, message_id AS id FROM mails WHERE mailbox_id = ? AND (pid = ? OR message_id = ?)',
    )
    .all(mailboxId, pid, messageId)
  const own = rows.find(row => row.pid === pid)?.id
  if (own && plainMessageId(own) === messageId) return own
  return rows.some(row => row.id === messageId) ? withDupUidSuffix(messageId, uid) : messageId
}

async function fetchCopy(client: ImapFlow, { accountId, mailboxId, uid }: AppendedCopy) {
  const message = (await client.fetchOne(String(uid), buildWholeMessageFetchOptions(), { uid: true })) || null
  if (!message?.source) return null
  const parsed = await parseMessage(message.source)
  const row = await getPendravellMessageForImapflowMessage(message, accountId, mailboxId, uid, parsed)
  if (!row) return null
  const { id, seq, flag_color, flags, mail_references, size } = row
  return { message, parsed, columns: { id, seq, flag_color, flags, mail_references, size } }
}
