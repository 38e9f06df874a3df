import { watch } from 'vue'
import type { FolderRecord } from '#main/accounts/channels.ts'
import { folderSettings } from '#main/folders/settings.ts'
import { guarded } from '#main/foundation/failures.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import FolderPicker from '#pages/folders/FolderPicker.vue'
import { findFolder } from '#pages/folders/folderTree.ts'
import { t } from '#pages/i18n.ts'
import { loadView, openedView } from './list/listState.ts'
import { openedSheet } from './sheetViews.ts'
import { combinedView, findView, folderView, type MailView, tagView } from './views.ts'

/** How often the open folder asks for its sync, which comes about once a minute: only the inbox hears of new mail. */
const ASKS_AGAIN_MS = 20_000

/** Shows a folder or any other list of mail on the sheet. */
export function openView(view: MailView): void {
  openedSheet.value = null
  if (view.scope && view.id === openedView.value?.id) return
  loadView(view)
  askForSync(view)
}

function askForSync({ id, role, scope }: MailView): void {
  if (scope?.kind === 'mailbox') void window.emailAPI.folderOpened({ mailboxId: id })
  else if (role) void window.emailAPI.folderOpened({ role })
}

export async function askForFolder(): Promise<void> {
  const folder = await showDialog<FolderRecord>(FolderPicker, {
    title: t('mailCommands.goToFolder').replace('…', ''),
    verb: t('reading.files.open'),
    onlyExisting: true,
  })
  if (folder) openView(folderView(folder))
}

/** Opens the starting folder, and from then on follows the open folder or tag when that is renamed or removed. */
export function followOpenedView(): void {
  const { accounts, loadAccounts } = useMailAccounts()
  const startingId = useSetting(folderSettings.startingMailboxId)
  const newIds = new Map<string, string>()
  setInterval(() => !document.hidden && openedView.value && askForSync(openedView.value), ASKS_AGAIN_MS)

  watch(accounts, () => {
    const view = openedView.value
    if (view && (view.scope?.kind !== 'mailbox' || findFolder(view.id))) return
    const wanted = view ? newIds.get(view.id) : startingId.value
    loadView(findView(wanted ?? '') ?? combinedView('inbox'))
  })
  watch(
    () => openedSheet.value?.isOffered?.(),
    isOffered => {
      if (isOffered === false) openedSheet.value = null
    },
  )
  useEvent('mailbox-folders-changed', ({ renamed }) => {
    newIds.clear()
    for (const { from, to } of renamed) newIds.set(from, to)
    void loadAccounts()
  })
  const follow = () => guarded('The open tag may be gone:', followTag)
  useEvent('mail-tags-updated', follow)
  // The end of a search opens the list from before it.
  watch(openedView, follow)
}

async function followTag(): Promise<void> {
  const view = openedView.value
  if (view?.scope?.kind !== 'virtual' || !view.scope.specialUse.startsWith('tag-id:')) return
  const views = (await window.mailtagAPI.getAllMailTags()).map(tagView)
  const current = views.find(({ id }) => id === view.id)
  if (openedView.value === view && current?.label() !== view.label())
    loadView(current ?? combinedView('inbox'))
}
