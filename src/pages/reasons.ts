import type { MessageKey } from '#main/i18n/mainI18n.ts'
import { t } from './i18n.ts'

const REASONS: [RegExp, MessageKey][] = [
  // A build without the app's registration at the provider has no sign-in there.
  [/missing .*client/i, 'accountWizard.noSignIn'],
  [/access_denied/, 'accountWizard.accessDenied'],
  [
    /\b(ENOTFOUND|EAI_AGAIN|ETIMEDOUT|E(CONN|NET|HOST)[A-Z]+)\b|socket hang up|request timed out|^Could not connect/,
    'networkErrors.unreachable',
  ],
  [/^Unsupported file extension/, 'contactImport.chooseFile'],
  [/^No (VCARD|LDIF) entries|^CSV file has no header/, 'contactImport.empty'],
  [/^Invalid Apple ID/, 'imapSmtpForm.refused'],
  [/^No \.emlx files/, 'backup.mailImport.nothing'],
]

/** A sentence in the user's language for an error that only says it in code or English; undefined for all others. */
export function reasonFor(error: string): string | undefined {
  const key = REASONS.find(([pattern]) => pattern.test(error))?.[1]
  return key && t(key)
}
