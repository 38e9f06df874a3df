import { provideAccountServices } from '#main/connections/accountServices.ts'
import { detectGmail, gmailSavesSentCopy } from '#main/tags/GmailAccount.ts'
import {
  getBridgeCertForMailAccount,
  getStoredCredentialsForMailAccount,
  setBridgeCertForMailAccount,
  storeRefreshedOAuthTokens,
} from './MailAccountCredentialsDAO.ts'
import { findAll } from './MailAccountDAO.ts'
import { refreshMicrosoftTokenResult } from './oauth/MicrosoftOAuthShared.ts'
import { refreshGoogleAccessTokenResult } from './oauth/OAuthGoogleClient.ts'
import { microsoftTenantForProvider } from './shared/microsoftMailProviders.ts'

/** Gives the connections to mail servers what they need of the accounts; before anything connects. */
export function provideAccountsToConnections(): void {
  provideAccountServices({
    getStoredCredentialsForMailAccount,
    storeRefreshedOAuthTokens,
    refreshGoogleAccessTokenResult,
    refreshMicrosoftTokenResult,
    microsoftTenantForProvider,
    getBridgeCertForMailAccount,
    setBridgeCertForMailAccount,
    findAllAccounts: findAll,
    detectGmail,
    gmailSavesSentCopy,
  })
}
