import type { EditOutboxPayload } from '#main/compose/channels.ts'
import { createComposeMailWindow } from '#main/compose/composeWindows/createComposeMailWindow.ts'
import { raiseWindowDraftProtection, storedDraftCryptoChoice } from '#main/compose/drafts/draftProtection.ts'
import { draftRowExists, liesInDrafts } from '#main/compose/drafts/draftRows.ts'
import { writeNewDraft } from '#main/compose/drafts/saveDraft.ts'
import { claimDraftWindow, draftWindowFor } from '#main/compose/windows/DraftWindowRegistry.ts'
import { lookForChangesElsewhere } from '#main/compose/windows/draftsElsewhere.ts'
import { parseFromHeader } from '#main/foundation/addresses/addressHeaders.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseRowJsonArray, parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import type { AppWindow } from '#platform/types.ts'
import type { ContentProtection, SendAttachment } from '../channels.ts'
import { withoutPassphrase } from '../crypto/sendCryptoOptions.ts'
import { contentProtection } from '../protection/confidential.ts'
import { attachmentSize } from '../sendChecks.ts'
import {
  deleteOutboxRowKeepAttachments,
  holdReopenedOutboxItem,
  markOutboxRowEditing,
  type OutboxRow,
  releaseReopenedOutboxItem,
  tieToDraft,
} from './OutboxDAO.ts'
import { writtenTextOf } from './outboxTexts.ts'

const CLOSING_MS = 3_000

/**
 * Takes a waiting mail back into a compose window; false when it is being sent. The row goes
 * only once the page has the mail, so a window that fails to load does not take the only copy along.
 */
export async function reopenOutboxItemInCompose(row: OutboxRow): Promise<boolean> {
  if (!markOutboxRowEditing(row.id)) return false
  let handedOver = false
  const release = () =>
    guarded('[OutboxEdit] could not release the item:', () => releaseReopenedOutboxItem(row.id, handedOver))
  holdReopenedOutboxItem(row.id)
  try {
    await windowClosed(draftWindowFor(row.draft_pid))
    const payload = buildEditOutboxPayload(row)
    const draftProtection = contentProtection(payload)
    if (draftWindowFor(payload.draftPid)) {
      console.warn('[OutboxEdit] the draft is open in another window, reopening without it')
      payload.draftPid = null
    }
    const isDraftGone = !draftRowExists(row.draft_pid ?? 0)
    // The outbox may have said so already. The new draft could not tell any more.
    payload.wasTakenUpElsewhere = Boolean(row.draft_pid && isDraftGone && !row.is_confirmed)
    // Nobody would look in the trash for what is written on.
    if (!liesInDrafts(payload.draftPid ?? 0)) payload.draftPid = keepAsDraft(payload, draftProtection)
    const window = createComposeMailWindow({ ...payload, draftProtection }, () => {
      deleteOutboxRowKeepAttachments(row.id)
      handedOver = true
    })
    window.once('closed', release)
    raiseWindowDraftProtection(window, draftProtection)
    claimDraftWindow(payload.draftPid, window)
    lookForChangesElsewhere(window)
  } catch (error) {
    release()
    throw error
  }
  return true
}

/** After a quick undo, the window that has sent the mail still holds its draft. */
async function windowClosed(window: AppWindow | null): Promise<void> {
  if (window)
    await withTimeout(new Promise<void>(resolve => window.once('closed', resolve)), CLOSING_MS, () => {})
}

/**
 * Until the page saves the mail, its window would have the only copy of one without a draft, such as an answer that was
 * typed into a notification.
 */
function keepAsDraft(payload: EditOutboxPayload, protection: ContentProtection | null): number | null {
  const { to, cc, bcc, subject, pgpOptions } = payload
  const method = pgpOptions?.encrypt ? (pgpOptions.method ?? 'pgp') : protection
  const draft = {
    ...{ to, cc, bcc, subject, reply_to: payload.replyTo },
    mail_account_id: payload.mailAccountId,
    from: parseFromHeader(payload.from),
    mail_body: payload.body,
    in_reply_to: payload.inReplyTo,
    forwarded_of: payload.forwardedOf,
    original_account_id: payload.originalAccountId,
    attachments: payload.attachments.map(({ path, filePath = path ?? '', filename }) => ({
      filePath,
      filename,
    })),
    draft_protection: method === 'device' ? 'pgp' : method,
  }
  const { pid } = writeNewDraft(draft, null)
  if (pid) tieToDraft(payload.outboxId, pid)
  return pid
}

function buildEditOutboxPayload(row: OutboxRow): EditOutboxPayload {
  return {
    type: 'editoutbox',
    outboxId: row.id,
    subject: row.subject ?? '',
    mailAccountId: row.mail_account_id,
    from: row.from_address,
    body: writtenTextOf(row),
    to: parseRowJsonArray(row.to_addresses),
    cc: parseRowJsonArray(row.cc_addresses),
    bcc: parseRowJsonArray(row.bcc_addresses),
    replyTo: parseRowJsonArray(row.reply_to),
    inReplyTo: row.in_reply_to || undefined,
    forwardedOf: row.forwarded_of || undefined,
    originalAccountId: row.original_account_id,
    recipientNames: parseRowJsonObject(row.recipient_names_json) as Record<string, string>,
    attachments: parseRowJsonArray<SendAttachment>(row.attachments_json).map(attachment => ({
      ...attachment,
      size: attachmentSize(attachment) || attachment.size,
    })),
    pgpOptions: withoutPassphrase(row.pgp_options_json).options,
    draftCryptoChoice: row.draft_pid ? storedDraftCryptoChoice(row.draft_pid) : null,
    requestReadReceipt: Boolean(row.request_read_receipt),
    draftPid: row.draft_pid,
    postSendAction: row.post_send_action,
  }
}
