import { t } from '#main/i18n/mainI18n.ts'
import { canonicalMailProvider } from '#main/localCopy/accounts/GmailAccount.ts'
import {
  forgetStoredCredentials,
  getCredentialRowForMailAccount,
} from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { AccountRemovalOptions } from './channels.ts'
import { revokeGoogleToken } from './oauth/OAuthGoogleClient.ts'

interface RemovedSignIn {
  provider: string
  email: string
}

/** Must be read while the account's rows are still there. */
export function signInOfAccountBeingRemoved(accountId: number): RemovedSignIn {
  const { provider, incoming_server, email_address } = getCredentialRowForMailAccount(accountId) ?? {}
  return {
    provider: canonicalMailProvider(provider ?? '', incoming_server)
      .trim()
      .toLowerCase(),
    email: (email_address ?? '').trim(),
  }
}

/**
 * Drops the secrets of an account whose rows are gone. The user may want the app's access at Google to
 * end as well: that is asked for in the background, and the user is told when Google does not confirm.
 */
export function forgetCredentialsOfRemovedAccount(
  accountId: number,
  { provider, email }: RemovedSignIn,
  { revokeAtProvider }: AccountRemovalOptions,
): void {
  const removed = forgetStoredCredentials(accountId)
  const token = removed?.oauth_refresh_token || removed?.oauth_access_token
  if (revokeAtProvider !== true || provider !== 'gmail' || !token) return
  void revokeGoogleToken(token).then(isRevoked => {
    if (isRevoked) return
    broadcast('show-toast', {
      type: 'warning',
      title: t('mainProcess.toast.googleRevokeFailedTitle'),
      message: t('mainProcess.toast.googleRevokeFailed', { account: email }),
      timeoutMs: 0,
    })
  })
}
