import { fieldsOf, textOf } from '#main/connections/errorFields.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isNetworkError, logConnectionFailure } from '#main/connections/networkErrors.ts'
import { certificateNamesOf, certificateProblemOf } from '#main/connections/trust/TlsVerificationError.ts'
import { playSendSound } from '#main/desktop/sounds.ts'
import { saveSentMailLocally } from '#main/folders/localSentCopy.ts'
import { generateStableMessageId, namedRecipient } from '#main/foundation/addresses/outgoingAddresses.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { isLocalProtonBridge } from '#main/foundation/LoopbackHost.ts'
import { getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { wasThreadEnded } from '#main/mime/parser/messageThreads.ts'
import { finishBeforeExit } from '#main/runtime/exitState.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { RejectedRecipient } from './channels.ts'
import { withAutocryptHeader } from './crypto/pgpSend.ts'
import { localSentCryptoStatus } from './crypto/sendCryptoOptions.ts'
import { deliverAll, withOtherLettersApart } from './deliverAll.ts'
import {
  AnswerLostError,
  CutOffError,
  deliverRawMessage,
  freshSmtpCredentials,
  type MessageToDeliver,
  type SmtpRefusal,
  SmtpRefusalError,
} from './deliverMessage.ts'
import {
  assembleMessage,
  compileMessage,
  envelopeOf,
  extractBccHeaderBlock,
  type OutgoingMail,
  withBccHeaderForSentCopy,
} from './messageAssembly.ts'
import { noteGivenId } from './outbox/OutboxDAO.ts'
import { type Delivery, protectMessage } from './protection/protect.ts'
import { localPathOf } from './sendChecks.ts'
import { processSentCopies } from './sentCopies/processSentCopies.ts'
import { attachLocalMailPid, enqueueSentCopy, withStoredCopy } from './sentCopies/SentCopyDAO.ts'
import { holdSentCopySources } from './sentCopies/sourceHolds.ts'
import { listUnfiledFiles } from './sentCopies/unfiledFiles.ts'
import { allRecipientsRejectedMessage } from './shared/rejectedRecipients.ts'
import type { WaitReason } from './shared/waitReasons.ts'
import { smtpTransportOptionsFromCreds } from './smtpTransport.ts'
import type { Envelope } from './writeMessage.ts'

export type SendResult =
  { ok: true; messageId: string; rejectedRecipients?: RejectedRecipient[] } | FailedSend

/** Without `signInRefusal` and `obstacle` the mail itself was refused. */
export interface FailedSend {
  ok: false
  error: string
  signInRefusal?: SmtpRefusal
  obstacle?: Obstacle
  /** With an obstacle that is no answer of the server. */
  wait?: WaitReason
  /** The server takes no mail of this size. */
  isTooLarge?: boolean
  /** No server has the name that the account gives. */
  isNameUnknown?: boolean
  /** With `answer-lost`: if the server took the mail, then not for them. */
  rejectedRecipients?: RejectedRecipient[]
}

/**
 * - `line`: the network failed
 * - `cut-off`: it failed while the mail was leaving, perhaps because of that mail
 * - `answer-lost`: it failed once the whole mail had left, so nobody knows whether the server took it
 * - `quit`: the app quits
 * - `unasked`: the server was not even asked to take the mail
 * - `put-off`: the server wants it later, as when too many left within the hour
 */
export type Obstacle = 'line' | 'cut-off' | 'answer-lost' | 'quit' | 'unasked' | 'put-off'

/** What a server puts before each line of its words: a reply code, and a status such as 5.7.1. */
const REPLY_CODES = /^\d{3}(?:[ -]\d\.\d+\.\d+)?[ -]/gm

/** What a server says to a mail that is too large for it, and the library for one that has told its limit. */
const TOO_LARGE =
  /^5\d\d[ -]5\.(?:3\.4|2\.3)\b|^552\b(?![ -]5\.2\.2).*\b(?:size|large|big)\b|size larger than allowed/i

/** The reply by which a server asks for TLS first. */
const TLS_REQUIRED = 530

/** A refused certificate, a portal that wants a click first, a server that is full: all before any mail. */
const COMMANDS_BEFORE_MAIL = ['CONN', 'EHLO', 'HELO', 'STARTTLS']

/** The message is compiled once: the Sent copy is these bytes and the Bcc field. */
interface WireMessage {
  raw: Buffer
  envelope: Envelope
  messageId: string
  references: string[]
  bccBlock: string | null
}

/**
 * One attempt to send a mail; repeating it is the outbox's business. Once the server has accepted the mail the result is
 * `ok`, whatever fails afterwards: a failure would make the caller send it again. Never rejects.
 */
export function sendSMTPMail(mail: OutgoingMail): Promise<SendResult> {
  return compileAndDeliver(mail).catch(error => failedSend(error, mail.mail_account_id))
}

/** The line broke or the app quits: the mail waits for another attempt, whoever asked for this one. */
export function wasCutOff({ obstacle }: FailedSend): boolean {
  return obstacle !== undefined && ['line', 'cut-off', 'answer-lost', 'quit'].includes(obstacle)
}

async function compileAndDeliver(mail: OutgoingMail): Promise<SendResult> {
  const accountId = mail.mail_account_id
  const files = (mail.attachments ?? []).map(localPathOf)
  const signingIn = freshSmtpCredentials(accountId)
  // The window does not wait for a slow provider, and would take its files along.
  holdSentCopySources(files, signingIn)
  const credentials = await signingIn
  if (!credentials) {
    console.error('error in sendSMTPMail - credentials could not be found')
    return withoutCredentials()
  }

  const crypto = mail.pgpOptions
  const compiling = compileWireMessage(mail, crypto?.sign === true)
  holdSentCopySources(files, compiling)
  const message = await compiling

  let deliveries: Delivery[] = [{ envelope: message.envelope, bytes: async () => message.raw }]
  if (crypto?.sign || crypto?.encrypt) {
    try {
      const [first, ...apart] = await protectMessage(mail, message, crypto)
      message.raw = await first.bytes()
      deliveries = [first, ...apart].filter(({ envelope }) => envelope.to.length > 0)
    } catch (error) {
      if (wasThreadEnded(error)) throw error
      console.error(`${crypto.method === 'smime' ? 'S/MIME' : 'PGP'} preparation failed:`, error)
      return { ok: false, error: errorMessage(error) }
    }
  }

  return withStoredCopy(withBccHeaderForSentCopy(message.raw, message.bccBlock), async copyFile => {
    // Some have the mail already, and its copy is in Sent.
    let isRecorded = mail.named !== undefined
    const record = (unreached: readonly string[] = []) =>
      guarded('Post-send bookkeeping failed after the mail was already delivered; reporting success:', () => {
        if (isRecorded) return mail.noteUnreached?.(unreached)
        isRecorded = true
        recordAcceptedMail(mail, message, copyFile, unreached)
      })
    const takeGivenId = (givenId: string) => {
      if (isRecorded) return
      noteGivenId(accountId, message.messageId, givenId)
      message.messageId = givenId
    }
    const send = (delivered: MessageToDeliver) =>
      deliver(accountId, credentials, { ...delivered, takeGivenId })
    const toDeliver = withOtherLettersApart(message.raw, deliveries)
    // Others have it already: those who are refused now keep it from nobody who gets it apart.
    const isPartlyOut = mail.named !== undefined && toDeliver.length > 1
    const rejected = await deliverAll(send, toDeliver, record, isPartlyOut)
    if (!isRecorded) record()
    if (rejected.length === 0) return { ok: true, messageId: message.messageId }
    const codes = rejected.map(({ response }) => /^\d{3}(?: \d\.\d+\.\d+)?/.exec(response)?.[0] ?? '?')
    console.warn(
      `[SMTP] Server refused ${rejected.length} recipient(s) of account ${accountId}:`,
      codes.join(', '),
    )
    return { ok: true, messageId: message.messageId, rejectedRecipients: rejected }
  })
}

async function compileWireMessage(mail: OutgoingMail, willBeSigned: boolean): Promise<WireMessage> {
  const messageId = mail.messageId ?? generateStableMessageId(mail.from)
  const content = assembleMessage(mail, messageId)
  const { raw, envelope } = await compileMessage(content, { willBeSigned })
  return {
    raw: await withAutocryptHeader(raw, mail.mail_account_id, mail.from),
    envelope: mail.named ? await envelopeOf(mail) : envelope,
    messageId,
    references: String(content.references ?? '')
      .split(/\s+/)
      .filter(Boolean),
    bccBlock: mail.bcc?.length ? await extractBccHeaderBlock(content.bcc) : null,
  }
}

/** An account set up without TLS gets a second connection when its server insists on it. */
export async function deliver(
  accountId: number,
  credentials: MailAccountCredentials,
  message: MessageToDeliver,
) {
  try {
    return await deliverRawMessage(accountId, credentials, message)
  } catch (error) {
    const { responseCode, response } = fieldsOf(error)
    const wantsTls = responseCode === TLS_REQUIRED || /starttls/i.test(errorMessage(error) + textOf(response))
    if (
      error instanceof SmtpRefusalError ||
      !wantsTls ||
      !smtpTransportOptionsFromCreds(credentials).ignoreTLS
    )
      throw error
    return deliverRawMessage(accountId, credentials, message, { upgrade: true })
  }
}

/** The credentials may only be out of reach, as while the keyring is locked. */
export const withoutCredentials = (): FailedSend => ({
  ok: false,
  error: t('compose.send_.noCredentials'),
  obstacle: 'unasked',
})

/** What a thrown failure of an attempt says, of the mail and to the user. */
export async function failedSend(error: unknown, accountId: number): Promise<FailedSend> {
  if (error instanceof SmtpRefusalError)
    return { ok: false, error: error.message, signInRefusal: error.smtpRefusal }
  logConnectionFailure('[SMTP] send failed:', error)
  const obstacle = obstacleOf(error)
  const { wait, text } = await explainFailure(error, accountId)
  const { rejectedRecipients } = error instanceof AnswerLostError ? error : {}
  return {
    ok: false,
    error: text,
    ...(obstacle && { obstacle }),
    ...(isTooLarge(error) && { isTooLarge: true }),
    ...(wait && { wait }),
    ...(/ENOTFOUND/.test(errorMessage(error)) && { isNameUnknown: true }),
    ...(rejectedRecipients && { rejectedRecipients }),
  }
}

/** The text is for the user, and says what the library only codes. */
export async function explainFailure(
  error: unknown,
  accountId: number,
): Promise<{ text: string; wait?: WaitReason }> {
  if (isTooLarge(error)) return { text: t('outboxPanel.error.tooLarge') }
  const refused = allRecipientsRejectedMessage(error, t)
  if (refused) return { text: refused }
  if (error instanceof AnswerLostError) return { text: error.message, wait: 'unconfirmed' }
  if (certificateProblemOf(error) && isPinnedBridge(accountId))
    return { text: t('settings.accounts.bridge.changed') }
  const refusedCertificate = certificateText(error)
  // While others answer as themselves, no login page stands in between.
  if (refusedCertificate && ((await networkMonitor.lookCloser()) || networkMonitor.isServerDown))
    return { text: refusedCertificate }
  const wait = await waitReasonFor(error)
  if (wait) return { text: t(`outboxPanel.waits.${wait}`), wait }
  const { response, responseCode } = fieldsOf(error)
  const words = responseCode ? textOf(response).replaceAll(REPLY_CODES, '').trim() : ''
  return {
    text: words
      ? t('imapSmtpForm.serverSays', { error: words })
      : errorMessage(error, t('redirect.refused.send_failed')),
  }
}

function certificateText(error: unknown): string | undefined {
  const problem = certificateProblemOf(error)
  const names = certificateNamesOf(error).join(', ')
  if (problem === 'expired')
    return [
      t('imapSmtpForm.certificateExpired'),
      t('certificateProblem.adviceClock'),
      t('certificateProblem.adviceRenew'),
    ].join(' ')
  if (problem === 'untrusted')
    return `${t('imapSmtpForm.certificateUntrusted')} ${t('certificateProblem.adviceIssuer')}`
  return problem && names ? t('certificateProblem.renamed', { names }) : undefined
}

const isTooLarge = (error: unknown) => TOO_LARGE.test(textOf(fieldsOf(error).response) || errorMessage(error))

async function waitReasonFor(error: unknown): Promise<WaitReason | undefined> {
  if (error instanceof CutOffError) return 'cutOff'
  const { responseCode, command } = fieldsOf(error)
  if (responseCode || wasThreadEnded(error)) return undefined
  if (!isNetworkError(error))
    // The login page of a hotel's network, for example.
    return COMMANDS_BEFORE_MAIL.includes(textOf(command)) ? 'stranger' : undefined
  return (await networkMonitor.lookCloser()) ? 'server' : outageReason()
}

/** Why no mail can leave while no incoming server answers. */
export function outageReason(): WaitReason {
  if (networkMonitor.wantsSignIn) return 'stranger'
  return networkMonitor.isServerDown ? 'server' : 'offline'
}

function obstacleOf(error: unknown): Obstacle | undefined {
  const { code, command, responseCode } = fieldsOf(error)
  if (wasThreadEnded(error)) return 'quit'
  if (error instanceof AnswerLostError) return 'answer-lost'
  if (error instanceof CutOffError) return 'cut-off'
  // What the server says is its answer, also where it speaks of time-outs.
  if (!responseCode && isNetworkError(error)) return 'line'
  const isPassing = Math.floor(Number(responseCode) / 100) === 4
  // With this code it has hung up in the middle of the mail.
  if (isPassing && code === 'ECONNECTION') return 'put-off'
  if (COMMANDS_BEFORE_MAIL.includes(textOf(command))) return 'unasked'
  // The server wants fewer logins, as after too many of them, and has not seen the mail.
  if (isPassing && code === 'EAUTH') return 'unasked'
  return isPassing ? 'put-off' : undefined
}

function isPinnedBridge(accountId: number): boolean {
  const { provider, outgoing_server, bridge_cert_pem } = getStoredCredentialsForMailAccount(accountId) ?? {}
  return isLocalProtonBridge(provider, outgoing_server) && Boolean(bridge_cert_pem)
}

/** Two records come first and without a wait: that the server took the mail, and for whom it did not. */
function recordAcceptedMail(
  mail: OutgoingMail,
  message: WireMessage,
  copyFile: string | null,
  unreached: readonly string[],
): void {
  guarded('Failed to note whom a mail has not reached:', () => mail.noteUnreached?.(unreached))
  const jobId = recordPostSendJob(mail, message.messageId, copyFile)
  if (!copyFile)
    broadcast('show-toast', {
      type: 'warning',
      title: t('compose.send_.sentTitle'),
      message: t('compose.send_.sentCopyBuildFailed'),
    })
  playSendSound()
  // The local row must be there before the server's copy is stored, or the mail would show twice.
  const saved = guarded('saveLocallyAndNotify failed:', () => saveLocallyAndNotify(mail, message, jobId))
  void finishBeforeExit(
    saved.then(() => guarded('Post-send processing failed (job stays queued):', processSentCopies)),
  )
}

/** Without a file, only the marks are left to do on the mail that this one answers. */
export function recordPostSendJob(
  mail: OutgoingMail,
  messageId: string,
  copyFile: string | null,
): number | null | undefined {
  return guarded('Failed to record the post-send job:', () =>
    enqueueSentCopy({
      mail_account_id: mail.mail_account_id,
      raw_file: copyFile,
      message_id: getSanitizedMessageId(messageId),
      subject: mail.subject,
      in_reply_to: mail.inReplyTo,
      forwarded_of: getSanitizedMessageId(mail.forwardedOf),
      post_send_action: mail.postSendAction,
      original_account_id: mail.originalAccountId,
    }),
  )
}

async function saveLocallyAndNotify(
  mail: OutgoingMail,
  message: WireMessage,
  jobId?: number | null,
): Promise<void> {
  const entries = (list: string[] = []) =>
    list.map(entry => {
      const { name, address } = namedRecipient(entry, mail.recipientNames)
      return name ? { name, address } : { address }
    })
  const row = await saveSentMailLocally({
    mail_account_id: mail.mail_account_id,
    message_id: getSanitizedMessageId(message.messageId),
    subject: mail.subject,
    mail_body: mail.mail_body,
    mail_from: mail.from ? [namedRecipient(mail.from)] : [],
    mail_to: entries(mail.to),
    mail_cc: entries(mail.cc),
    mail_bcc: entries(mail.bcc),
    in_reply_to: getSanitizedMessageId(mail.inReplyTo) ?? undefined,
    mail_references:
      message.references.length > 0 ? message.references.map(getSanitizedMessageId) : undefined,
    reaction: mail.reaction,
    ...localSentCryptoStatus(mail.pgpOptions),
  })
  if (row && jobId) {
    attachLocalMailPid(jobId, row.pid)
    if (mail.attachments?.length)
      await listUnfiledFiles(mail.mail_account_id, row.pid, message.raw, mail.pgpOptions?.passphrase)
  }
  broadcast('refresh-all-mail-data-from-db')
  if (mail.reaction) {
    const parent_message_id = mail.reaction.parentMessageId
    broadcast('mail-reactions-updated', { account_id: mail.mail_account_id, parent_message_id })
  }
}
