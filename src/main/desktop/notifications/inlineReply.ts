/*
 * Sends a reply that was typed into a notification, and falls back to a reply window when it
 * cannot go out unattended. Sender, recipients and protection are worked out from the notice,
 * together with whatever is still stored of the mail. If one of them is missing, or the sending
 * fails, the text is first written as a draft, where a sender is known, and then handed to a
 * window, at once or after the unlock. The draft stays noted for the next start until a window has
 * been created for it. What no window takes ends up in the error toast.
 */
import { replyAddressing } from '#main/bodies/shared/replyRecipients.ts'
import type { KnownMail, SourceMailPayload } from '#main/compose/channels.ts'
import { writeNewDraft } from '#main/compose/drafts/saveDraft.ts'
import { composeDefaultFontOf, wrapInDefaultFont } from '#main/compose/shared/composeDefaultFont.ts'
import { claimDraftWindow } from '#main/compose/windows/DraftWindowRegistry.ts'
import { createComposeWindowOnContent } from '#main/compose/windows/openComposeWindow.ts'
import { forgetUnsentAtQuit, noteUnsentAtQuit } from '#main/compose/windows/unsentAtQuit.ts'
import { smtpSignInGate } from '#main/connections/AccountSignInGate.ts'
import { parseFromHeader } from '#main/foundation/addresses/addressHeaders.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { settings } from '#main/foundation/settings.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { findAccount, findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { getAllOwnAddresses, getOwnAddressesForAccount } from '#main/localCopy/accounts/OwnAddresses.ts'
import { isFromSharedAlias } from '#main/localCopy/mails/sharedSender.ts'
import { escapeHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { prefixedSubject } from '#main/mime/shared/subjectPrefix.ts'
import { encryptedReplyOptions } from '#main/openpgp/shared/encryptedSource.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { isAppLocked, refuseWhileLocked, runWhenUnlocked } from '#main/security/AppLockMain.ts'
import type { ContentProtection, SendCryptoOptions } from '#main/sending/channels.ts'
import type { MailParties } from '#main/sending/crypto/cryptoParties.ts'
import { contentProtection } from '#main/sending/protection/confidential.ts'
import { preflightCrypto } from '#main/sending/protection/protect.ts'
import { replySender } from '#main/sending/replySender.ts'
import { sendMailOrQueue } from '#main/sending/sendMailOrQueue.ts'
import { parseCryptoSendError } from '#main/sending/shared/cryptoSendErrors.ts'
import { partialDeliveryToast } from '#main/sending/shared/rejectedRecipients.ts'
import { presentPidOf } from '../presentPid.ts'
import type { Notice } from './noticeBursts.ts'
import { reportToUser } from './reportToUser.ts'

/**
 * A caller that passes text also has to say why the window opens and which draft holds the text,
 * even if that is null.
 */
type Prefill = Required<Pick<SourceMailPayload, 'prefillMessageText' | 'prefillReason' | 'draftPid'>>

/** True when the window has opened, or will with its typed text after the unlock. */
export function openReplyComposeFromNotification(notice: Notice, prefill?: Prefill): boolean {
  // This has to stand before the refusal below: an opening with typed text is put off until the
  // unlock, while one without text is turned down. The later call runs through the same steps
  // again.
  if (prefill && isAppLocked()) {
    runWhenUnlocked(() => openReplyComposeFromNotification(notice, prefill))
    return true
  }
  if (refuseWhileLocked()) return false
  const open = () =>
    createComposeWindowOnContent({
      type: 'reply',
      mailPid: presentPidOf(notice),
      mailAccountId: notice.accountId,
      threadSubject: notice.subject,
      known: mailOf(notice),
      draftProtection: protectionOf(notice),
      ...prefill,
    })
  // A throw while the window is created becomes undefined here, which callers get as false.
  const window = guarded('[notification-action] open reply compose failed:', open)
  // The draft is taken off the list only once a window exists. Done earlier, a failed opening
  // would leave it in Drafts with nothing to bring it up at the next start.
  if (window && prefill?.draftPid) {
    claimDraftWindow(prefill.draftPid, window)
    forgetUnsentAtQuit(prefill.draftPid)
  }
  return window !== undefined
}

/** The app may end before a window has the text, or that before it saves. The next start opens what no window had. */
function keepAsDraft(notice: Notice, text: string): number | null {
  // Without a sender there is no account to put the draft in. The null tells the caller that the
  // text is not stored.
  const sender = senderOf(notice)
  if (!sender) return null
  // A notice may say only that the mail was encrypted and not how, which gives 'device'. The draft
  // is then marked 'pgp', so it does not lose its protection.
  const protection = protectionOf(notice)
  const { pid } = writeNewDraft(
    {
      mail_account_id: sender.mail_account_id,
      from: parseFromHeader(sender.from),
      to: repliedAddresses(notice),
      subject: prefixedSubject(notice.subject, 'reply'),
      mail_body: replyBody(text),
      in_reply_to: notice.messageId,
      draft_protection: protection === 'device' ? 'pgp' : protection,
    },
    null,
  )
  if (pid) noteUnsentAtQuit(pid)
  return pid
}

/**
 * Built from the notice alone, so that recipients and the window do not depend on a stored row.
 * The notice keeps a name only for the sender, so the other names are empty.
 */
function mailOf(notice: Notice): KnownMail {
  const entries = (addresses: string[]) => addresses.map(address => ({ address, name: '' }))
  return {
    mail_account_id: notice.accountId,
    message_id: notice.messageId,
    subject: notice.subject,
    mail_from: [{ address: notice.fromAddress, name: notice.fromName }],
    mail_to: entries(notice.toAddresses),
    mail_cc: entries(notice.ccAddresses),
    mail_replyto: entries(notice.replyToAddresses),
  }
}

/** What the notice says is binding: the mail itself may be gone. */
function protectionOf({ pid, messageId, encrypted }: Notice): ContentProtection | null {
  // The stored mail is asked first, as it can name the method. If it gives nothing and the notice
  // says encrypted, the result is 'device', so null means that neither knows of any protection.
  return contentProtection({ sourcePid: pid, inReplyTo: messageId }) ?? (encrypted ? 'device' : null)
}

/** Typed text is never lost: what cannot be sent goes into a reply window, or else into the notice of the failure. Never rejects. */
export async function sendInlineReply(notice: Notice, typed: string): Promise<void> {
  const text = typed.trim()
  if (!text) return
  // Shared by all handovers of one reply. When a window fails for the encryption and the catch
  // block tries again, the draft already written is used and no second one appears.
  let draftPid: number | null = null
  const handOver = (prefillReason: Prefill['prefillReason']) => {
    draftPid ??= keepAsDraft(notice, text)
    return openReplyComposeFromNotification(notice, { prefillMessageText: text, prefillReason, draftPid })
  }
  if (isAppLocked()) return void handOver('inline-reply-while-locked')
  try {
    const sender = senderOf(notice)
    if (!sender) {
      // The notice's account is gone or no sender was found, so no draft can be written either. A
      // window still helps if another account is not local, since the user can choose there.
      // Otherwise the toast has to carry the text.
      const canSend = findAll().some(({ account_type }) => account_type !== 'local')
      return canSend && handOver('inline-reply-failed')
        ? reportFailure(t('compose.send_.accountGone'), null)
        : reportFailure(t('compose.send_.noCredentials'), text)
    }
    const to = repliedAddresses(notice)
    // Thrown inside the try, so the catch block below saves the text like that of a failed send.
    if (to.length === 0) throw new Error(t('conversation.chatReply.noRecipients'))

    const parties = { ...sender, to }
    const protection = protectionOf(notice)
    // Options exist only for 'pgp' and 'smime' with usable keys. 'device' names no method to
    // encrypt with, so it stays null and goes to a window.
    const pgpOptions =
      protection && protection !== 'device' ? await usableCryptoOptions(protection, parties) : null
    // Plain sending needs the absence of protection, not just the absence of options. Testing the
    // options alone would let a reply to an encrypted mail out in the clear when a key is missing.
    if (!protection || pgpOptions) await send(notice, text, parties, pgpOptions)
    else if (!handOver('inline-reply-encrypted'))
      throw new Error(t('compose.cryptoError.replyNeedsEncryption'))
  } catch (error) {
    console.error('[notification-action] inline reply send failed:', error)
    reportFailure(errorMessage(error), handOver('inline-reply-failed') ? null : text)
  }
}

async function send(
  notice: Notice,
  text: string,
  parties: MailParties,
  pgpOptions: SendCryptoOptions | null,
): Promise<void> {
  smtpSignInGate.allowRetry([parties.mail_account_id])
  // The account in the parties is the one that sends, and originalAccountId is the one whose mail
  // was announced. They differ when the mail was addressed to another account of the user.
  const outcome = await sendMailOrQueue({
    ...parties,
    mail_body: replyBody(text),
    subject: prefixedSubject(notice.subject, 'reply'),
    inReplyTo: notice.messageId || undefined,
    pgpOptions,
    originalAccountId: notice.accountId,
  })
  // A failed send comes back as a value. Throwing it brings it to the catch block of
  // sendInlineReply, which keeps the text.
  if (!outcome.ok) throw new Error(outcome.error)
  broadcast('refresh-all-mail-data-from-db')
  // A queued mail counts as sent here: the user is told, and no draft or window follows.
  if (outcome.queued)
    return reportToUser('info', t('compose.send_.queuedTitle'), t('compose.send_.queuedMessage'))
  const warning = partialDeliveryToast(outcome, t)
  if (warning) reportToUser('warning', warning.title, warning.message)
}

/** As in a window: a reply to the user's own mail goes to those whom that mail went to. */
function repliedAddresses(notice: Notice): string[] {
  // For a mail that somebody else sent from a shared alias, no address is passed as the account's
  // own, so the author is answered. Once the user's own copy lies in Sent, the reply goes to the
  // original recipients instead.
  const holders = isFromAnother(notice) ? [] : [...getOwnAddressesForAccount(notice.accountId)]
  const { to } = replyAddressing(mailOf(notice), false, [...getAllOwnAddresses()], holders)
  return to.map(({ address }) => address)
}

/**
 * Looked up anew on each call, so a copy that has reached Sent between two replies changes both
 * the sender and the recipients.
 */
const isFromAnother = (notice: Notice) => isFromSharedAlias(presentPidOf(notice))

/** One paragraph in which nothing is interpreted: no links, no quote levels. */
function replyBody(text: string): string {
  // Escaping comes first, or the inserted breaks would be escaped too. "a <b>", a line break and
  // "yes" become "a &lt;b&gt;<br>yes", and a CRLF gives one break because the pattern takes it as
  // a whole.
  const html = `<p dir="auto">${escapeHtml(text).replace(/\r\n?|\n/g, '<br>')}</p>`
  return wrapInDefaultFont(html, composeDefaultFontOf(settings().get('appSettings.compose')))
}

/** The address that the mail was sent to, which may be an alias or an account of its own. */
function senderOf(notice: Notice): Pick<MailParties, 'mail_account_id' | 'from'> | null {
  const { accountId: mailAccountId, toAddresses: to, ccAddresses: cc } = notice
  if (!findAccount(mailAccountId)) return null
  // The From address is offered as a sender only when the mail may be the user's own. For another
  // person's mail from a shared alias it is left out, so the reply leaves from the address that
  // the mail was sent to.
  const from = isFromAnother(notice) ? [] : [notice.fromAddress]
  const identity = replySender(presentPidOf(notice), { mailAccountId, from, to, cc })
  return identity && { mail_account_id: identity.mailAccountId, from: identity.fromHeader }
}

/** Null when a key is missing or needs its passphrase: only a compose window can ask about that. */
async function usableCryptoOptions(
  method: 'pgp' | 'smime',
  parties: MailParties,
  changes?: { sign: false },
): Promise<SendCryptoOptions | null> {
  // The changes are spread last so that they override the signing default. Key and passphrase are
  // null because nobody can be asked for them here.
  const options = {
    ...encryptedReplyOptions(method, parties.to),
    signingKeyId: null,
    passphrase: null,
    allowFromMismatch: false,
    ...changes,
  }
  try {
    // The check only throws or passes. The same options then go to the real send.
    await preflightCrypto(parties, options)
    return options
  } catch (error) {
    // A missing signing key alone does not stop the reply: it is checked again without a signature
    // but still encrypted. In that second run sign is false, so the function cannot call itself a
    // third time.
    if (options.sign && parseCryptoSendError(errorMessage(error))?.code === 'PGP_NO_SIGNING_KEY')
      return usableCryptoOptions(method, parties, { sign: false })
    console.warn('[notification-action] inline reply cannot be encrypted here:', errorMessage(error))
    return null
  }
}

/** `unsavedText` exists nowhere else. */
function reportFailure(error: string, unsavedText: string | null): void {
  // Null means that a window has taken the text or will after the unlock. Otherwise the text
  // follows the error after a blank line.
  const message =
    unsavedText === null
      ? t('notifications.actions.replyFailedRecoveredMessage', { error })
      : `${t('notifications.actions.replyFailedMessage', { error })}\n\n${unsavedText}`
  reportToUser('error', t('notifications.actions.replyFailedTitle'), message, unsavedText !== null)
}
