import { refreshMailTrustAnchors } from '#main/connections/trust/MailTrustAnchors.ts'
import type { ConnectionTestResult } from './channels.ts'

/** "Try again" can succeed once the user trusts the server's issuer in the operating system. */
export async function testWithFreshTrust(
  test: () => Promise<ConnectionTestResult>,
): Promise<ConnectionTestResult> {
  const result = await test()
  const isUntrusted = !result.ok && result.code === 'certificate-untrusted'
  return isUntrusted && (await refreshMailTrustAnchors()) ? test() : result
}
