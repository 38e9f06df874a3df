/*
 * Shows the menus of the sidebar: for folders, saved searches, smart folders and tags. Folder
 * entries open a dialog in the page or start an operation from this process, while the other three
 * menus broadcast the chosen action with the id of the item. Deleting a search, smart folder or
 * tag first goes through a confirmation, and a refusal broadcasts nothing. When a menu has closed,
 * the page that opened it gets an event with the same id, whatever was chosen.
 */
import { mailboxHasFlaggedDeletions } from '#main/actions/delete/FlaggedDeletionPurge.ts'
import { folderMenuOptions } from '#main/folders/operations/folderContext.ts'
import { MailTag } from '#main/foundation/records/MailTag.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { hasCustomMailboxOrder } from '#main/localCopy/folders/MailboxListOrder.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast, sendTo } from '#main/runtime/windowEvents.ts'
import { refuseWhileLocked } from '#main/security/AppLockMain.ts'
import { tagOrigin } from '#main/tags/MailTagDAO.ts'
import { tagSettings } from '#main/tags/settings.ts'
import { dialogs } from '#platform/dialogs.ts'
import type { Page } from '#platform/types.ts'
import type { FolderMenuRequest } from '../channels.ts'
import { confirmSettings } from '../settings.ts'
import { confirm, type MenuItems, popUp, SEPARATOR } from './contextMenu.ts'
import { deleteFolderFromMenu, deleteLocalFolderFromMenu } from './folderDeletion.ts'
import {
  emptyFolderFromMenu,
  exportMailboxFromMenu,
  purgeFlaggedDeletionsWithConsent,
  resyncMailboxFromMenu,
} from './folderOperations.ts'

export const sidebarMenuRequests = {
  'show-mailbox-context-menu': ({ page }, folder) => {
    // The handler returns at once; the page learns of the closing from the event.
    void popUp(page, folderItems(page, folder)).then(() =>
      sendTo(page, 'context-menu-closed', folder.mailboxId),
    )
  },

  'show-saved-search-context-menu': ({ page }, { searchId, searchName: name }) => {
    // Goes out as a broadcast, unlike the closing event, which is sent to the asking page alone.
    const announce = (action: 'edit' | 'delete') =>
      broadcast('saved-search-context-menu-action', { action, searchId })
    void popUp(page, [
      { label: t('sidebarContextMenu.editSearch'), click: () => announce('edit') },
      SEPARATOR,
      {
        label: t('sidebarContextMenu.deleteSearch'),
        // The action is announced only after the confirmation gave true.
        click: async () => (await mayDelete('deleteSavedSearch', name)) && announce('delete'),
      },
    ]).then(() => sendTo(page, 'saved-search-context-menu-closed', searchId))
  },

  'show-smart-folder-context-menu': ({ page }, { folderId, folderName: name }) => {
    // Of these three only delete asks first; edit and duplicate are announced directly.
    const announce = (action: 'edit' | 'duplicate' | 'delete') =>
      broadcast('smart-folder-context-menu-action', { action, folderId })
    void popUp(page, [
      { label: t('sidebarContextMenu.editSmartFolder'), click: () => announce('edit') },
      { label: t('sidebarContextMenu.duplicate'), click: () => announce('duplicate') },
      SEPARATOR,
      {
        label: t('sidebarContextMenu.deleteSmartFolder'),
        click: async () => (await mayDelete('deleteSmartFolder', name)) && announce('delete'),
      },
    ]).then(() => sendTo(page, 'smart-folder-context-menu-closed', folderId))
  },

  'show-tag-context-menu': ({ page }, { tagId, tagName }) => {
    // The action may be missing: that is the answer of a cancelled question, and then nothing is
    // broadcast.
    const announce = (action?: 'edit' | 'delete' | 'hide') =>
      action && broadcast('tag-context-menu-action', { action, tagId })
    void popUp(page, [
      { label: t('sidebarContextMenu.editTag'), click: () => announce('edit') },
      SEPARATOR,
      {
        label: t('sidebarContextMenu.deleteTag'),
        // The answer is itself the action, so hide can come out of an entry that is labelled as
        // deleting.
        click: async () => announce(await askHowTagGoes(tagId, tagName)),
      },
    ]).then(() => sendTo(page, 'tag-context-menu-closed', tagId))
  },
} satisfies Handlers

