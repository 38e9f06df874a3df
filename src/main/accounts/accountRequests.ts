/*
 * Answers the requests that pages send about accounts, in three tables: reading and storing them,
 * testing a connection, and switching options of one account. The handlers bring arguments into
 * the form the data layer takes and hand the work on. After a successful write, several of them
 * broadcast a reload, so that open windows read the database again. Editing an account also
 * carries its old names over to the new ones in the saved searches, which needs the record from
 * before the write.
 */
import { scheduleGmailLabelBackfill } from '#main/actions/bulk/GmailLabelBackfill.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isDebugLoggingEnabled } from '#main/foundation/log/Logger.ts'
import type { MailAccount } from '#main/foundation/records/MailAccount.ts'
import {
  accountLabelsAreTags,
  gmailTagLabelsEnabled,
  setGmailTagLabelsEnabled,
} from '#main/localCopy/accounts/GmailAccount.ts'
import { createLocalMailbox } from '#main/localCopy/accounts/LocalFolders.ts'
import { withStoredSecrets } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import {
  countAllFolders,
  createOrUpdate,
  findAccount,
  findAllWithMailboxes,
  reorderMailAccounts,
  setAccountNotificationsEnabled,
} from '#main/localCopy/accounts/MailAccountDAO.ts'
import { unfinishedWorkOf } from '#main/owed/removals.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { renameInSearches } from '#main/search/saved/savedSearches.ts'
import { accountKeySummary } from './AccountKeyTransfer.ts'
import { saveAccountFromSetup } from './AccountSetup.ts'
import { findSetupMatch } from './AccountSetupMatch.ts'
import { testImapConnectionVerbose } from './ImapConnectionTest.ts'
import { testWithFreshTrust } from './testWithFreshTrust.ts'

/** What the account set-up, the account settings and the sidebar ask of the accounts. */
export const accountRequests = {
  'create-or-update-mailaccount': (_event, account) => {
    // Must be read before the write, since followInSearches compares the old names with the stored
    // result. Where no account is found, there is no old name to follow.
    const before = findAccount(Number(account.id))
    const saved = createOrUpdate(account as Partial<MailAccount>)
    if (before)
      guarded('The account could not be renamed in the saved searches:', () =>
        followInSearches(before, saved),
      )
    // Comes after the rename, so that a window reading again on this message finds account and
    // searches in step.
    reloadWindows()
    return saved
  },
  'mail-account:setup-match': (_event, address, incomingServer) =>
    findSetupMatch(db, address, incomingServer),
  'mail-account:save-from-setup': (_event, setup) => {
    const answer = saveAccountFromSetup(setup)
    // A 'needs-confirmation' answer goes back without a reload; any other status, such as
    // 'created', triggers one.
    if (answer.status !== 'needs-confirmation') reloadWindows()
    return answer
  },
  'load-mailaccounts-from-db': () => {
    const began = performance.now()
    const accounts = findAllWithMailboxes()
    if (isDebugLoggingEnabled()) {
      const elapsed = (performance.now() - began).toFixed(1)
      console.debug(`[MailAccountDAO] load-mailaccounts-from-db: ${elapsed} ms`)
    }
    return accounts
  },
  'mail-account:folder-counts': () => countAllFolders(),

  'mail-account:key-summary': (_event, accountId) => accountKeySummary(Number(accountId)),
  'mail-account:unfinished': (_event, accountId) => unfinishedWorkOf(Number(accountId)),
  'create-local-mailbox': (_event, name, parentPath) =>
    guarded(
      'create-local-mailbox failed:',
      () => {
        // A parent that isn't text is passed as the empty text. A refusal comes back with its own
        // code and without a reload, while a thrown error becomes 'failed'.
        const created = createLocalMailbox(name, typeof parentPath === 'string' ? parentPath : '')
        if (created.ok) reloadWindows()
        return created
      },
      { ok: false as const, code: 'failed' as const },
    ),
  'reorder-mail-accounts': (_event, accountIds) => reorderMailAccounts(accountIds),
} satisfies Handlers

/**
 * Both tests add the stored secrets to the credentials before connecting. The plain one answers
 * false for a failed connection and for a thrown error alike; the verbose one keeps the reason.
 */
export const connectionTestRequests = {
  'test-imap-connection': (_event, credentials) =>
    guarded(
      'test-imap-connection failed:',
      async () => (await testImapConnectionVerbose(withStoredSecrets(credentials))).ok,
      false,
    ),
  'test-imap-connection-verbose': async (_event, credentials) => {
    try {
      const complete = withStoredSecrets(credentials)
      // The await keeps a rejection inside this try; a bare return would let it pass the catch.
      return await testWithFreshTrust(() => testImapConnectionVerbose(complete))
    } catch (error) {
      console.error('test-imap-connection-verbose failed:', error)
      // A thrown text has no message and is shown as it is; a thrown null ends as 'Unknown error'.
      return { ok: false, error: (error as Error)?.message || String(error || 'Unknown error') }
    }
  },
} satisfies Handlers

export const accountSwitchRequests = {
  'mail-account:set-notifications-enabled': (_event, accountId, enabled) => {
    const isStored = setAccountNotificationsEnabled(Number(accountId), enabled)
    if (isStored) reloadWindows()
    return isStored
  },
  'gmail-tag-labels:get': (_event, accountId) => ({
    applies: accountLabelsAreTags(db, Number(accountId)),
    enabled: gmailTagLabelsEnabled(db, Number(accountId)),
  }),
  'gmail-tag-labels:set': (_event, accountId, enabled) =>
    guarded(
      'gmail-tag-labels:set failed:',
      () => {
        const id = Number(accountId)
        // The check stands first, so nothing is written for an account whose labels aren't tags,
        // and the answer is false. Anything but a real true, even the text 'true', switches the
        // setting off.
        const isStored = accountLabelsAreTags(db, id) && setGmailTagLabelsEnabled(db, id, enabled === true)
        if (isStored && enabled === true) scheduleGmailLabelBackfill('setting', id)
        return isStored
      },
      false,
    ),
} satisfies Handlers

/** They may name an account by any of these; where another has the old name too, they go on with that. */
function followInSearches(before: MailAccount, saved: MailAccount): void {
  // Runs after the update, so the table already holds the new names. An unchanged name therefore
  // finds its own account and counts as taken, which leaves the searches alone.
  const isTaken = db.prepare(`SELECT 1 FROM mail_accounts
    WHERE zv_lower(@from) IN (zv_lower(internal_name), zv_lower(name), zv_lower(email_address))`)
  for (const field of ['internal_name', 'name', 'email_address'] as const) {
    const from = before[field]
    // A cleared field falls back to the address: when the internal name 'Work' is emptied,
    // searches for 'Work' go on with the email address.
    if (from && !isTaken.get({ from }))
      renameInSearches('accountName', from, saved[field] || saved.email_address)
  }
}

function reloadWindows(): void {
  broadcast('refresh-all-mail-data-from-db')
}
