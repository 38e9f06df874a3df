import { originalAccountForSend } from '#main/compose/MailIdentityDAO.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { rememberLastUsedSender } from '#main/desktop/composeWindows/NewMailSender.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { networkMonitor } from '#main/sync/NetworkMonitor.ts'
import type { SendOutcome } from './channels.ts'
import { suggestFollowUp } from './followUpSuggestion.ts'
import type { OutgoingMail } from './messageAssembly.ts'
import { addToOutbox } from './outbox/OutboxDAO.ts'
import { generateStableMessageId } from './outgoingAddresses.ts'
import { attachmentLimitRefusal, missingAttachmentRefusal } from './sendChecks.ts'
import type { SendRequest } from './sendRequest.ts'
import { type SendResult, sendSMTPMail } from './sendSMTPMail.ts'

/**
 * Sends a mail that the user wrote, or keeps it in the outbox. Only a network failure queues:
 * after any other failure the mail was refused, and the user must hear of that now.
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
  const mail = { ...withOriginalAccount(request), messageId: generateStableMessageId(request.from) }
  if (!networkMonitor.isOnline) return queue(mail)
  const result = await attemptSend(mail)
  if (result.ok) return result
  if (result.offline) return queue(mail)
  const needsSignIn = result.refusal?.cause === 'reauth-required'
  return { ok: false, error: result.error, ...(needsSignIn && { reauth_required: true }) }
}

async function attemptSend(mail: OutgoingMail): Promise<SendResult & { offline?: boolean }> {
  try {
    return await sendSMTPMail(mail)
  } catch (error) {
    return { ok: false, error: errorMessage(error), offline: isNetworkError(error) }
  }
}

function queue(mail: OutgoingMail): SendOutcome {
  try {
    return { ok: true, queued: true, outboxId: addToOutbox(mail) }
  } catch (error) {
    console.error('[send] Failed to queue mail in outbox:', error)
    return { ok: false, error: errorMessage(error) }
  }
}
