import { watch } from 'vue'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import type { SenderIdentity } from '#main/foundation/addresses/senderIdentity.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import type { PostSendAction, SendOutcome, SubmittedMail } from '#main/sending/channels.ts'
import { sendingSettings } from '#main/sending/settings.ts'
import { describeCryptoSendError } from '#main/sending/shared/cryptoSendErrors.ts'
import { holdKeysBehindSend } from '#pages/betweenWindows/behindSend.ts'
import { pressedKey, WRITING_KEYS } from '#pages/composables/pressedKey.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { comingQuotes } from '#pages/editor/longQuotes.ts'
import { t } from '#pages/i18n.ts'
import { withoutOwnNotes } from './bodyParts.ts'
import { withCaret } from './caretNote.ts'
import { answered, closeWindow } from './closing.ts'
import { addressesOf, editor, lacksText, mail, origin, phase, recipients } from './composition.ts'
import { settleCrypto } from './crypto/preflight.ts'
import { protection } from './crypto/protection.ts'
import { draft, mailBody } from './draft.ts'
import { pendingFileWork, sizeProblem } from './files.ts'
import { identityOf, offeredSenders } from './senders.ts'
import { translate } from './translate.ts'

let failureToast = 0

let undo = Promise.withResolvers<void>()
/** For the key that is pressed right behind "Send": it still comes to this window, and not to the one that counts down. */
export function undoSend(): void {
  undo.resolve()
  keysBehind?.drop()
}

let keysBehind: ReturnType<typeof holdKeysBehindSend> | undefined
/** They concern this window and its mail. An undo behind other keys means what these have done. */
const staysHere = (event: KeyboardEvent, isFirst: boolean) =>
  ['Mod+W', ...(isFirst ? [WRITING_KEYS.send, 'Mod+Z'] : [])].includes(pressedKey(event))

/**
 * A shorter text also goes along as the window has it: after an undo, its notes tell which lines are the signature's. One
 * with photos would be stored twice.
 */
const LONG_TEXT = 200_000

/** Closes the window once the mail is sent or waits in the outbox. Otherwise the window stays as it was, and says why. */
export async function sendMail(
  postSendAction: PostSendAction | null = origin.value.postSendAction ?? null,
): Promise<void> {
  if (phase.value !== 'writing') return
  useToast().remove(failureToast)
  const identity = identityOf(mail.from)
  const problem = identity ? problemOfMail() : senderProblem()
  if (!identity || problem) {
    showFailure(problem)
    // Files come by themselves, and who has turned away meanwhile would take the mail for sent.
    if (pendingFileWork.value === 0)
      watch(problemOfMail, () => useToast().remove(failureToast), { once: true })
    return
  }

  const shown = protection.value
  phase.value = 'sending'
  undo = Promise.withResolvers()
  try {
    if (!(await confirmSubject())) return
    keysBehind = holdKeysBehindSend(staysHere)
    window.windowAPI.noteSendBegan()
    // Until the mail has left, its draft is the copy that outlives a crash.
    const quotes = comingQuotes()
    draft.changed()
    await draft.save()
    await comingQuotes()
    // Nobody could tell the user before.
    if (quotes && lacksText.value) return showFailure(t('compose.window.incompleteSource'))
    const submitted = await settleCrypto(submittedMail(identity, postSendAction), shown)
    if (submitted) await submit(submitted)
  } catch (error) {
    const message = errorMessage(error)
    showFailure(describeCryptoSendError(message, translate) ?? message)
  } finally {
    if (phase.value === 'sending') {
      phase.value = 'writing'
      keysBehind?.drop()
    }
  }
}

/** The account may have been removed while the window was open. */
function senderProblem(): string {
  return t(offeredSenders().length > 0 ? 'compose.send_.accountGone' : 'compose.problems.noSender')
}

function problemOfMail(): string {
  const faulty = [...recipients.value, ...mail.replyTo].find(({ address }) => !isValidEmail(address))
  if (faulty) return t('compose.recipients.invalid', { address: faulty.address })
  if (recipients.value.length === 0) return t('compose.problems.noRecipient')
  return pendingFileWork.value > 0 ? t('compose.problems.filesPending') : sizeProblem.value
}

async function confirmSubject(): Promise<boolean> {
  if (mail.subject.trim()) return true
  return useConfirm().confirm({
    title: t('compose.problems.noSubjectQuestion'),
    message: t('compose.problems.noSubjectText'),
    confirmLabel: t('compose.window.send'),
  })
}

