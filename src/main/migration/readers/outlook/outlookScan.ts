// What the readers for Windows and macOS share.
import type { ParsedAccount, ProfileScanResult } from '../../importModel.ts'
import { localPartOf } from '../values.ts'

export const MICROSOFT_IMAP_HOST = 'outlook.office365.com'
const MICROSOFT_SMTP_HOST = 'smtp.office365.com'

/** Every warning goes through here, so that the codes stay in step with the texts. */
export function warn(result: ProfileScanResult, code: string, message: string): void {
  result.warnings.push(message)
  result.warningCodes ??= []
  result.warningCodes.push(code)
}

/** Outlook stores no servers for such an account. */
export function microsoftAccount(idPrefix: string, email: string, name = ''): ParsedAccount {
  return {
    sourceClient: 'outlook',
    id: idPrefix + email.toLowerCase(),
    email,
    displayName: name || localPartOf(email),
    incomingServer: {
      type: 'imap',
      hostname: MICROSOFT_IMAP_HOST,
      port: 993,
      security: 'ssl',
      username: email,
    },
    outgoingServer: { hostname: MICROSOFT_SMTP_HOST, port: 587, security: 'starttls', username: email },
    isOAuth: true,
    oauthProvider: 'microsoft',
  }
}
