/*
 * Opens the native context menus of folders and tags and acts on what the user picks there. The
 * two show functions send the main process what it needs to build a menu, but the choice does not
 * come back through their promise. It arrives as an event, which followSidebarMenus listens for
 * and passes to the folder commands, the account list or the tag calls. Events carry ids, so the
 * record is looked up again when the choice arrives.
 */
import { defineAsyncComponent, ref } from 'vue'
import type { FolderRecord } from '#main/accounts/channels.ts'
import type { MailTag } from '#main/foundation/records/MailTag.ts'
import { attempt } from '#pages/composables/attempt.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { findAccount, findFolder, folderRole } from '#pages/folders/folderTree.ts'
import { newFolder, renameFolder } from './folderCommands.ts'

const EditTagDialog = defineAsyncComponent(() => import('#pages/tags/EditTagDialog.vue'))

/** The entry whose menu is open. */
export const menuEntryId = ref<string | null>(null)

export function showFolderMenu(folder: FolderRecord): Promise<void> {
  return window.channelAPI.invoke('show-mailbox-context-menu', {
    mailboxId: folder.id,
    mailboxPath: folder.path,
    specialUse: folderRole(folder),
    mail_account_id: folder.mail_account_id,
    isLocalFolder: findAccount(folder.mail_account_id)?.account_type === 'local',
  })
}

export const showTagMenu = ({ id, name }: MailTag): Promise<void> =>
  window.channelAPI.invoke('show-tag-context-menu', { tagId: id, tagName: name })

/** Carries out what the menus hand back, for as long as the main window lives. */
export function followSidebarMenus(): void {
  // Any of the four menus closing clears the mark, whichever entry it was set for.
  for (const closed of [
    'context-menu-closed',
    'tag-context-menu-closed',
    'saved-search-context-menu-closed',
    'smart-folder-context-menu-closed',
  ] as const)
    useEvent(closed, () => (menuEntryId.value = null))

  // An id that no folder has still opens the dialog, just without a proposed account or parent.
  useEvent('open-new-mailbox-modal', ({ mailboxId }) => newFolder(findFolder(mailboxId)))
  useEvent('open-rename-mailbox-modal', ({ mailboxId }) => {
    // The folder may have gone while the menu was open; then nothing happens.
    const folder = findFolder(mailboxId)
    if (folder) void renameFolder(folder)
  })
  useEvent('reset-mailbox-order-requested', ({ mail_account_id }) =>
    attempt(async () => {
      await window.emailAPI.resetMailboxOrder(mail_account_id)
      // The main process holds the order, so the accounts are read again to show the one it now
      // has.
      await useMailAccounts().loadAccounts()
    }),
  )
  useEvent('tag-context-menu-action', ({ action, tagId }) =>
    attempt(async () => {
      const { deleteTag, hideTags, getAllMailTags } = window.mailtagAPI
      // Whatever is neither 'edit' nor 'hide' deletes the tag, so a new menu action needs its own
      // case before this line. The promise is returned so that attempt also covers its failure.
      if (action !== 'edit') return action === 'hide' ? hideTags([tagId]) : deleteTag(tagId)
      const tag = (await getAllMailTags()).find(({ id }) => id === tagId)
      return tag && showDialog(EditTagDialog, { tag })
    }),
  )
}
