import { fieldsOf, textOf } from '#main/connections/errorFields.ts'
import { describeImapError, isLoginWithoutTlsRefused } from '#main/connections/imapErrors.ts'
import { loginOptions, newImapFlow } from '#main/connections/newImapFlow.ts'
import { ensureBridgeCertPinned } from '#main/connections/trust/BridgeCertPin.ts'
import { mailTrustAnchorsSettled } from '#main/connections/trust/MailTrustAnchors.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { certificateTestFailure, imapFailureReason } from './ConnectionTestResult.ts'
import type { ConnectionTestResult } from './channels.ts'
import { renewMicrosoftTokensForTest } from './oauth/MicrosoftOAuthShared.ts'

const SOCKET_TIMEOUT_MS = 30_000
const GREETING_TIMEOUT_MS = 15_000

/**
 * Signs in to an incoming server and out again, with a connection of its own. Nothing is stored; the
 * record given may get a renewed token and the certificate of a local mail bridge.
 */
export async function testImapConnectionVerbose(
  credentials: Partial<MailAccountCredentials>,
): Promise<ConnectionTestResult> {
  await renewMicrosoftTokensForTest(credentials)
  await ensureBridgeCertPinned(credentials)
  await mailTrustAnchorsSettled()

  const login = loginOptions(credentials)
  const client = newImapFlow({
    ...login,
    verifyOnly: true,
    socketTimeout: SOCKET_TIMEOUT_MS,
    connectionTimeout: SOCKET_TIMEOUT_MS,
    greetingTimeout: GREETING_TIMEOUT_MS,
    logger: false,
  })
  // The connect reports them, too.
  client.on('error', () => {})
  try {
    await client.connect()
    return { ok: true }
  } catch (error) {
    const message = byeWords(error) || describeImapError(error)
    const method = credentials.oauth_access_token ? 'XOAUTH2' : 'password'
    console.error(`[IMAP ${method}] connection test failed for ${login.host}:${login.port}`, message)
    return { ok: false, error: message, ...describeFailure(error, login.secure || login.doSTARTTLS) }
  } finally {
    client.close()
  }
}

function describeFailure(error: unknown, isOverTls: boolean) {
  const { tlsFailed, message } = fieldsOf(error)
  if (tlsFailed && /does not support STARTTLS/i.test(textOf(message))) {
    return { code: 'starttls-unavailable' } as const
  }
  // A server that wants TLS for a password has it, so it takes none at all.
  const reason = isOverTls && isLoginWithoutTlsRefused(error) ? 'auth-failed' : imapFailureReason(error)
  return certificateTestFailure(error) ?? (reason && { reason })
}

/** What the server said when it hung up instead of greeting. */
function byeWords(error: unknown): string {
  return textOf(fieldsOf(error).reason).trim()
}
