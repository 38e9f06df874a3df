import { rememberLastUsedSender } from '#main/compose/composeWindows/NewMailSender.ts'
import { messageIdForSending } from '#main/compose/upload/sentDrafts.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { originalAccountForSend } from '#main/identity/MailIdentityDAO.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import type { Page } from '#platform/types.ts'
import type { SendOutcome } from './channels.ts'
import { suggestFollowUp } from './followUpSuggestion.ts'
import { clearAwayDelivered } from './outbox/deliveredMail.ts'
import {
  addToOutbox,
  addWithFiles,
  broadcastOutboxStatus,
  getOutboxItemForEdit,
  holdWhileSending,
  settleRow,
} from './outbox/OutboxDAO.ts'
import { leaveToUser, processOutboxWhenFree, settleAttempt } from './outbox/processOutbox.ts'
import { narrowToRest } from './outbox/restOfMail.ts'
import type { SendRequest } from './sendRequest.ts'
import { sendSMTPMail, wasCutOff } from './sendSMTPMail.ts'

/** A window waits this long for the server. */
const PATIENCE_MS = 10_000

/** That of the window which waits for the answer; it may crash. */
type SendingPage = Pick<Page, 'isDestroyed'>

/**
 * Sends a mail that the user wrote, or keeps it in the outbox. Only a network failure and a slow server queue:
 * of any other failure the user must hear now. The draft goes
 * with the mail.
 */
export async function sendMailOrQueue(request: SendRequest, page?: SendingPage): Promise<SendOutcome> {
  const outcome = await sendOrQueueOnce(request, page)
  if (!outcome.ok) return outcome
  rememberLastUsedSender(request.mail_account_id, request.from)
  if (!outcome.queued)
    guarded('[send] could not suggest a follow-up:', () =>
      suggestFollowUp(request, outcome.messageId, outcome.rejectedRecipients),
    )
  return outcome
}

/**
 * The mail as the outbox keeps it. Its Message-ID comes from its draft, which another device may send before this mail
 * leaves; and the answered mail is still in the account where the user saw it.
 */
export function readyForOutbox(request: SendRequest) {
  const { mail_account_id, from, draftPid, inReplyTo, forwardedOf, originalAccountId } = request
  return {
    ...request,
    messageId: messageIdForSending(from, draftPid),
    originalAccountId: originalAccountForSend(mail_account_id, inReplyTo || forwardedOf, originalAccountId),
  }
}

async function sendOrQueueOnce(request: SendRequest, page?: SendingPage): Promise<SendOutcome> {
  const mail = readyForOutbox(request)
  const { isOnline } = networkMonitor
  try {
    // Also a mail that leaves at once: whatever ends the app meanwhile, the next start finds it there.
    let isWaiting = true
    const isAwaited = () => isWaiting && !page?.isDestroyed()
    const { outboxId, sending } = await addWithFiles(mail, stored => {
      const outboxId = addToOutbox(stored, isOnline ? 'sending' : 'pending')
      if (!isOnline) return { outboxId }
      // In the same turn: a run of the outbox that comes next would take the attempt for an interrupted one, and send again.
      const sending = Promise.resolve().then(() => sendFromOutbox(outboxId, mail, isAwaited))
      return { outboxId, sending: holdWhileSending(outboxId, sending) }
    })
    if (!sending) {
      void guarded('[send] the outbox could not be run:', processOutboxWhenFree)
      return { ok: true, queued: true, outboxId }
    }
    return await withTimeout(sending, PATIENCE_MS, () => {
      isWaiting = false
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
  isAwaited: () => boolean,
): Promise<SendOutcome> {
  const queued = getOutboxItemForEdit(outboxId)
  if (queued && (await leaveToUser(queued))) {
    broadcastOutboxStatus()
    return { ok: true, queued: true, outboxId }
  }
  const result = await sendSMTPMail({
    ...mail,
    noteUnreached: addresses => narrowToRest(outboxId, addresses),
  })
  if (result.ok) {
    const row = isAwaited() ? undefined : getOutboxItemForEdit(outboxId)
    if (!row) {
      clearAwayDelivered(outboxId, mail.draftPid, result.rejectedRecipients)
      return result
    }
    // This also tells the user, in the window's place. The row may name only the last recipients by now.
    const { to: to_addresses, cc: cc_addresses = [], bcc: bcc_addresses = [] } = mail
    settleAttempt({ ...row, to_addresses, cc_addresses, bcc_addresses, named_json: null }, result)
    return { ok: true, queued: true, outboxId }
  }
  // The window still has the mail, and tells why it did not leave. During a quit nobody would read that.
  if (isAwaited() && !wasCutOff(result) && !isLeaving()) {
    settleRow(outboxId)
    const needsSignIn = result.signInRefusal?.cause === 'reauth-required'
    return { ok: false, error: result.error, ...(needsSignIn && { reauth_required: true }) }
  }
  const row = getOutboxItemForEdit(outboxId)
  if (row) settleAttempt(row, result)
  broadcastOutboxStatus()
  return { ok: true, queued: true, outboxId }
}
