import type { ImapFlow } from 'imapflow'
import { fieldsOf, isObject, textOf } from './errorFields.ts'
import { isNetworkError } from './networkErrors.ts'

/** A refused login with one of these clears up by itself. */
const TEMPORARY_REFUSAL_CODES = [
  'UNAVAILABLE',
  'INUSE',
  'LIMIT',
  'SERVERBUG',
  'OVERQUOTA',
  'THROTTLED',
  'INTERNALERROR',
  'SYS/TEMP',
]

/** LIMIT is not among them: a refused APPEND may be too big for good. */
const TRANSIENT_APPEND_CODES = ['UNAVAILABLE', 'INUSE', 'SERVERBUG', 'THROTTLED']

const CONNECTION_LIMIT_TEXT =
  /TOO MANY.*CONNECTIONS|MAXIMUM NUMBER OF CONNECTIONS|CONNECTION LIMIT|SIMULTANEOUS CONNECTIONS|TOO MANY CONCURRENT/
/** Large providers refuse a good password or command with these words while a part of them is down or the account is too busy. */
const TEMPORARY_REFUSAL_TEXT =
  /TEMPORAR(Y|ILY)\b|TRY (AGAIN )?LATER|\bUNAVAILABLE\b|(SYSTEM|SERVER|INTERNAL) ERROR|(BANDWIDTH|RATE) LIMIT|AUTHENTICATED BUT NOT CONNECTED/
const TRANSIENT_APPEND_TEXT = /\b(TEMPORAR\w*|TRY AGAIN|THROTTL\w*)\b/
const QUOTA_TEXT = /QUOTA|MAILBOX (IS )?FULL|STORAGE (IS )?FULL|INSUFFICIENT STORAGE|OUT OF STORAGE/
const SIZE_TEXT =
  /TOO (BIG|LARGE)|SIZE LIMIT|MESSAGE SIZE|MAXIMUM (MESSAGE )?SIZE|EXCEEDS? (THE )?(MAXIMUM |MAX )?(MESSAGE |MAIL )?SIZE/
const MISSING_MAILBOX_TEXT =
  /MAILBOX .*(DOES ?N.?T EXIST|DOES NOT EXIST)|(DOES ?N.?T EXIST|DOES NOT EXIST).*MAILBOX|NO SUCH (MAILBOX|FOLDER)/
const SIGN_IN_TEXT = /INVALID CREDENTIALS|AUTHENTICATION FAILED|LOGIN FAILED/
const NEEDS_TLS_TEXT =
  /LOGIN IS DISABLED|PRIVACYREQUIRED|PLAINTEXT AUTHENTICATION (DISALLOWED|DISABLED)|CLEARTEXT LOGINS? DISABLED|ONLY AVAILABLE UNDER A LAYER/
const MISSING_MESSAGE_TEXT = /NO MATCHING|NOT FOUND|NOT EXIST|UNKNOWN UID|INVALID UID/

const MAX_REFUSAL_LENGTH = 300

/** The client as the connection tests read it; absent where a caller has none. */
type Client =
  | (Pick<ImapFlow, 'usable' | 'state' | 'mailbox'> & { socket?: { destroyed?: boolean } | null })
  | null
  | undefined

/** `ImapFlow.states.LOGOUT`: the server sent BYE, or the client was closed. */
const LOGOUT_STATE = 4

function errorText(error: unknown): string {
  const { message, response, responseText } = fieldsOf(error)
  return [message, response, responseText].map(textOf).join(' ').toUpperCase()
}

function responseCode(error: unknown): string {
  const { serverResponseCode, response } = fieldsOf(error)
  return (textOf(serverResponseCode) || codeOfAnswer(response)).toUpperCase()
}

/** The client names the code of some commands only; a refused FETCH carries the server's parsed answer. */
function codeOfAnswer(response: unknown): string {
  const { attributes } = fieldsOf(response) as { attributes?: { section?: { value?: unknown }[] }[] }
  return textOf(attributes?.[0]?.section?.[0]?.value)
}

/** What the refusal recorder attached to an error of the checked commands. */
function recordedReason(error: unknown): { code: string; text: string } {
  const reason = fieldsOf(fieldsOf(error).serverReason)
  return { code: textOf(reason.code).toUpperCase(), text: textOf(reason.text) }
}

/** The folder that the command named does not exist on the server. */
export function isMissingMailboxError(error: unknown): boolean {
  if (['NONEXISTENT', 'TRYCREATE'].includes(responseCode(error))) return true
  const text = errorText(error)
  return /NONEXISTENT|TRYCREATE/.test(text) || MISSING_MAILBOX_TEXT.test(text)
}

/** A CREATE found the folder already there. */
export function isMailboxAlreadyExistsError(error: unknown): boolean {
  return responseCode(error) === 'ALREADYEXISTS' || /ALREADYEXISTS|ALREADY EXISTS/.test(errorText(error))
}

/** The server refused a sign-in, for whatever reason. */
export function isAuthenticationFailedError(error: unknown): boolean {
  if (fieldsOf(error).authenticationFailed === true) return true
  if (responseCode(error) === 'AUTHENTICATIONFAILED') return true
  const text = errorText(error)
  return text.includes('AUTHENTICATIONFAILED') || SIGN_IN_TEXT.test(text)
}

/** The server takes no password over a line without TLS, whatever the password. */
export function isLoginWithoutTlsRefused(error: unknown): boolean {
  return responseCode(error) === 'PRIVACYREQUIRED' || NEEDS_TLS_TEXT.test(errorText(error))
}

