/*
 * Turns an account's problem into a text for the user; `satisfies` makes the compiler reject a
 * problem without a key.
 */
import { t } from '#pages/i18n.ts'
import type { AccountProblem } from './useMailAccounts.ts'

const TEXTS = {
  'auth-rejected': 'settings.accounts.problems.authRejected',
  'reauth-required': 'settings.accounts.problems.reauthRequired',
  'credentials-missing': 'settings.accounts.problems.credentialsMissing',
} as const satisfies Record<AccountProblem, string>

export const problemText = (problem: AccountProblem): string => t(TEXTS[problem])
