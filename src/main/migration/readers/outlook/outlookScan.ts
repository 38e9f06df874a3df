// What the readers for Windows and macOS share.
import type { ParsedAccount, ProfileScanResult } from '../../importModel.ts'
import { providerServers } from '../accountParts.ts'
import { signInWith } from '../providers.ts'
import { localPartOf } from '../values.ts'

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
    ...providerServers('microsoft', email),
    ...signInWith('microsoft'),
  }
}