function submittedMail(identity: SenderIdentity, postSendAction: PostSendAction | null): SubmittedMail {
  const { inReplyTo, forwardedOf, originalAccountId, sourcePid } = origin.value
  const [to = '[]', cc, bcc, replyTo] = [mail.to, mail.cc, mail.bcc, mail.replyTo].map(list =>
    JSON.stringify(addressesOf(list)),
  )
  const names = [...mail.replyTo, ...recipients.value]
    .filter(({ name }) => name)
    .map(({ address, name }) => [address, name])
  const text = mailBody()
  return {
    mail_account_id: identity.mailAccountId,
    from: identity.fromHeader,
    to,
    cc,
    bcc,
    replyTo,
    recipientNamesJson: JSON.stringify(Object.fromEntries(names)),
    subject: mail.subject,
    mail_body: withoutOwnNotes(text),
    composeBody: text.length < LONG_TEXT ? withCaret(text, editor.value!.squire) : null,
    attachmentsJson: JSON.stringify(
      mail.files.map(({ filePath, filename, size }) => ({ path: filePath, filename, size })),
    ),
    requestReadReceipt: mail.requestsReceipt,
    inReplyTo,
    forwardedOf,
    originalAccountId,
    contentSourcePid: sourcePid,
    draftPid: draft.pid,
    beganPlain: !origin.value.protection,
    postSendAction,
  }
}

/** Throws when the mail was not taken on. The outbox deletes the draft of a mail that waits there, once it is sent. */
async function submit(submitted: SubmittedMail): Promise<void> {
  const delaySeconds = useSetting(sendingSettings.undoSendDelay).value
  if (delaySeconds > 0) {
    const scheduled = await window.smtpAPI.scheduleDelayedSend({ ...submitted, delaySeconds })
    if (!scheduled.ok) throw new Error(scheduled.error)
    void undo.promise.then(() => window.smtpAPI.cancelDelayedSend(scheduled.sendId))
    tellAnswered(submitted)
    await keysBehind?.handOver()
    return closeWindow()
  }
  const outcome = await sendAtOnce(submitted)
  if (!outcome.ok) throw new Error(outcome.error)
  tellHowItWent(outcome)
  tellAnswered(submitted)
  await keysBehind?.handOver()
  await closeWindow({ deletesDraft: !outcome.queued })
}

function tellAnswered({ inReplyTo, contentSourcePid, draftPid }: SubmittedMail): void {
  if (inReplyTo) answered.postMessage(contentSourcePid)
  answered.postMessage(draftPid)
}

function tellHowItWent(outcome: SendOutcome & { ok: true }): void {
  // The mail stays in the outbox, and the main window tells of what waits there.
  if (outcome.queued ? !outcome.isSending : outcome.rejectedRecipients) return
  const subject = mail.subject || t('outboxPanel.noSubject')
  void window.windowAPI.showToastInMain(
    outcome.queued
      ? {
          type: 'info',
          title: t('compose.window.queuedTitle'),
          message: t('compose.window.slowText', { subject }),
        }
      : {
          type: 'success',
          title: t('compose.send_.sentTitle'),
          message: t('outboxPanel.toast.sentMessage', { subject }),
        },
  )
}

function sendAtOnce(submitted: SubmittedMail): Promise<SendOutcome> {
  const { contentSourcePid, draftPid, beganPlain, plaintextConfirmed, originalAccountId, composeBody } =
    submitted
  return window.smtpAPI.sendSMTPMail(
    submitted.mail_account_id,
    submitted.mail_body,
    submitted.subject,
    submitted.to,
    submitted.from,
    submitted.cc,
    submitted.bcc,
    submitted.replyTo,
    submitted.inReplyTo,
    submitted.attachmentsJson,
    submitted.pgpOptionsJson,
    submitted.requestReadReceipt,
    submitted.forwardedOf,
    submitted.recipientNamesJson,
    submitted.postSendAction,
    { contentSourcePid, draftPid, beganPlain, plaintextConfirmed, originalAccountId, composeBody },
  )
}

function showFailure(message: string): void {
  failureToast = useToast().add({
    type: 'error',
    title: t('outboxPanel.toast.sendFailedTitle'),
    message,
    timeoutMs: 0,
  })
}
