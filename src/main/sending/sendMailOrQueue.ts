import { rememberLastUsedSender } from '#main/compose/composeWindows/NewMailSender.ts'
import { messageIdForSending } from '#main/compose/upload/sentDrafts.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { originalAccountForSend } from '#main/identity/MailIdentityDAO.ts'
import { wasThreadEnded } from '#main/mime/parser/messageThreads.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import type { SendOutcome } from './channels.ts'
import { suggestFollowUp } from './followUpSuggestion.ts'
import type { OutgoingMail } from './messageAssembly.ts'
import { clearAwayDelivered } from './outbox/deliveredMail.ts'
import {
  addToOutbox,
  endDirectSend,
  getOutboxItemForEdit,
  holdWhileSending,
  removeFromOutbox,
  withFilesForOutbox,
} from './outbox/OutboxDAO.ts'
import { announceDelivery } from './outbox/outboxNotices.ts'
import { attachmentLimitRefusal, missingAttachmentRefusal } from './sendChecks.ts'
import type { SendRequest } from './sendRequest.ts'
import { type SendResult, sendSMTPMail } from './sendSMTPMail.ts'

/** A window waits this long for the server. */
const PATIENCE_MS = 10_000

/**
 * Sends a mail that the user wrote, or keeps it in the outbox. Only a network failure and a slow server queue:
 * after any other failure the mail was refused, and the user must hear of that now. The draft goes
 * with the mail.
 */
export async function sendMailOrQueue(request: SendRequest): Promise<SendOutcome> {
  const outcome = await sendOrQueueOnce(request)
  if (!outcome.ok) return outcome
  rememberLastUsedSender(request.mail_account_id, request.from)
  if (!outcome.queued)
    guarded('[send] could not suggest a follow-up:', () =>
      suggestFollowUp(request, outcome.messageId, outcome.rejectedRecipients),
    )
  return outcome
}

/** For a mail that is the side effect of another action: it never waits in the outbox. */
export async function trySendMailOnce(
  mail: OutgoingMail,
): Promise<{ ok: true; messageId: string } | { ok: false; error: string; transient: boolean }> {
  const result = await attemptSend(mail)
  if (result.ok) return { ok: true, messageId: result.messageId }
  return { ok: false, error: result.error, transient: result.offline === true }
}

/** Which account holds the answered mail is settled now, while that mail is where the user saw it. */
export function withOriginalAccount(request: SendRequest): SendRequest {
  const { mail_account_id, inReplyTo, forwardedOf, originalAccountId } = request
  return {
    ...request,
    originalAccountId: originalAccountForSend(mail_account_id, inReplyTo || forwardedOf, originalAccountId),
  }
}

async function sendOrQueueOnce(request: SendRequest): Promise<SendOutcome> {
  const { attachments = [] } = request
  const error =
    missingAttachmentRefusal(attachments) ?? attachmentLimitRefusal(request.mail_body, attachments)
  if (error) return { ok: false, error }
  const messageId = messageIdForSending(request.from, request.draftPid)
  const mail = { ...withOriginalAccount(request), messageId }
  const { isOnline } = networkMonitor
  try {
    // Also a mail that leaves at once: whatever ends the app meanwhile, the next start finds it there.
    const outboxId = await withFilesForOutbox(mail, () => addToOutbox(mail, isOnline ? 'sending' : 'pending'))
    if (!isOnline) return { ok: true, queued: true, outboxId }
    const caller = { isWaiting: true }
    const sending = holdWhileSending(outboxId, sendFromOutbox(outboxId, mail, caller))
    return await withTimeout(sending, PATIENCE_MS, () => {
      caller.isWaiting = false
      return { ok: true, queued: true, outboxId, isSending: true } as const
    })
  } catch (error) {
    console.error('[send] Failed to queue mail in outbox:', error)
    return { ok: false, error: errorMessage(error) }
  }
}

async function sendFromOutbox(
  outboxId: number,
  mail: SendRequest,
  caller: { isWaiting: boolean },
): Promise<SendOutcome> {
  const result = await attemptSend(mail)
  if (result.ok) {
    const row = getOutboxItemForEdit(outboxId)
    clearAwayDelivered(outboxId, mail.draftPid)
    if (row && !caller.isWaiting) announceDelivery(row, result.messageId, result.rejectedRecipients)
    return result
  }
  // To a caller who has gone, the outbox's own next try tells what is wrong.
  if (result.offline || !caller.isWaiting) {
    endDirectSend(outboxId, 'pending')
    return { ok: true, queued: true, outboxId }
  }
  // During a quit nobody reads the answer, and the next start shows the refusal in the outbox.
  if (isLeaving()) endDirectSend(outboxId, 'failed', result.error)
  else removeFromOutbox(outboxId)
  const needsSignIn = result.refusal?.cause === 'reauth-required'
  return { ok: false, error: result.error, ...(needsSignIn && { reauth_required: true }) }
}

async function attemptSend(mail: OutgoingMail): Promise<SendResult & { offline?: boolean }> {
  try {
    return await sendSMTPMail(mail)
  } catch (error) {
    const offline = isNetworkError(error) || wasThreadEnded(error)
    return { ok: false, error: errorMessage(error), offline }
  }
}
