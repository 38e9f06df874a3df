/*
 * Gives the page its calls for sending mails, reactions and read receipts, for delayed sends and
 * for checks before sending. `sendSMTPMail` runs its arguments through `withDefaults`, so the
 * channel gets the full row of values however many optional ones the page gave. The outbox,
 * sent-sync and delayed-send event names are only passed to `allow`.
 */
import type { ReceiptMode, SendArguments } from '#main/sending/channels.ts'
import type { Calls } from '../../calls.ts'

export function sendingBridge({ request, subscription, allow }: Calls) {
  allow('outbox:changed', 'outbox:count', 'outbox:delete', 'outbox:edit', 'outbox:list', 'outbox:retry')
  allow('delayed-send-cancelled', 'delayed-send-completed', 'delayed-send-started')
  allow(
    'sent-sync:changed',
    'sent-sync:discard',
    'sent-sync:list',
    'sent-sync:retry-all',
    'sent-sync:unsynced-count',
  )
  allow('followup-suggest-after-send', 'message-context-redirect')
  const send = request('send-smtp-mail')
  const sendMdnResponse = request('send-mdn-response')
  return {
    smtpAPI: {
      // The arguments stay positional from page to channel, so their order must match
      // `SendArguments` and the unpacking in `withDefaults`.
      sendSMTPMail: (...mail: SendArguments) => send(...withDefaults(mail)),
      sendReaction: request('send-mail-reaction'),
      testSmtpConnection: request('test-smtp-connection'),
      scheduleDelayedSend: request('schedule-delayed-send'),
      cancelDelayedSend: request('cancel-delayed-send'),
      listDelayedSends: request('list-delayed-sends'),
      preflightCrypto: request('smtp:preflight-crypto'),
      // A missing or null mode is sent as 'manual'.
      sendMdnResponse: (mailPid: number, mode?: ReceiptMode | null) =>
        sendMdnResponse(mailPid, mode ?? 'manual'),
      getMdnRequestState: request('get-mdn-request-state'),
      dismissMdnRequest: request('dismiss-mdn-request'),
    },
    emailAPI: {
      getReadReceiptsForMessage: request('get-read-receipts-for-message'),
      getReadReceiptStatus: request('get-read-receipt-status'),
      getReadReceiptStatusBatch: request('get-read-receipt-status-batch'),
      onMailReactionsUpdated: subscription('mail-reactions-updated'),
    },
  }
}

/** All sixteen values, of which a page may leave out the last six. */
function withDefaults(mail: SendArguments): SendArguments {
  // The first ten values are taken by position and the rest are collected in `optional`. Values
  // missing at the end come out of the next line as undefined.
  const [accountId, body, subject, to, from, cc, bcc, replyTo, inReplyTo, files, ...optional] = mail
  const [crypto, wantsReceipt, forwardedOf, names, afterSend, extras] = optional
  const required = [accountId, body, subject, to, from, cc, bcc, replyTo, inReplyTo, files] as const
  // Only null and undefined are replaced; false, 0 and an empty text are kept. A mail with just
  // the ten required values goes out with null, false, undefined, null, null, null after them.
  // Here `forwardedOf` differs from its neighbours: a null becomes undefined.
  return [
    ...required,
    crypto ?? null,
    wantsReceipt ?? false,
    forwardedOf ?? undefined,
    names ?? null,
    afterSend ?? null,
    extras ?? null,
  ]
}
