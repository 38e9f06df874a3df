/*
 * Builds the bridge functions for mail folders, split into emailAPI for loading, changing and
 * ordering them and windowAPI for the create and rename requests. Apart from the lookup by
 * credentials, the members are bound requests or subscriptions that take their arguments as given.
 */
import type { SubmittedCredentials } from '#main/accounts/channels.ts'
import type { Calls } from '../../calls.ts'
import { serializeCredentials } from '../../credentials.ts'

export function foldersBridge({ request, subscription, allow }: Calls) {
  allow('mailbox-folders-changed')
  const listForCredentials = request('get-all-mailboxes-for-credentials')
  const emailAPI = {
    // Works from credentials and not from a stored account id, so they pass through
    // serializeCredentials first, as in the account methods that submit credentials.
    getAllMailboxesForCredentials: (credentials: SubmittedCredentials) =>
      listForCredentials(serializeCredentials(credentials)),
    loadMailboxesFromDB: request('load-mailboxes-from-db'),
    getMailboxById: request('get-mailbox-by-id'),
    getMailboxBySpecialUse: request('get-mailbox-by-special-use'),
    getMailboxesForAccount: request('get-mailboxes-for-account'),
    createOrUpdateMailbox: request('create-or-update-mailbox'),
    updateSpecialUseMapping: request('update-special-use-mapping'),
    resetSpecialUseMapping: request('reset-special-use-mapping'),
    setMailboxNotificationsEnabled: request('mailbox:set-notifications-enabled'),
    reorderMailboxes: request('reorder-mailboxes'),
    resetMailboxOrder: request('reset-mailbox-order'),
    onMailboxReferencesOrphaned: subscription('mailbox-references-orphaned'),
  }
  const windowAPI = {
    createNewMailbox: request('create-new-mailbox'),
    renameMailbox: request('rename-mailbox'),
  }
  // The caller gets both groups under these names, so renaming a constant above also renames the
  // group.
  return { emailAPI, windowAPI }
}
