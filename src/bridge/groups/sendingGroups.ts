/*
 * Offers the sending methods and the read-receipt methods as two separate functions, each
 * returning a flat group for its caller to place under a name of its own choice. Neither calls
 * allow, so a caller that needs further channels has to name them itself.
 */
import type { ReceiptMode } from '#main/sending/channels.ts'
import type { Calls } from '../calls.ts'

export function smtpGroup({ request }: Calls) {
  const sendMdnResponse = request('send-mdn-response')
  return {
    sendSMTPMail: request('send-smtp-mail'),
    sendReaction: request('send-mail-reaction'),
    testSmtpConnection: request('test-smtp-connection'),
    scheduleDelayedSend: request('schedule-delayed-send'),
    cancelDelayedSend: request('cancel-delayed-send'),
    listDelayedSends: request('list-delayed-sends'),
    preflightCrypto: request('smtp:preflight-crypto'),
    // The receiver gets a mode in each case: null or a left-out mode becomes 'manual' before the
    // request is sent.
    sendMdnResponse: (mailPid: number, mode?: ReceiptMode | null) =>
      sendMdnResponse(mailPid, mode ?? 'manual'),
    getMdnRequestState: request('get-mdn-request-state'),
    dismissMdnRequest: request('dismiss-mdn-request'),
  }
}

export function emailReceiptMethods({ request }: Calls) {
  return {
    getReadReceiptsForMessage: request('get-read-receipts-for-message'),
    getReadReceiptStatus: request('get-read-receipt-status'),
    getReadReceiptStatusBatch: request('get-read-receipt-status-batch'),
  }
}
