import { onScopeDispose } from 'vue'
import { pressedKey } from '#pages/composables/pressedKey.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { t } from '#pages/i18n.ts'

/** A form that, unlike the other settings, is saved only when the user says so. */
interface Edit {
  isChanged(): boolean
  /** False when the form shows why it cannot be saved. */
  save(): Promise<boolean>
}

let openEdit: Edit | null = null

/** While the calling component lives, its changes are not dropped unasked. */
export function guardEdit(edit: Edit): void {
  openEdit = edit
  onScopeDispose(() => {
    if (openEdit === edit) openEdit = null
  })
}

export const hasUnsavedEdit = (): boolean => openEdit?.isChanged() ?? false

/** The key that quits would lose an edit that cannot be saved as it is. Closing the window asks. */
export function askBeforeQuit(event: KeyboardEvent): void {
  if (pressedKey(event) !== 'Mod+Q' || !hasUnsavedEdit()) return
  event.preventDefault()
  window.close()
}

/** Returns whether nothing is left unsaved. */
export async function saveEdit(): Promise<boolean> {
  if (hasUnsavedEdit() && !(await openEdit?.save())) return false
  openEdit = null
  return true
}

/** Asks what becomes of changes; false when the user stays. */
export async function mayLeaveEdit(): Promise<boolean> {
  if (!hasUnsavedEdit()) return true
  const choice = await useConfirm().ask({
    title: t('settings.library.saveQuestion'),
    message: t('compose.window.saveText'),
    confirmLabel: t('common.save'),
    secondaryLabel: t('compose.window.dontSave'),
  })
  if (choice === 'secondary') openEdit = null
  return choice !== 'cancel' && saveEdit()
}
