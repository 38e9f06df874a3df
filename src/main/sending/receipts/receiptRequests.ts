import { smtpSignInGate } from '#main/connections/AccountSignInGate.ts'
import { generateStableMessageId } from '#main/foundation/addresses/outgoingAddresses.ts'
import { guarded } from '#main/foundation/failures.ts'
import { hasMailFlag } from '#main/foundation/flags/flagLists.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { getMailForMailPid } from '#main/localCopy/mails/mailsByPid.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { markMdnSentKeywordOnServer, readFlagsOnServer } from '#main/tags/marks/markKeywords.ts'
import { app } from '#platform/app.ts'
import type { ReceiptMode, SendingRequests } from '../channels.ts'
import { AnswerLostError, deliverRawMessage, freshSmtpCredentials, trySmtpSignIn } from '../deliverMessage.ts'
import { explainFailure } from '../sendSMTPMail.ts'
import { mayAnswerReceiptRequest } from '../shared/MdnRequestPolicy.ts'
import { buildMdnResponse } from './MdnResponseBuilder.ts'
import {
  findReadReceiptPids,
  getReadReceiptStatus,
  getReadReceiptStatusBatch,
  markMdnResponseSent,
  type ReceiptRequest,
  receiptRequestOfMail,
  receiptRequestState,
} from './ReadReceiptDAO.ts'

/** A long sync may have the account's only connection. */
const PATIENCE_MS = 5_000

/** The automatic receipt and a click may come together, or two windows show one mail. */
const mdnSendsInFlight = new Set<number>()

export const receiptRequests = {
  'get-read-receipts-for-message': async (_event, messageId, accountId) => {
    const mails = await Promise.all(
      findReadReceiptPids(messageId, accountId).map(pid => getMailForMailPid(pid)),
    )
    return mails.flatMap(mail => mail ?? [])
  },
  'get-read-receipt-status': (_event, messageId, accountId) => getReadReceiptStatus(messageId, accountId),
  'get-read-receipt-status-batch': (_event, messageIds, accountId) =>
    getReadReceiptStatusBatch(messageIds, accountId),
  'get-mdn-request-state': (_event, pid) => receiptRequestState(pid),
  'dismiss-mdn-request': (_event, pid) => markMdnResponseSent(pid),
  'send-mdn-response': (_event, pid, mode) =>
    sendMdnResponse(Number(pid), mode === 'automatic' ? mode : 'manual'),
} satisfies Handlers

/** Only the pid comes from the page: the request is judged again. A receipt is never queued and leaves no Sent copy. */
async function sendMdnResponse(
  pid: number,
  mode: ReceiptMode,
): Promise<ReturnType<SendingRequests['send-mdn-response']>> {
  const request = receiptRequestOfMail(pid)
  if (!request) return { ok: false, error: 'Mail not found' }
  if (request.reason === 'answered' || mdnSendsInFlight.has(pid))
    return { ok: false, refused: 'already-sent' }
  if (!request.address || !mayAnswerReceiptRequest(request.verdict, request.behavior, mode)) {
    console.log(`[MDN] No read receipt for mail pid=${pid} (${mode}): ${request.reason ?? request.verdict}`)
    return { ok: false, refused: 'not-allowed' }
  }
  mdnSendsInFlight.add(pid)
  try {
    const deliver = await readyToDeliver(request, request.address, mode)
    // Right after a wake-up, this device doesn't know yet what others have done.
    const flags = await withTimeout(readFlagsOnServer(pid), PATIENCE_MS, () => undefined)
    if (hasMailFlag(flags, 'mdnsent')) {
      markMdnResponseSent(pid)
      return { ok: false, refused: 'already-sent' }
    }
    // Whoever has moved or deleted it on another device may have answered there.
    if (flags === null && mode === 'automatic') return { ok: false, refused: 'not-allowed' }
    await deliver()
  } catch (error) {
    console.error('[MDN] Failed to send read receipt:', error)
    // It may have arrived, and unasked it would leave again each time the mail is opened.
    if (mode === 'automatic' && error instanceof AnswerLostError) markMdnResponseSent(pid)
    return { ok: false, error: (await explainFailure(error, request.mailAccountId)).text }
  } finally {
    mdnSendsInFlight.delete(pid)
  }
  guarded('[MDN] Could not mark the request as answered:', () => markMdnResponseSent(pid))
  void markMdnSentKeywordOnServer(pid)
  console.log(`[MDN] Sent read receipt for mail pid=${pid}`)
  return { ok: true }
}

/** Signs in first: a receipt that cannot leave must not count as sent on other devices, not even for a while. */
async function readyToDeliver(
  request: ReceiptRequest,
  to: string,
  mode: ReceiptMode,
): Promise<() => Promise<unknown>> {
  const accountId = request.mailAccountId
  if (mode === 'manual') smtpSignInGate.allowRetry([accountId])
  const credentials = await freshSmtpCredentials(accountId, { toastOnReauth: false })
  if (!credentials) throw new Error('No credentials found for mail account')
  const from = findAccount(accountId)?.email_address?.trim()
  if (!from) throw new Error('Mail account not found')
  const raw = await buildMdnResponse({
    originalMessageId: request.messageId,
    originalSubject: request.subject,
    originalDate: request.date,
    mdnTo: to,
    recipientEmail: from,
    mode,
    messageId: generateStableMessageId(from),
    reportingUaProduct: `Pendravell ${app.version}`,
  })
  await trySmtpSignIn(accountId, credentials)
  return () => deliverRawMessage(accountId, credentials, { raw, envelope: { from, to: [to] } })
}