/** The server refused these credentials and will do so until they change. Only this pauses an account. */
export function isCredentialRejection(error: unknown): boolean {
  if (!isAuthenticationFailedError(error) || isLoginWithoutTlsRefused(error)) return false
  if (TEMPORARY_REFUSAL_CODES.includes(responseCode(error))) return false
  const text = errorText(error)
  if (TEMPORARY_REFUSAL_CODES.some(code => text.includes(`[${code}]`))) return false
  if (CONNECTION_LIMIT_TEXT.test(text)) return false
  return responseCode(error) === 'AUTHENTICATIONFAILED' || !TEMPORARY_REFUSAL_TEXT.test(text)
}

export function isTemporaryLoginRefusal(error: unknown): boolean {
  return isAuthenticationFailedError(error) && !isCredentialRejection(error)
}

/** The server hung up during the connect because too many connections were open. */
export function isConnectionLimitHangUp(error: unknown): boolean {
  return CONNECTION_LIMIT_TEXT.test(textOf(fieldsOf(error).reason).toUpperCase())
}

/** The account has as many connections as its server allows. */
export function isConnectionLimitReached(error: unknown): boolean {
  return CONNECTION_LIMIT_TEXT.test(errorText(error)) || isConnectionLimitHangUp(error)
}

/** A connect that may succeed once fewer connections are open. */
export function isConnectionRefusedForNow(error: unknown): boolean {
  return isTemporaryLoginRefusal(error) || isConnectionLimitHangUp(error)
}

export type AppendRefusal = 'over-quota' | 'too-big' | 'missing-folder' | 'rejected'

/**
 * Why an APPEND was refused. A temporary code or wording comes before quota and size: such a
 * refusal is "rejected", which callers try again.
 */
export function classifyAppendRefusal(error: unknown): AppendRefusal {
  const recorded = recordedReason(error)
  const code = responseCode(error) || recorded.code
  const text = `${errorText(error)} ${recorded.text.toUpperCase()}`
  if (code === 'OVERQUOTA') return 'over-quota'
  if (code === 'TOOBIG' || code === 'APPENDLIMIT') return 'too-big'
  if (code === 'NONEXISTENT' || code === 'TRYCREATE') return 'missing-folder'
  if (TRANSIENT_APPEND_CODES.includes(code)) return 'rejected'
  if (code === 'LIMIT') return SIZE_TEXT.test(text) ? 'too-big' : 'rejected'
  if (TRANSIENT_APPEND_TEXT.test(text)) return 'rejected'
  if (isMissingMailboxError(error)) return 'missing-folder'
  if (QUOTA_TEXT.test(text)) return 'over-quota'
  return SIZE_TEXT.test(text) ? 'too-big' : 'rejected'
}

/** The server's code and words in one line, empty when the error carries no refusal. */
export function describeImapRefusal(error: unknown): string {
  const recorded = recordedReason(error)
  const { responseText, message } = fieldsOf(error)
  const code = responseCode(error) || recorded.code
  // A message over the server's announced limit is refused before it is sent: only the message says so.
  const text = (textOf(responseText) || recorded.text).trim() || (code && textOf(message).trim())
  return [code && `[${code}]`, text].filter(Boolean).join(' ').slice(0, MAX_REFUSAL_LENGTH)
}

/** The server refused a command, and may take the same one a little later. */
export function isPassingRefusal(error: unknown): boolean {
  const refusal = describeImapRefusal(error).toUpperCase()
  return (
    TRANSIENT_APPEND_CODES.some(code => refusal.startsWith(`[${code}]`)) ||
    TRANSIENT_APPEND_TEXT.test(refusal) ||
    TEMPORARY_REFUSAL_TEXT.test(refusal)
  )
}

/** The server's own wording; the client's message is the same for every refusal and comes last. */
export function describeImapError(error: unknown, fallback = 'Unknown IMAP error'): string {
  if (!isObject(error)) return String(error ?? '').trim() || fallback
  const texts = [error.responseText, error.response, error.message].map(value => textOf(value).trim())
  return texts.find(text => text !== '') ?? fallback
}

/** The message that an action refers to is no longer there. A missing folder is another matter. */
export function isMissingMessageError(error: unknown): boolean {
  return !isMissingMailboxError(error) && MISSING_MESSAGE_TEXT.test(errorText(error))
}

/**
 * Whether the connection itself has ended. After a BYE the client may still call itself
 * usable while every command answers with nothing, so the session's state counts too.
 */
export function isImapConnectionClosed(client: Client): boolean {
  if (!client) return false
  return client.usable === false || client.socket?.destroyed === true || client.state === LOGOUT_STATE
}

/**
 * Closed, or without a selected folder. Ask this before an empty SEARCH or FETCH answer is
 * read as "no such mail".
 */
export function isImapConnectionGone(client: Client): boolean {
  return isImapConnectionClosed(client) || !client?.mailbox
}

/** A FETCH failed because of the connection, not because of the mails it asked for. */
export function isTransientFetchFailure(client: Client, error: unknown): boolean {
  if (isImapConnectionGone(client) || isNetworkError(error)) return true
  return /timeout|not usable|unusable|connection/i.test(textOf(fieldsOf(error).message))
}

/** Shaped like the IMAP client's own error for a lost connection. */
export function imapConnectionGoneError(): Error & { code: string } {
  return Object.assign(new Error('Connection not available'), { code: 'NoConnection' })
}
