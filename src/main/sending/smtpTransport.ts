import { mailTlsOptions } from '#main/connections/trust/MailTlsOptions.ts'
import {
  type MailAccountCredentials,
  starttlsFromRow,
} from '#main/foundation/records/MailAccountCredentials.ts'

/** The same for every account: the computer's own name is nobody's business. */
const SMTP_GREETING_NAME = '[127.0.0.1]'
const CONNECT_TIMEOUT_MS = 20_000
/** Servers may take that long to answer a whole mail (RFC 5321, 4.5.3.2). */
export const SOCKET_TIMEOUT_MS = 600_000
const SUBMISSION_PORT = 587

/**
 * The options of one SMTP connection. Without TLS only where the user chose so, and never on the
 * port for submission.
 */
export function smtpTransportOptionsFromCreds(credentials: Partial<MailAccountCredentials>) {
  const { outgoing_server, outgoing_port, outgoing_username, outgoing_password } = credentials
  const user = outgoing_username ?? ''
  const accessToken = credentials.oauth_access_token
  const port = Number(outgoing_port)
  const secure = Boolean(credentials.outgoing_secure)
  const starttls = !secure && (starttlsFromRow(credentials, 'outgoing') || port === SUBMISSION_PORT)
  return {
    host: outgoing_server ?? '',
    port,
    name: SMTP_GREETING_NAME,
    connectionTimeout: CONNECT_TIMEOUT_MS,
    greetingTimeout: CONNECT_TIMEOUT_MS,
    socketTimeout: SOCKET_TIMEOUT_MS,
    auth: accessToken
      ? { type: 'OAuth2' as const, user, accessToken }
      : // Some servers inside a company want no sign-in.
        user
        ? { user, pass: outgoing_password ?? '' }
        : undefined,
    secure,
    requireTLS: starttls,
    ignoreTLS: !secure && !starttls,
    tls: mailTlsOptions(credentials, 'outgoing'),
  }
}
