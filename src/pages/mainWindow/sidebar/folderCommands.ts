/*
 * Carries out what a user can do with a folder or a whole view: create, rename, reorder, mark read
 * and empty. folderMenuItems builds the menu for a view and binds its entries to the functions
 * below, while the drag code and the native menus call some of these directly. Changes go through
 * window.emailAPI to the main process, and the renderer then reloads its accounts or refreshes its
 * rows where needed. Marking read can be undone; emptying cannot, and so it asks first if the
 * settings say so and drops the undo steps.
 */
import { FolderPen, FolderPlus, MailCheck, Trash2 } from 'lucide'
import type { FolderRecord } from '#main/accounts/channels.ts'
import type { EmptyFolderRole } from '#main/actions/channels.ts'
import { actionSettings } from '#main/actions/settings.ts'
import { emptyFolderNotice } from '#main/actions/shared/emptySpecialFolder.ts'
import type { MenuItem } from '#pages/components/Menu.vue'
import { attempt } from '#pages/composables/attempt.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { useToast } from '#pages/composables/useToast.ts'
import FolderNameDialog from '#pages/folders/FolderNameDialog.vue'
import { findAccount, folderRole, folderTree } from '#pages/folders/folderTree.ts'
import { counted } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { confirmDeletion } from '#pages/mailCommands/moveMails.ts'
import { addUndoStep, awaitStep, forgetUndoSteps } from '#pages/mailCommands/undoSteps.ts'
import { accountsInView } from '#pages/mailCommands/whoseMails.ts'
import { refreshRows } from '../list/listState.ts'
import { countIn, type MailView } from '../views.ts'

/** What can be done with a view as a whole. */
export function folderMenuItems(view: MailView): MenuItem[] {
  const { role } = view
  // Set just for the view of a single mailbox. A view over several folders leaves it undefined,
  // which removes the rename entry and makes emptying cover every account.
  const folder = view.scope?.kind === 'mailbox' ? view.folders?.()[0] : undefined
  const items: (MenuItem | false | undefined)[] = [
    { label: t('mailboxContextMenu.newMailbox'), icon: FolderPlus, run: () => newFolder(folder) },
    folder && {
      label: t('mailboxContextMenu.rename'),
      icon: FolderPen,
      disabled: role !== '',
      run: () => renameFolder(folder),
    },
    view.folders && {
      label: t('mailList.markAllRead'),
      icon: MailCheck,
      disabled: countIn(view, 'amountUnseen') === 0,
      run: () => attempt(() => markAllRead(view)),
    },
    (role === 'trash' || role === 'junk') && {
      label: t(role === 'trash' ? 'mailboxContextMenu.emptyTrash' : 'mailboxContextMenu.deleteAllJunk'),
      icon: Trash2,
      disabled: countIn(view, 'amountMessages') === 0,
      run: () => attempt(() => emptyFolders(role, view, folder)),
    },
  ]
  // Entries that do not apply are false or undefined in the list and fall out here, so the
  // conditions above can stand in place.
  return items.filter(item => !!item)
}

/** Proposes the account of the given folder, and the folder itself as parent unless it has a role. */
export function newFolder(near?: FolderRecord): void {
  const parentId = near && !folderRole(near) ? near.id : undefined
  void showDialog(FolderNameDialog, { accountId: near?.mail_account_id, parentId })
}

export async function renameFolder(folder: FolderRecord): Promise<void> {
  // Folders with a role keep their names; the check is repeated here because the native menu calls
  // this without passing through the disabled entry above.
  if (folderRole(folder)) return
  const row = document.activeElement
  // Looked up before the dialog, since a row taken out of the document can no longer lead to its
  // tree.
  const tree = row?.closest('[role=tree]')
  await showDialog(FolderNameDialog, { renamed: folder })
  // Under its new name the folder has another row.
  requestAnimationFrame(() => {
    // If the old row is gone, the focus goes to the tree's one tab stop, so that keyboard use
    // continues in the sidebar.
    if (!row?.isConnected) tree?.querySelector<HTMLElement>('[tabindex="0"]')?.focus()
  })
}

/**
 * The ids in the order in which folderTree yields them, which is the order that places and shifts
 * count in. An unknown account gives an empty list.
 */
