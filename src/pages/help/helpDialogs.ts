/*
 * Shows the help dialogs when their menu events arrive; the shortcuts can also be opened by a
 * direct call.
 */
import { defineAsyncComponent } from 'vue'
import { showDialog } from '#pages/composables/useDialog.ts'
import { useEvent } from '#pages/composables/useEvent.ts'

/**
 * Each dialog's code is fetched when it is first rendered, so a window that opens none does not
 * load it.
 */
const ChangelogDialog = defineAsyncComponent(() => import('./ChangelogDialog.vue'))
const LicensesDialog = defineAsyncComponent(() => import('./LicensesDialog.vue'))
const ShortcutsDialog = defineAsyncComponent(() => import('./ShortcutsDialog.vue'))

/** Opens the dialogs of the Help menu in this window. */
export function followHelpMenu(): void {
  useEvent('open-changelog-modal', () => void showDialog(ChangelogDialog))
  useEvent('open-licenses-modal', () => void showDialog(LicensesDialog))
  useEvent('open-shortcuts-overlay', () => void showShortcuts())
}

export const showShortcuts = (): Promise<void> => showDialog(ShortcutsDialog)
