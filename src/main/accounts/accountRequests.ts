import { broadcast } from '#main/app/MainProcessHelper.ts'
import { handleRequest } from '#main/app/requests.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isDebugLoggingEnabled } from '#main/foundation/Logger.ts'
import type { MailAccount } from '#main/foundation/MailAccount.ts'
import { accountKeySummary } from '#main/openpgp/AccountKeyTransfer.ts'
import {
  accountLabelsAreTags,
  gmailTagLabelsEnabled,
  setGmailTagLabelsEnabled,
} from '#main/tags/GmailAccount.ts'
import { removeMailAccount, removeMailAccountInSteps } from './AccountRemoval.ts'
import { saveAccountFromSetup } from './AccountSetup.ts'
import { findSetupMatch } from './AccountSetupMatch.ts'
import { testImapConnectionVerbose } from './ImapConnectionTest.ts'
import { createLocalMailbox } from './LocalFolders.ts'
import { withStoredSecrets } from './MailAccountCredentialsDAO.ts'
import {
  createOrUpdate,
  findAllWithMailboxes,
  reorderMailAccounts,
  setAccountNotificationsEnabled,
} from './MailAccountDAO.ts'

/** What the account set-up, the account settings and the sidebar ask of the accounts. */
export function registerMailAccountIpc(): void {
  handleRequest('create-or-update-mailaccount', (_event, account) => {
    const saved = createOrUpdate(account as Partial<MailAccount>)
    reloadWindows()
    return saved
  })
  handleRequest('mail-account:setup-match', (_event, address, incomingServer) =>
    findSetupMatch(db, address, incomingServer),
  )
  handleRequest('mail-account:save-from-setup', (_event, setup) => {
    const answer = saveAccountFromSetup(setup)
    if (answer.status !== 'needs-confirmation') reloadWindows()
    return answer
  })
  handleRequest('load-mailaccounts-from-db', () => {
    const began = performance.now()
    const accounts = findAllWithMailboxes()
    if (isDebugLoggingEnabled()) {
      const elapsed = (performance.now() - began).toFixed(1)
      console.debug(`[MailAccountDAO] load-mailaccounts-from-db: ${elapsed} ms`)
    }
    return accounts
  })
  registerConnectionTests()
  registerAccountSwitches()

  handleRequest('mail-account:key-summary', (_event, accountId) => accountKeySummary(Number(accountId)))
  handleRequest('delete-mailaccount', (_event, accountId, options) =>
    removeMailAccount(Number(accountId), options),
  )
  handleRequest('delete-mailaccount-batched', (_event, accountId, options) =>
    removeMailAccountInSteps(Number(accountId), options),
  )
  handleRequest('create-local-mailbox', (_event, name, parentPath) => {
    try {
      const created = createLocalMailbox(name, typeof parentPath === 'string' ? parentPath : '')
      if (created.ok) reloadWindows()
      return created
    } catch (error) {
      console.error('create-local-mailbox failed:', error)
      return { ok: false as const, code: 'failed' as const }
    }
  })
  handleRequest('reorder-mail-accounts', (_event, accountIds) => reorderMailAccounts(accountIds))
}

function registerConnectionTests(): void {
  handleRequest('test-imap-connection', async (_event, credentials) => {
    try {
      return (await testImapConnectionVerbose(withStoredSecrets(credentials))).ok
    } catch (error) {
      console.error('test-imap-connection failed:', error)
      return false
    }
  })
  handleRequest('test-imap-connection-verbose', async (_event, credentials) => {
    try {
      return await testImapConnectionVerbose(withStoredSecrets(credentials))
    } catch (error) {
      console.error('test-imap-connection-verbose failed:', error)
      return { ok: false, error: (error as Error)?.message || String(error || 'Unknown error') }
    }
  })
}

function registerAccountSwitches(): void {
  handleRequest('mail-account:set-notifications-enabled', (_event, accountId, enabled) => {
    const isStored = setAccountNotificationsEnabled(Number(accountId), enabled)
    if (isStored) reloadWindows()
    return isStored
  })
  handleRequest('gmail-tag-labels:get', (_event, accountId) => ({
    applies: accountLabelsAreTags(db, Number(accountId)),
    enabled: gmailTagLabelsEnabled(db, Number(accountId)),
  }))
  handleRequest('gmail-tag-labels:set', (_event, accountId, enabled) => {
    try {
      const id = Number(accountId)
      return accountLabelsAreTags(db, id) && setGmailTagLabelsEnabled(db, id, enabled === true)
    } catch (error) {
      console.error('gmail-tag-labels:set failed:', error)
      return false
    }
  })
}

function reloadWindows(): void {
  broadcast('refresh-all-mail-data-from-db')
}