function topLevelIds(accountId: number): string[] {
  const account = findAccount(accountId)
  const nodes = account ? folderTree(account) : []
  return nodes.filter(({ ancestors }) => ancestors.length === 0).map(({ folder }) => folder.id)
}

/** -1 for a subfolder: only an account's top level has an order of the user's. */
export const topLevelPlace = (folder: FolderRecord): number =>
  topLevelIds(folder.mail_account_id).indexOf(folder.id)

export async function shiftFolder(folder: FolderRecord, by: number): Promise<void> {
  const ids = topLevelIds(folder.mail_account_id)
  const from = ids.indexOf(folder.id)
  // A subfolder, or a shift past either end of the list, is ignored.
  if (from < 0 || ids[from + by] === undefined) return
  const focused = document.activeElement as HTMLElement
  // The folder is taken out first and then put in at its target index. With a, b, c, d, shifting a
  // by 2 leaves b, c, d and inserts at index 2: b, c, a, d. So by counts places in the final
  // order, in both directions.
  await window.emailAPI.reorderMailboxes(ids.toSpliced(from, 1).toSpliced(from + by, 0, folder.id))
  // The new order shows once the accounts have been read again.
  await useMailAccounts().loadAccounts()
  // An element that is moved in the document loses the focus.
  requestAnimationFrame(() => document.activeElement === document.body && focused.focus())
}

async function markAllRead(view: MailView): Promise<void> {
  const { markAllAsReadInAllInboxes, markAllAsReadInMailbox, getUnreadPids } = window.emailAPI
  const ids = view.folders!().map(({ id }) => id)
  // The unread mails are noted before anything is marked; afterwards nothing would tell which of
  // them to make unread on undo.
  const pids = await awaitStep(getUnreadPids(ids))
  if (pids.length === 0) return
  const textFor = (count: number) => counted('mailList.markedRead', count)
  let marked = pids
  // The step exists before the marking starts. Its function reads marked when it is run, so the
  // narrowing further down also limits what undo touches.
  const step = addUndoStep(textFor(pids.length), () => window.emailAPI.markAsUnreadAgain(marked))
  try {
    // The combined inbox has a call of its own; other views mark folder by folder, side by side.
    if (view.scope?.kind === 'virtual' && view.role === 'inbox') await markAllAsReadInAllInboxes()
    else
      await Promise.all(
        view.folders!().map(folder => markAllAsReadInMailbox(folder.mail_account_id, folder.path)),
      )
  } finally {
    // Runs after a failure too, since some folders may have been marked by then.
    refreshRows()
    // What a read-only folder refused is unread again.
    marked = [...new Set(pids).difference(new Set(await getUnreadPids(ids)))]
    // Of 10 mails noted, 3 still unread leave 7: the step then speaks of 7 and undoes those. Mail
    // that arrived in the meantime is not among the noted ones and does not count. With none left
    // there is nothing to undo.
    if (marked.length === 0) step.drop()
    else if (marked.length < pids.length) step.reword(textFor(marked.length))
  }
}

/** Without a folder, that of every account. */
async function emptyFolders(role: EmptyFolderRole, view: MailView, folder?: FolderRecord): Promise<void> {
  const question = role === 'trash' ? 'emptyTrash' : 'deleteAllJunk'
  const asks = role === 'trash' ? actionSettings.confirmEmptyTrash : actionSettings.confirmDeleteAllJunk
  const { pidsInSpecialFolders, emptySpecialFolders } = window.emailAPI
  // The mails are listed before the question. The same list gives the number the user agrees to
  // and goes along with the order to empty, so both speak of the same mails.
  const agreedPids = await pidsInSpecialFolders(role, folder?.id ?? null)
  const isWanted =
    !useSetting(asks).value ||
    (await confirmDeletion(
      agreedPids.length,
      await accountsInView(view.scope!, view.folders!()),
      t(`mainProcess.confirm.${question}Button`),
    ))
  if (!isWanted) return
  // Comes after the consent, so that declining leaves the earlier undo steps in place.
  forgetUndoSteps()
  const answer = await emptySpecialFolders(role, folder?.id, agreedPids)
  useToast().add(emptyFolderNotice(role, folder === undefined, answer, t))
}
