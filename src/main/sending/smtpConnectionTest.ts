/*
 * Turns a request to test an outgoing server into one sign-in and a `ConnectionTestResult`. Stored
 * secrets complete the credentials first, and tokens and the pinned certificate are dealt with
 * before the sign-in, which uses the same `credentials` object.
 */
import { smtpTestFailure } from '#main/accounts/ConnectionTestResult.ts'
import type { ConnectionTestResult } from '#main/accounts/channels.ts'
import { renewMicrosoftTokensForTest } from '#main/accounts/oauth/MicrosoftOAuthShared.ts'
import { testWithFreshTrust } from '#main/accounts/testWithFreshTrust.ts'
import { ensureBridgeCertPinned } from '#main/connections/trust/BridgeCertPin.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { withStoredSecrets } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { signInOnce } from './deliverMessage.ts'

export const smtpTestRequests = {
  'test-smtp-connection': (_event, credentials) => {
    const complete = withStoredSecrets(credentials)
    // Handed over as a function, so nothing connects until `testWithFreshTrust` calls it.
    return testWithFreshTrust(() => testSmtpConnection(complete))
  },
} satisfies Handlers

/** Signs in to the outgoing server without sending anything. A refusal here pauses no account. */
export async function testSmtpConnection(
  credentials: Partial<MailAccountCredentials>,
): Promise<ConnectionTestResult> {
  // This step and the next stand outside the `try`: a failure here rejects and does not become a
  // test result.
  await renewMicrosoftTokensForTest(credentials)
  await ensureBridgeCertPinned(credentials)
  try {
    await signInOnce(credentials)
    return { ok: true }
  } catch (error) {
    console.error('SMTP verify failed:', (error as Error)?.message)
    return smtpTestFailure(error)
  }
}
