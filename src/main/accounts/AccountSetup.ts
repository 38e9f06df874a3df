import { db } from '#main/database/sqliteDatabase.ts'
import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import { forgetBridgeCertOfMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { createOrUpdate as createOrUpdateAccount, findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { findSetupMatch, secondAccountLabel } from './AccountSetupMatch.ts'
import type { AccountSetup, AccountSetupAnswer } from './channels.ts'
import { createOrUpdateWith } from './saveCredentials.ts'

/**
 * Saves what the set-up window collected: a new account, or new credentials for the account that
 * already serves the mailbox, which keeps its own settings. Throws when nothing could be saved.
 */
export function saveAccountFromSetup(setup: AccountSetup): AccountSetupAnswer {
  const { name = '', email_address, internal_name, hide_from_compose } = setup.account ?? {}
  const address = email_address?.trim()
  if (!address) throw new Error('The account setup sent no email address')
  const credentials = {
    ...setup.credentials,
    id: undefined,
    email_address: setup.credentials.email_address?.trim() || address,
  }

  // Decided here whatever the window asked before: accounts may have come or gone since.
  const incomingServer = credentials.incoming_server ?? ''
  const { sameMailbox, sameAddressElsewhere } = findSetupMatch(db, address, incomingServer)
  if (sameMailbox) {
    if (Number(setup.updateAccountId) !== sameMailbox.id) {
      return { status: 'needs-confirmation', match: sameMailbox }
    }
    createOrUpdateWith(() => {
      forgetBridgeCertOfMailAccount(sameMailbox.id)
      return { ...credentials, mail_account_id: sameMailbox.id }
    })
    return { status: 'updated', accountId: sameMailbox.id }
  }

  const label =
    sameAddressElsewhere.length > 0
      ? secondAccountLabel(name, address, incomingServer)
      : labelAmongNamesakes(name, address)
  const saved = createOrUpdateWith(() => {
    const account = createOrUpdateAccount({
      name,
      email_address: address,
      internal_name: internal_name?.trim() || label,
      hide_from_compose: hide_from_compose ? 1 : 0,
    })
    return { ...credentials, mail_account_id: account.id }
  })
  const otherServers = sameAddressElsewhere.map(account => account.incoming_server).filter(Boolean)
  return { status: 'created', accountId: saved.mail_account_id, otherServers }
}

/** One person's accounts all carry that person's name, so the later ones are listed by their address. */
function labelAmongNamesakes(name: string, address: string): string | null {
  return findAll().some(account => accountDisplayName(account) === name) ? address : null
}
