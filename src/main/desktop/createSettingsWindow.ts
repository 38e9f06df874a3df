import { sendTo } from '#main/app/MainProcessHelper.ts'
import type { AppWindow } from '#platform/types.ts'
import { openModalChild } from './modalChildWindow.ts'

/** There is never more than one. */
let settingsWindow: AppWindow | null = null

/** Opens the settings over the window that asked; an open one comes forward and turns to the page. */
export function createSettingsWindow(parent: AppWindow, page?: string): void {
  if (settingsWindow) {
    if (page) sendTo(settingsWindow.page, 'navigate-settings-page', page)
    settingsWindow.focus()
    return
  }
  settingsWindow = openModalChild({
    parent,
    route: page ? `settings/${page}` : 'settings',
    options: { width: 1450, height: 850, resizable: false, title: 'Pendravell Settings' },
    label: 'Settings',
    onClosed: () => {
      settingsWindow = null
    },
  })
}

export function currentSettingsWindow(): AppWindow | null {
  return settingsWindow
}

/** Closes it the normal way, so that its page saves and its parent is uncovered. */
export function closeSettingsWindow(): void {
  settingsWindow?.close()
}