function folderItems(page: Page, folder: FolderMenuRequest): MenuItems {
  const { mailboxId, mail_account_id, mailboxPath, specialUse } = folder
  // Only a literal true makes the folder local; a missing flag counts as a folder on the server.
  const isLocal = folder.isLocalFolder === true
  // Read once while the menu is built, for both rename and delete.
  const allows = folderMenuOptions(mailboxId)
  // Two ways of withholding are used: rename, resync and server deletion stay in the menu but
  // greyed, while an entry that has no meaning for this folder gives false and is left out.
  return [
    {
      label: t('mailboxContextMenu.newMailbox'),
      click: () => sendTo(page, 'open-new-mailbox-modal', { mailboxId, mail_account_id }),
    },
    {
      label: t('mailboxContextMenu.rename'),
      enabled: allows.rename,
      click: () => sendTo(page, 'open-rename-mailbox-modal', { mailboxId, isLocal }),
    },
    { label: t('mailboxContextMenu.exportAsMbox'), click: () => exportMailboxFromMenu(folder) },
    {
      label: t('mailboxContextMenu.forceFullResync'),
      enabled: !isLocal,
      click: () => resyncMailboxFromMenu(folder),
    },
    !isLocal &&
      mailboxHasFlaggedDeletions(mail_account_id, mailboxPath) && {
        label: t('mailboxContextMenu.purgeFlaggedDeletions'),
        // Offered only when the folder, looked up by account and path, holds such mails at that
        // moment. The operation then asks for consent itself.
        click: () => purgeFlaggedDeletionsWithConsent(folder),
      },
    hasCustomMailboxOrder(mail_account_id) && {
      label: t('mailboxContextMenu.resetFolderOrder'),
      // The order is kept by account, not by folder, so the event carries the account's id and not
      // that of the clicked folder.
      click: () => broadcast('reset-mailbox-order-requested', { mail_account_id }),
    },
    SEPARATOR,
    isLocal
      ? { label: t('mailboxContextMenu.deleteLocalFolder'), click: () => deleteLocalFolderFromMenu(folder) }
      : {
          label: t('mailboxContextMenu.deleteFolder'),
          enabled: allows.delete,
          // A folder on the server is deleted by its id alone, and only if the options allow it; a
          // local one goes through its own function and is not greyed.
          click: () => deleteFolderFromMenu(mailboxId),
        },
    SEPARATOR,
    specialUse === 'trash' && {
      label: t('mailboxContextMenu.emptyTrash'),
      // The special use decides, not the folder's name. As it has one value, trash and junk never
      // both appear.
      click: () => emptyFolderFromMenu('trash', mailboxId),
    },
    specialUse === 'junk' && {
      label: t('mailboxContextMenu.deleteAllJunk'),
      click: () => emptyFolderFromMenu('junk', mailboxId),
    },
  ]
}

function mayDelete(
  what: 'deleteSavedSearch' | 'deleteSmartFolder' | 'deleteTag',
  name: string,
): Promise<boolean> {
  // The keys of the title and message are built from the first argument: deleteTag gives
  // mainProcess.confirm.deleteTagTitle. A new kind therefore needs its texts under that pattern.
  // The tags keep their setting apart from the others.
  return confirm({
    askSetting: what === 'deleteTag' ? tagSettings.confirmDelete : confirmSettings[what],
    title: t(`mainProcess.confirm.${what}Title`),
    message: t(`mainProcess.confirm.${what}Message`, { name }),
    detail: t('mainProcess.confirm.cannotBeUndone'),
  })
}

/** A tag that other programs use too may also just be hidden here. */
async function askHowTagGoes(tagId: number, name: string): Promise<'delete' | 'hide' | undefined> {
  // With the confirmation setting off, or for a tag that is not from the server, the plain
  // question is used, and hiding is not offered. The origin is looked up only when the setting is
  // on.
  if (!readSetting(tagSettings.confirmDelete) || !MailTag.isFromServer({ origin: tagOrigin(tagId) }))
    return (await mayDelete('deleteTag', name)) ? 'delete' : undefined
  // The answer is the position of the button: 0 cancels, 1 deletes everywhere, 2 hides. Hiding is
  // the default, and closing the dialog counts as cancel.
  const { response } = await dialogs.showMessage(null, {
    type: 'question',
    title: t('mainProcess.confirm.deleteTagTitle'),
    message: t('mailActions.tags.serverTagRemoval.titleOne', { name }),
    detail: t('mailActions.tags.serverTagRemoval.message'),
    buttons: [
      t('common.cancel'),
      t('mailActions.tags.serverTagRemoval.deleteEverywhere'),
      t('mailActions.tags.serverTagRemoval.hide'),
    ],
    defaultId: 2,
    cancelId: 0,
  })
  // The app may have been locked while the question was open; then the answer is dropped.
  // Otherwise the list turns 1 into delete, 2 into hide and 0 into undefined, so it must keep the
  // order of the buttons.
  return refuseWhileLocked() ? undefined : ([undefined, 'delete', 'hide'] as const)[response]
}
