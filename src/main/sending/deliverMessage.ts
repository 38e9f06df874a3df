import { type SignInPauseCause, smtpSignInGate } from '#main/connections/AccountSignInGate.ts'
import { fieldsOf, textOf } from '#main/connections/errorFields.ts'
import { prepareCredentials } from '#main/connections/imapClientBuilder.ts'
import { followUntil, type Way } from '#main/connections/lostWays.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { isSmtpSignInRefusal } from '#main/connections/smtpErrors.ts'
import { staleTokenError } from '#main/connections/staleTokens.ts'
import { ensureBridgeCertPinned } from '#main/connections/trust/BridgeCertPin.ts'
import { mailTrustAnchorsSettled } from '#main/connections/trust/MailTrustAnchors.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { streamOfBytes } from '#main/runtime/longBytes.ts'
import type { RejectedRecipient } from './channels.ts'
import { rejectedRecipientsOf } from './shared/rejectedRecipients.ts'
import { SOCKET_TIMEOUT_MS, smtpTransportOptionsFromCreds } from './smtpTransport.ts'
import type { Envelope } from './writeMessage.ts'

/** A server answers these only after the login, unless it asks for one. */
const COMMANDS_AFTER_SIGN_IN = ['MAIL FROM', 'RCPT TO', 'DATA']
const SIGN_IN_MISSING = [530, 534, 535]
const HANGS_UP = 421

