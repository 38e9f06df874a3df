import { fieldsOf, isObject, textOf } from '#main/connections/errorFields.ts'
import {
  isAuthenticationFailedError,
  isCredentialRejection,
  isLoginWithoutTlsRefused,
} from '#main/connections/imapErrors.ts'
import { isSmtpSignInRefusal } from '#main/connections/smtpErrors.ts'
import { certificateNamesOf, certificateProblemOf } from '#main/connections/trust/TlsVerificationError.ts'
import type { ConnectionFailureReason, ConnectionTestResult } from './channels.ts'

/** Reads from the error of a failed connection test what a form can tell its user. */

type FailedTest = Extract<ConnectionTestResult, { ok: false }>

const STARTTLS_REFUSED = /Error upgrading connection with STARTTLS|does not support required STARTTLS/i

const UNREACHABLE: [RegExp, ConnectionFailureReason][] = [
  [/ENOTFOUND|EAI_AGAIN|getaddrinfo|\bEDNS\b/, 'host-not-found'],
  [/ECONNREFUSED/, 'connection-refused'],
  [/WRONG_VERSION_NUMBER|wrong version number|packet length too long/i, 'security-mismatch'],
  [/ETIMEDOUT|ETIMEOUT|timed? ?out|EHOSTUNREACH|ENETUNREACH/i, 'timeout'],
]

const CLOSED_CODES = ['ECONNRESET', 'EPIPE']

/** The IMAP client's codes for a server that hung up right after the connect, in plain text and over TLS. */
const CLOSED_AFTER_CONNECT_CODES = ['ClosedAfterConnectText', 'ClosedAfterConnectTLS']

/** The tries of a connect to a name with several addresses: the error itself then says nothing. */
function connectAttempts(error: unknown): unknown[] {
  const { errors, cause } = fieldsOf(error)
  const attempts = Array.isArray(errors) ? errors : fieldsOf(cause).errors
  return Array.isArray(attempts) ? attempts : []
}

/** Everything that may name the cause of a failed connect, in one text. */
function connectionErrorWords(error: unknown): string {
  const { message, response, responseText, code, _code, cause } = fieldsOf(error)
  const attempts = connectAttempts(error).flatMap(attempt => [
    fieldsOf(attempt).code,
    fieldsOf(attempt).message,
  ])
  return [
    ...[message, response, responseText, code, _code],
    ...[fieldsOf(cause).code, fieldsOf(cause).message],
    ...attempts,
  ]
    .map(textOf)
    .join(' ')
}

/** What failed below the login; refused certificates and logins are ruled out before. */
function unreachableReason(error: unknown): ConnectionFailureReason | undefined {
  const words = connectionErrorWords(error)
  return UNREACHABLE.find(([pattern]) => pattern.test(words))?.[1]
}

/** Nothing for a refusal that will pass, such as too many connections: the server's words say it best. */
export function imapFailureReason(error: unknown): ConnectionFailureReason | undefined {
  if (isLoginWithoutTlsRefused(error)) return 'security-mismatch'
  if (isCredentialRejection(error)) return 'auth-failed'
  if (isAuthenticationFailedError(error)) return undefined
  const { code, reason } = fieldsOf(error)
  const unreachable = unreachableReason(error)
  if (unreachable) return unreachable
  if (CLOSED_AFTER_CONNECT_CODES.includes(textOf(code))) {
    return textOf(reason).trim() === '' ? 'connection-closed' : undefined
  }
  return CLOSED_CODES.includes(textOf(code)) ? 'connection-closed' : undefined
}

function smtpFailureReason(error: unknown): ConnectionFailureReason | undefined {
  if (isSmtpSignInRefusal(error)) return 'auth-failed'
  const { code, message } = fieldsOf(error)
  const isClosed =
    CLOSED_CODES.includes(textOf(code)) || textOf(message).startsWith('Connection closed unexpectedly')
  return unreachableReason(error) ?? (isClosed ? 'connection-closed' : undefined)
}

/** Nothing when the certificate was not the cause. */
export function certificateTestFailure(
  error: unknown,
): Pick<FailedTest, 'code' | 'certificateNames'> | undefined {
  const problem = certificateProblemOf(error)
  if (!problem) return undefined
  const names = problem === 'hostname' ? certificateNamesOf(error) : []
  return { code: `certificate-${problem}`, ...(names.length > 0 && { certificateNames: names }) }
}

/** The answer of an SMTP test that ended in this error. */
export function smtpTestFailure(error: unknown): FailedTest {
  const message =
    textOf(fieldsOf(error).message) ||
    textOf(fieldsOf(connectAttempts(error)[0]).message) ||
    (isObject(error) ? '' : String(error ?? '')) ||
    'SMTP verify failed'
  if (STARTTLS_REFUSED.test(message)) return { ok: false, error: message, code: 'starttls-unavailable' }
  const certificate = certificateTestFailure(error)
  if (certificate) return { ok: false, error: message, ...certificate }
  const reason = smtpFailureReason(error)
  return { ok: false, error: message, ...(reason && { reason }) }
}
