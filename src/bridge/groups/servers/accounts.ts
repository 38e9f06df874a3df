/*
 * Gathers the bridge functions for mail accounts: connection tests, saving, deletion, sign-in and
 * server discovery. accountsBridge allows a few channels and then hands the same Calls object to
 * four helpers, each of which builds one group of the result. Most members are plain bound
 * requests or subscriptions. The methods typed to take SubmittedCredentials are different: they
 * run the credentials through serializeCredentials before anything is sent.
 */
import type { SubmittedCredentials } from '#main/accounts/channels.ts'
import type { Calls } from '../../calls.ts'
import { serializeCredentials } from '../../credentials.ts'

/** What a set-up form holds of the account itself; it may leave out anything. */
interface SetupAccount {
  /**
   * Null and undefined count the same here and become an empty string when the account is saved.
   */
  name?: string | null
  email_address?: string | null
  /**
   * Unlike the name, a left-out internal name is sent as null, not as an empty string.
   */
  internal_name?: string | null
  /**
   * May come as a flag or as a number; saving turns it into a boolean, so 1 becomes true and 0,
   * null or undefined becomes false.
   */
  hide_from_compose?: boolean | number | null
}

export function accountsBridge(calls: Calls) {
  // These channels get no method in the groups below, so their names have to be listed here.
  calls.allow(
    'conferencing:connect',
    'conferencing:delete',
    'conferencing:list',
    'conferencing:set-default',
    'conferencing:update',
    'conferencing:changed',
    'imap-sync-reset',
  )
  return {
    emailAPI: emailAccountMethods(calls),
    localAccountAPI: localAccountGroup(calls),
    oauth: oauthGroup(calls),
    autodiscover: autodiscoverGroup(calls),
  }
}

function emailAccountMethods({ request, subscription }: Calls) {
  // The four senders are bound once, when the group is built, and the wrappers below close over
  // them. A wrapper is needed because the argument must be serialized before it leaves.
  const testImapConnection = request('test-imap-connection')
  const testImapConnectionVerbose = request('test-imap-connection-verbose')
  const saveCredentials = request('create-or-update-mailaccountcredentials')
  const saveFromSetup = request('mail-account:save-from-setup')

  return {
    testImapConnection: (credentials: SubmittedCredentials) =>
      testImapConnection(serializeCredentials(credentials)),
    testImapConnectionVerbose: (credentials: SubmittedCredentials) =>
      testImapConnectionVerbose(serializeCredentials(credentials)),
    // Takes credentials alone; saveAccountFromSetup is the method that sends account and
    // credentials together in one request.
    createOrUpdateMailAccountCredentials: (credentials: SubmittedCredentials) =>
      saveCredentials(serializeCredentials(credentials)),
    findSetupMatch: request('mail-account:setup-match'),

    // Accepts a form that is absent or only partly filled. With account null, the request still
    // carries a complete account object: empty name and address, null internal name, and
    // hide_from_compose false.
    saveAccountFromSetup(
      account: SetupAccount | null | undefined,
      credentials: SubmittedCredentials,
      updateAccountId?: number | null,
    ) {
      // Fields are copied one by one, so anything else the form object holds is not sent. The
      // defaults use ??, which replaces only null and undefined: an empty internal_name stays an
      // empty string. updateAccountId goes along as given, including null or undefined.
      return saveFromSetup({
        account: {
          name: account?.name ?? '',
          email_address: account?.email_address ?? '',
          internal_name: account?.internal_name ?? null,
          hide_from_compose: Boolean(account?.hide_from_compose),
        },
        credentials: serializeCredentials(credentials),
        updateAccountId,
      })
    },

    createOrUpdateMailaccount: request('create-or-update-mailaccount'),
    loadMailAccountsFromDB: request('load-mailaccounts-from-db'),
    getFolderCounts: request('mail-account:folder-counts'),
    onTriggerRefreshAllMailDataFromDB: subscription('refresh-all-mail-data-from-db'),
    getMailAccountCredentialsSummary: request('get-mail-account-credentials-summary'),
    isSameMailbox: request('mail-account:is-same-mailbox'),
    getMailAccountsWithoutCredentials: request('get-mail-accounts-without-credentials'),
    reauthMicrosoftAccount: request('mail-account:reauth-microsoft'),
    getMailAccountSignInPause: request('mail-account:sign-in-pause'),
    getMailAccountSignInPauses: request('mail-account:sign-in-pauses'),
    getBridgeCertStatus: request('proton-bridge:get-certificate-status'),
    trustBridgeCertificate: request('proton-bridge:trust-certificate'),
    getAccountKeySummary: request('mail-account:key-summary'),
    setAccountNotificationsEnabled: request('mail-account:set-notifications-enabled'),
    getGmailTagLabels: request('gmail-tag-labels:get'),
    setGmailTagLabels: request('gmail-tag-labels:set'),
    getUnfinishedWork: request('mail-account:unfinished'),
    deleteMailAccount: request('delete-mailaccount'),
    deleteMailAccountBatched: request('delete-mailaccount-batched'),
    onDeleteAccountProgress: subscription('delete-account-progress'),
    reorderMailAccounts: request('reorder-mail-accounts'),
  }
}

function localAccountGroup({ request }: Calls) {
  return {
    createMailbox: request('create-local-mailbox'),
  }
}

function oauthGroup({ request }: Calls) {
  return {
    microsoftStart: request('oauth:microsoft:start'),
    microsoftCancel: request('oauth:microsoft:cancel'),
    googleStart: request('oauth:google:start'),
  }
}

function autodiscoverGroup({ request }: Calls) {
  return {
    discover: request('autodiscover:discover'),
    findMailExchangers: request('autodiscover:mail-exchangers'),
    reach: request('autodiscover:reach'),
  }
}
