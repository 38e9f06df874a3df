/*
 * Builds the page's calls for moving, deleting, flagging and counting mails, along with the
 * listeners that report the results. Most methods are requests bound directly to a channel. Three
 * of them first bring their arguments into the one form their channel takes, because pages may
 * leave values out or pass the place of a deletion in two ways. The names given to `allow` have no
 * method in the returned groups.
 */
import type { EmptyFolderRole } from '#main/actions/channels.ts'
import type { Calls } from '../../calls.ts'

/** The folder alone, or the arguments that the moves take. */
type DeletePlace =
  | [accountId: number | string, path: string]
  | [messageIds: string[], accountId: number | string, paths: string | string[]]

export function actionsBridge({ request, subscription, allow }: Calls) {
  allow(
    'move-messages-to-inbox-mailbox',
    'mail-moves-pending',
    'message-items-removing',
    'mail-move-failed',
    'mail-flags-pending',
    'mail-flags-updated',
    'mail-flags-update-failed',
    'mail-seen-updated',
    'sidebar-counts-changed',
  )
  const copyToLocal = request('copy-mails-to-local-folder')
  const deleteMessages = request('delete-messages-from-mailbox')
  const emptyFolders = request('empty-special-folders')
  const emailAPI = {
    moveMessageToTrashMailbox: request('move-message-to-trash-mailbox'),
    moveMessageToArchiveMailbox: request('move-message-to-archive-mailbox'),
    moveMessageToJunkMailbox: request('move-message-to-junk-mailbox'),
    moveMessagesToTrashMailbox: request('move-messages-to-trash-mailbox'),
    moveMessagesToArchiveMailbox: request('move-messages-to-archive-mailbox'),
    moveMessagesToJunkMailbox: request('move-messages-to-junk-mailbox'),
    moveMessagesToMailbox: request('move-messages-to-mailbox'),

    deleteMessagesFromMailbox(pids: number[], uids: number[], ...place: DeletePlace) {
      // An array in first position can only be the message ids, since an account id is a number or
      // a string. Dropping it leaves account and path in both forms: `['m1'], 3, ['Trash', 'Old']`
      // gives 3 and the list, while `3, 'Trash'` is used as it stands.
      const [accountId, paths] = Array.isArray(place[0]) ? place.slice(1) : place
      // The channel takes a single path, so only the first entry of a list goes out: `['Trash',
      // 'Old']` becomes 'Trash'. An account id given as text is turned into a number, '3' into 3.
      return deleteMessages(pids, uids, Number(accountId), String(Array.isArray(paths) ? paths[0] : paths))
    },

    pidsInSpecialFolders: request('pids-in-special-folders'),
    // A mailbox that is left out goes out as null, while `agreedPids` is passed on as it is,
    // undefined included.
    emptySpecialFolders: (role: EmptyFolderRole, mailboxId?: string | null, agreedPids?: number[]) =>
      emptyFolders(role, mailboxId ?? null, agreedPids),
    setMailsAsSeenOrUnseen: request('set-mails-as-seen-or-unseen'),
    markAllAsReadInMailbox: request('mark-all-as-read-in-mailbox'),
    markAllAsReadInAllInboxes: request('mark-all-as-read-in-all-inboxes'),
    getUnreadPids: request('get-unread-pids'),
    markAsUnreadAgain: request('mark-as-unread-again'),
    setFlagColorForMails: request('set-flag-color-for-mails'),
    clearDeletedMark: request('mail:clear-deleted-mark'),
    onMailMoved: subscription('mail-moved'),
    onMailDeleted: subscription('mail-deleted'),
    onSpecialFoldersEmptied: subscription('special-folders-emptied'),
    onMailboxCountersUpdated: subscription('mailbox-counters-updated'),
  }
  const localAccountAPI = {
    // Leaving out the last argument sends an explicit false, so deleting from the source has to be
    // asked for.
    copyMailsToLocalFolder: (pids: number[], target: string | number, deleteFromSource = false) =>
      copyToLocal(pids, target, deleteFromSource),
  }
  return { emailAPI, localAccountAPI }
}