/** Exchange Online gives each mail a Message-ID of its own, and names it when it takes the mail. */
const GIVEN_ID = /^250 2\.0\.0 OK (<[^<>\s]+@[^<>\s]+>) \[Hostname=/

export interface SmtpRefusal {
  cause: SignInPauseCause
  /** This refusal started the account's pause; only then is the user told unasked. */
  gateWasNew: boolean
}

/** The sign-in was refused or is paused. The message is for the user. */
export class SmtpRefusalError extends Error {
  override name = 'SmtpRefusalError'
  readonly smtpRefusal: SmtpRefusal

  constructor(accountId: number, cause: SignInPauseCause, gateWasNew = false) {
    super(smtpRefusalText(accountId, cause))
    this.smtpRefusal = { cause, gateWasNew }
  }
}

function smtpRefusalText(accountId: number, cause: SignInPauseCause): string {
  if (cause === 'reauth-required') return t('outboxPanel.error.reauthRequired')
  const account = guarded('[SMTP] could not read the account:', () => findAccount(accountId))
  const text = t('outboxPanel.error.smtpAuthRejected', {
    account: account?.email_address || account?.name || `#${accountId}`,
  })
  // Some providers have sending switched off, and only their own words say so.
  const detail = smtpSignInGate.pause(accountId)?.detail
  return detail ? `${text} (${detail})` : text
}

/** The line broke after the whole message had left, so nobody knows whether the server took it. The message is for the user. */
export class AnswerLostError extends Error {
  override name = 'AnswerLostError'
  readonly code = 'ECONNRESET'
  /** If the server took it, then not for them: it has refused them, or they were to get the mail apart. */
  readonly rejectedRecipients: RejectedRecipient[]

  constructor(cause: unknown, rejectedRecipients: RejectedRecipient[]) {
    super(t('outboxPanel.error.interrupted'), { cause })
    this.rejectedRecipients = rejectedRecipients
  }
}

/** The line broke while the message was leaving, perhaps because of what it is: long, or for too many. */
export class CutOffError extends Error {
  override name = 'CutOffError'
  readonly code = 'ECONNRESET'

  constructor(cause: unknown) {
    super(errorMessage(cause), { cause })
  }
}

/** Many servers hang up on whoever names too many recipients that they must refuse. The others can still get the mail. */
export class HungUpError extends Error {
  override name = 'HungUpError'
  readonly code = 'EENVELOPE'
  readonly responseCode: number
  readonly rejectedErrors: { recipient: string; response: string }[]
  /** Where it accepted nobody, it may be the sender that the server refuses. */
  readonly hasAccepted: boolean

  constructor(cause: unknown, refused: readonly RejectedRecipient[], hasAccepted: boolean) {
    super(errorMessage(cause), { cause })
    // Who is only put off may still get the mail later.
    const telling = refused.find(({ response }) => response.startsWith('4')) ?? refused[0]!
    this.responseCode = Number.parseInt(telling.response, 10)
    this.rejectedErrors = refused.map(({ address, response }) => ({ recipient: address, response }))
    this.hasAccepted = hasAccepted
  }
}

/**
 * Renews an OAuth token that is due. A provider out of reach leaves the stored token for the server to judge. Null without
 * credentials; throws a `SmtpRefusalError` when the user has to sign in first.
 */
export async function freshSmtpCredentials(
  accountId: number,
  { toastOnReauth = true } = {},
): Promise<MailAccountCredentials | null> {
  const stored = getStoredCredentialsForMailAccount(accountId)
  if (!stored) return null
  const pause = smtpSignInGate.verdict(accountId, stored)
  if (pause) throw new SmtpRefusalError(accountId, pause.cause)
  const { credentials, refreshFailure } = await prepareCredentials(accountId, stored, { toastOnReauth })
  if (refreshFailure) {
    smtpSignInGate.noteRejected(accountId, credentials, 'reauth-required')
    throw new SmtpRefusalError(accountId, 'reauth-required')
  }
  await ensureBridgeCertPinned(credentials)
  return credentials
}

interface Line {
  end: AbortController
  /** When the server last took a piece of the message. */
  movedAt: number
  isHandedOver: boolean
}

/** Those of the mails that are leaving. */
const lines = new Set<Line>()
/** A line that still works moves within that time: TCP tries again every two minutes at the latest, and a slow one needs long for what the system holds of the message. */
const SILENCE_MS = 120_000

/**
 * After a sleep, or over another network, a line may be dead without anybody noticing, and its mail would hold up those
 * of its account for ten minutes. A server that has the whole mail may take as long for its answer, but the time asleep
 * counts.
 */
export function endDeadLines(): void {
  for (const line of lines) {
    const { movedAt, isHandedOver } = line
    const leftMs = isHandedOver ? SOCKET_TIMEOUT_MS - wallAgeMs(movedAt) : 0
    const endIfDead = () => line.movedAt === movedAt && line.end.abort()
    setTimeout(endIfDead, Math.max(leftMs, SILENCE_MS)).unref()
  }
}

/** What the system holds of a mail leaves even after the app has gone. Whoever does not hear the answer sends it again. */
export function isAnswerDue(): boolean {
  return [...lines].some(({ isHandedOver }) => isHandedOver)
}

/** A server that lacks the end of a mail does not take it, so the next start can send it. */
export function endUploads(): void {
  for (const { end, isHandedOver } of lines) if (!isHandedOver) end.abort()
}

export interface MessageToDeliver {
  raw: Buffer | string
  envelope: Envelope
  /** Hears under which Message-ID its recipients get it, if that is not its own. */
  takeGivenId?: (messageId: string) => void
}

/**
 * Hands finished bytes to the server on a connection of their own, and returns the recipients
 * that it refused while it took the others. Once this resolves, the mail is out.
 *
 * `upgrade` is the second connection of one send: it demands STARTTLS and uses up no further
 * attempt of a paused account.
 */
export async function deliverRawMessage(
  accountId: number,
  credentials: MailAccountCredentials,
  message: MessageToDeliver,
  { upgrade = false } = {},
): Promise<RejectedRecipient[]> {
  const [{ createTransport }] = await Promise.all([import('nodemailer'), mailTrustAnchorsSettled()])
  const line: Line = { end: new AbortController(), movedAt: Date.now(), isHandedOver: false }
  const { signal } = line.end
  let stopFollowing = () => {}
  // The client tells of its connection only in its log.
  const info = ({ localAddress, remoteAddress, remotePort }: Partial<Way>) => {
    if (localAddress && remoteAddress && remotePort)
      stopFollowing = followUntil({ localAddress, remoteAddress, remotePort, end: () => line.end.abort() })
  }
  const options = { ...smtpTransportOptionsFromCreds(credentials), logger: { info } }
  const transport = createTransport(upgrade ? { ...options, requireTLS: true, ignoreTLS: false } : options)
  let isSignedIn = false
  let answers: unknown
  // The message is opened after the sign-in, and read only after the server has asked for it.
  transport.use('stream', (mail, done) => {
    // The client notes there what the server says to each recipient.
    answers = mail.message.getEnvelope()
    mail.message.processFunc(bytes => {
      isSignedIn = true
      return bytes.once('end', () => {
        Object.assign(line, { movedAt: Date.now(), isHandedOver: true })
        // From now on the server may take the mail, and would get it twice.
        stopFollowing()
      })
    })
    done()
  })
  // A server that wants no mail of this size says so before the upload.
  const envelope = { ...message.envelope, size: Buffer.byteLength(message.raw) }
  const raw = streamOfBytes(message.raw, () => {
    line.movedAt = Date.now()
  })
  lines.add(line)
  try {
    const send = () => transport.sendMail({ raw, envelope, signal })
    const answer = await withSmtpSignIn(accountId, credentials, send, !upgrade)
    const givenId = GIVEN_ID.exec(answer.response)?.[1]
    if (givenId)
      guarded('[SMTP] the Message-ID that the server gave is lost:', () => message.takeGivenId?.(givenId))
    return rejectedRecipientsOf(answer)
  } catch (cause) {
    const error = signal.aborted
      ? Object.assign(new Error('The line was dead', { cause }), { code: 'ECONNRESET' })
      : cause
    if (fieldsOf(error).responseCode === HANGS_UP && !line.isHandedOver) {
      const isOwnAnswer = ({ response }: RejectedRecipient) => !response.startsWith(String(HANGS_UP))
      const refused = rejectedRecipientsOf(answers).filter(isOwnAnswer)
      const { accepted } = fieldsOf(answers)
      if (refused.length > 0)
        throw new HungUpError(error, refused, Array.isArray(accepted) && accepted.length > 0)
    }
    if (!isSignedIn || fieldsOf(error).responseCode || !isNetworkError(error)) throw error
    throw line.isHandedOver
      ? new AnswerLostError(error, rejectedRecipientsOf(answers))
      : new CutOffError(error)
  } finally {
    stopFollowing()
    lines.delete(line)
    transport.close()
  }
}

/** Without sending anything; throws as `deliverRawMessage` would. */
export function trySmtpSignIn(accountId: number, credentials: MailAccountCredentials): Promise<void> {
  return withSmtpSignIn(accountId, credentials, () => signInOnce(credentials), true)
}

/** Pauses no account when it is refused. */
export async function signInOnce(credentials: Partial<MailAccountCredentials>): Promise<void> {
  const [{ createTransport }] = await Promise.all([import('nodemailer'), mailTrustAnchorsSettled()])
  const transport = createTransport(smtpTransportOptionsFromCreds(credentials))
  try {
    await transport.verify()
  } finally {
    transport.close()
  }
}

/** A refused password pauses the account, so that it is not tried until the provider locks it. */
async function withSmtpSignIn<T>(
  accountId: number,
  credentials: MailAccountCredentials,
  send: () => Promise<T>,
  claim: boolean,
): Promise<T> {
  const pause = claim && smtpSignInGate.beginAttempt(accountId)
  if (pause) throw new SmtpRefusalError(accountId, pause.cause)
  try {
    const result = await send()
    smtpSignInGate.noteSignedIn(accountId)
    return result
  } catch (error) {
    const { responseCode, response, command } = fieldsOf(error)
    if (!isSmtpSignInRefusal(error)) {
      const isSignedIn = COMMANDS_AFTER_SIGN_IN.includes(textOf(command))
      if (isSignedIn && !SIGN_IN_MISSING.includes(Number(responseCode)))
        smtpSignInGate.noteSignedIn(accountId)
      throw error
    }
    const stale = staleTokenError(credentials, error)
    // In a pause, its server has refused a fresh one, too.
    if (stale && !smtpSignInGate.isPaused(accountId)) throw stale
    const stored = getStoredCredentialsForMailAccount(accountId)
    if (smtpSignInGate.fingerprint(stored) !== smtpSignInGate.fingerprint(credentials))
      throw Object.assign(new Error('signed in anew meanwhile', { cause: error }), { code: 'ECONNABORTED' })
    const detail = textOf(response).trim() || errorMessage(error, 'Unknown SMTP error')
    const isNew = smtpSignInGate.noteRejected(accountId, credentials, 'auth-rejected', detail)
    throw new SmtpRefusalError(accountId, 'auth-rejected', isNew)
  }
}
