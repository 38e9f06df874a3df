/*
 * Answers the folder requests of the pages and ties folder code to connections and sync. Each
 * entry of the request table drops the event and passes the arguments on, mostly to the local
 * database. The two requests that change special-use roles go through one helper, which also tells
 * the windows to reload. Joining hands over callbacks, so the connection and sync modules need no
 * import from here.
 */
import { dropCaptureConnection, endIdleCaptureConnection } from '#main/actions/copy/captureConnection.ts'
import { onConnectionSettingsChanged } from '#main/connections/AccountConnectionRevision.ts'
import { provideWaitingConnections } from '#main/connections/useImapflow.ts'
import { withStoredSecrets } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import {
  createOrUpdateMailbox,
  findAllForMailAccount,
  findAllMailboxes,
  findBySpecialUse,
  findFolder,
  setMailboxNotificationsEnabled,
  updateSpecialUseMapping,
} from '#main/localCopy/folders/MailboxDAO.ts'
import { reorderMailboxes, resetMailboxOrder } from '#main/localCopy/folders/MailboxListOrder.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { provideVanishedFolderReport } from '#main/sync/cycle/folderListing.ts'
import type { FolderRequests } from './channels.ts'
import { getAllMailboxesForCredentials } from './credentialsListing.ts'
import { resetFolderRoleToDetection } from './FolderRoleReset.ts'
import { createFolder } from './operations/createFolder.ts'
import { announceRemovedMailboxReferences } from './operations/MailboxReferenceReport.ts'
import { renameMailboxFolder } from './operations/renameFolder.ts'

/**
 * Passes the flag through, so the caller still learns whether a role changed, and windows reload
 * only when it is true. It needs a settled boolean: the reset awaits its result first, as a
 * pending promise would count as true.
 */
function reloadIf(rolesChanged: boolean): boolean {
  if (rolesChanged) broadcast('refresh-all-mail-data-from-db')
  return rolesChanged
}

/**
 * A rename without a request object reaches the rename function as two undefined values instead of
 * throwing here.
 */
export const foldersSubsystem: Subsystem<FolderRequests> = {
  requests: {
    'create-or-update-mailbox': (_event, mailbox, accountId) => createOrUpdateMailbox(mailbox, accountId),
    'load-mailboxes-from-db': () => findAllMailboxes(),
    'get-mailbox-by-id': (_event, mailboxId) => findFolder(mailboxId),
    'get-mailbox-by-special-use': (_event, accountId, role) => findBySpecialUse(accountId, role),
    'get-mailboxes-for-account': (_event, accountId) => findAllForMailAccount(accountId),
    'get-all-mailboxes-for-credentials': (_event, credentials) =>
      getAllMailboxesForCredentials(withStoredSecrets(credentials)),
    'mailbox:set-notifications-enabled': (_event, mailboxId, enabled) =>
      setMailboxNotificationsEnabled(mailboxId, enabled),
    'update-special-use-mapping': (_event, accountId, role, mailboxId) =>
      reloadIf(updateSpecialUseMapping(accountId, role, mailboxId)),
    'reset-special-use-mapping': async (_event, accountId, role) =>
      reloadIf(await resetFolderRoleToDetection(accountId, role)),
    'reorder-mailboxes': (_event, mailboxIds) => reorderMailboxes(mailboxIds),
    'reset-mailbox-order': (_event, accountId) => resetMailboxOrder(accountId),
    'create-new-mailbox': (_event, folder) => createFolder(folder),
    'rename-mailbox': (_event, request) => renameMailboxFolder(request?.mailboxId, request?.name),
  },
  join() {
    provideWaitingConnections(endIdleCaptureConnection)
    // Changed settings of one account drop the capture connection of that account alone, by its
    // id.
    onConnectionSettingsChanged(({ accountId }) => dropCaptureConnection(accountId))
    provideVanishedFolderReport(announceRemovedMailboxReferences)
  },
}
