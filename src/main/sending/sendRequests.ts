/*
 * Answers the pages' requests to check a mail's crypto options, to send a mail now and to send it
 * after a delay. Both ways of sending pass through the same intake, which reads the mail and
 * checks its account and addresses before anything is sent or scheduled. The crypto check sends
 * nothing and only reports whether the options would work. Refusals come back as `ok: false` with
 * a text.
 */
import { smtpSignInGate } from '#main/connections/AccountSignInGate.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { CryptoPreflight, Done, SendArguments, SubmittedMail } from './channels.ts'
import { addressRefusal, assembledAddresses } from './messageAssembly.ts'
import { scheduleDelayedSend } from './outbox/delayedSends.ts'
import { notifyOfRefused } from './outbox/outboxNotices.ts'
import { plaintextRefusal } from './protection/confidential.ts'
import { preflightCrypto, refuseUnasked } from './protection/protect.ts'
import { sendMailOrQueue } from './sendMailOrQueue.ts'
import { addressList, parseCryptoOptions, readSubmittedMail } from './sendRequest.ts'

/** When a window closes, another one of the app may get the focus within this time. */
const FOCUS_MS = 1_000

export const sendRequests = {
  'smtp:preflight-crypto': (_event, mail) => checkCrypto(mail),

  'send-smtp-mail': async ({ page }, ...values) => {
    const mail = await takeFromUser(submittedMail(values))
    if ('error' in mail) return { ok: false, error: mail.error }
    const outcome = await sendMailOrQueue(mail.request, page)
    // Stays falsy for a queued mail, whose refusals are not known here. The listener is added
    // before the outcome is returned, so it is in place when the window closes in answer to it.
    const refused = outcome.ok && !outcome.queued && outcome.rejectedRecipients
    // The window now closes. Until it has, the user seems to be looking at the app.
    if (refused)
      page.window?.once('closed', () => setTimeout(notifyOfRefused, FOCUS_MS, mail.request.subject, refused))
    return outcome
  },

  'schedule-delayed-send': async (_event, submitted) => {
    const mail = await takeFromUser(submitted)
    // The delay is taken from the submitted mail, because the request does not carry it.
    return 'error' in mail
      ? { ok: false, error: mail.error }
      : scheduleDelayedSend(mail.request, submitted.delaySeconds)
  },
} satisfies Handlers

/**
 * The user pressed Send, so even an account whose sign-in is paused is tried. What is wrong with an
 * address is told while the window is still open.
 */
async function takeFromUser(submitted: SubmittedMail) {
  // This comes before the mail is read, so the gate is opened even if the mail is then refused.
  smtpSignInGate.allowRetry([Number(submitted.mail_account_id)])
  const mail = readSubmittedMail(submitted)
  // It may have been removed while the window was open.
  const isGone =
    'request' in mail &&
    !prepared(db, 'SELECT 1 FROM mail_accounts WHERE id = ?').get(mail.request.mail_account_id)
  if (isGone) return { error: t('compose.send_.accountGone') }
  // For a mail already refused this is `false`, so the last line hands back `mail` with its own
  // error.
  const error = 'request' in mail && (await addressRefusal(assembledAddresses(mail.request)))
  return error ? { error } : mail
}

/**
 * Names the values that a page sends by position, so their order must match the sender's: `to` is
 * the fourth and comes before `from`, `forwardedOf` is the thirteenth and `extras` the sixteenth.
 * `extras` is spread first, so that a positional value wins over a field of the same name.
 */
function submittedMail(values: SendArguments): SubmittedMail {
  const [mail_account_id, mail_body, subject, to, from, cc, bcc, replyTo, ...others] = values
  const [inReplyTo, attachmentsJson, pgpOptionsJson, requestReadReceipt, ...last] = others
  const [forwardedOf, recipientNamesJson, postSendAction, extras] = last
  return {
    ...extras,
    ...{ mail_account_id, mail_body, subject, to, from, cc, bcc, replyTo, inReplyTo, attachmentsJson },
    ...{ pgpOptionsJson, requestReadReceipt, forwardedOf, recipientNamesJson, postSendAction },
  }
}

/**
 * Uses the same option parser and plain-text rule as the real sending, so both refuse alike.
 * Without options there is nothing more to test, and the answer is `ok`.
 */
async function checkCrypto(mail: CryptoPreflight): Promise<Done> {
  try {
    const options = parseCryptoOptions(mail.pgpOptionsJson)
    if (options === 'unreadable') return { ok: false, error: t('compose.cryptoError.optionsUnreadable') }
    const error = plaintextRefusal(mail.content ?? {}, options, mail.plaintextConfirmed)
    if (error) return { ok: false, error }
    if (options) {
      const parties = {
        mail_account_id: Number(mail.mail_account_id),
        from: String(mail.from ?? ''),
        to: addressList(mail.to, 'to'),
        cc: addressList(mail.cc, 'cc'),
        bcc: addressList(mail.bcc, 'bcc'),
      }
      // Neither call's result is used: an objection reaches the page only when thrown, and the
      // catch below turns it into the error text.
      await preflightCrypto(parties, options)
      refuseUnasked(parties, options)
    }
    return { ok: true }
  } catch (error) {
    return { ok: false, error: errorMessage(error) }
  }
}
