/*
 * Hands the connection code, in one call, the functions that read and store account data and get
 * new tokens; none of them is run here.
 */
import { provideAccountServices } from '#main/connections/accountServices.ts'
import { detectGmail, gmailSavesSentCopy } from '#main/localCopy/accounts/GmailAccount.ts'
import {
  getBridgeCertForMailAccount,
  getCredentialRowForMailAccount,
  getStoredCredentialsForMailAccount,
  setBridgeCertForMailAccount,
  storeRefreshedOAuthTokens,
} from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { findAll, mayBeClosed } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { requestNewTokens } from './oauth/tokenRefresh.ts'

/** Gives the connections to mail servers what they need of the accounts; before anything connects. */
export function provideAccountsToConnections(): void {
  // The shorthand makes each imported name a key of the object, so renaming an import changes what
  // is handed over. `findAll` alone goes under another key.
  provideAccountServices({
    getStoredCredentialsForMailAccount,
    getCredentialRowForMailAccount,
    storeRefreshedOAuthTokens,
    requestNewTokens,
    getBridgeCertForMailAccount,
    setBridgeCertForMailAccount,
    findAllAccounts: findAll,
    mayBeClosed,
    detectGmail,
    gmailSavesSentCopy,
  })
}
