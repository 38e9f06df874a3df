/*
 * Builds the bridge functions for outgoing mail and for read receipts. It first passes to allow
 * the channels that get no method here, then returns two groups, smtpAPI and emailAPI, whose
 * members are mostly senders that request has bound to one channel each. Arguments go through such
 * a sender as the caller gave them; sendMdnResponse is the exception, because it fills in a
 * default first.
 */
import type { ReceiptMode } from '#main/sending/channels.ts'
import type { Calls } from '../calls.ts'

export function sendingBridge({ request, allow }: Calls) {
  allow('outbox:changed', 'outbox:count', 'outbox:delete', 'outbox:edit', 'outbox:list', 'outbox:retry')
  allow('delayed-send-cancelled', 'delayed-send-completed', 'delayed-send-started')
  allow(
    'sent-sync:changed',
    'sent-sync:discard',
    'sent-sync:list',
    'sent-sync:retry-all',
    'sent-sync:unsynced-count',
  )
  allow('followup-suggest-after-send', 'mail-reactions-updated', 'message-context-redirect')
  const sendMdnResponse = request('send-mdn-response')
  return {
    smtpAPI: {
      sendSMTPMail: request('send-smtp-mail'),
      sendReaction: request('send-mail-reaction'),
      testSmtpConnection: request('test-smtp-connection'),
      scheduleDelayedSend: request('schedule-delayed-send'),
      cancelDelayedSend: request('cancel-delayed-send'),
      listDelayedSends: request('list-delayed-sends'),
      preflightCrypto: request('smtp:preflight-crypto'),
      // Undefined and null both go out as 'manual', so sendMdnResponse(7) sends (7, 'manual'); a
      // mode that is given passes unchanged.
      sendMdnResponse: (mailPid: number, mode?: ReceiptMode | null) =>
        sendMdnResponse(mailPid, mode ?? 'manual'),
      getMdnRequestState: request('get-mdn-request-state'),
      dismissMdnRequest: request('dismiss-mdn-request'),
    },
    emailAPI: {
      getReadReceiptsForMessage: request('get-read-receipts-for-message'),
      getReadReceiptStatus: request('get-read-receipt-status'),
      getReadReceiptStatusBatch: request('get-read-receipt-status-batch'),
    },
  }
}
