/*
 * Keeps a single settings window in a module variable: a call either reuses the open window or
 * makes a modal child of the asking one. Closing clears the variable, so the next call makes a
 * window again.
 */
import { t } from '#main/i18n/mainI18n.ts'
import { openModalChild } from '#main/runtime/modalChildWindow.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import { retitleOnLocaleChange } from '#main/runtime/windowTitle.ts'
import { displays, roomIn } from '#platform/displays.ts'
import type { AppWindow } from '#platform/types.ts'

const WIDTH = 1_450
const HEIGHT = 850

/** There is never more than one. */
let settingsWindow: AppWindow | null = null

/** Opens the settings over the window that asked; an open one comes forward and turns to the page. */
export function createSettingsWindow(parent: AppWindow, page?: string): void {
  if (settingsWindow) {
    if (page) sendTo(settingsWindow.page, 'navigate-settings-page', page)
    settingsWindow.focus()
    return
  }
  // A function and not a string, so that the title can be built anew when the locale changes.
  const title = () => `${t('notifications.appName')}: ${t('header.settings')}`
  settingsWindow = openModalChild({
    parent,
    route: page ? `settings/${page}` : 'settings',
    options: { ...sizeOn(parent), resizable: false, title: title() },
    label: 'Settings',
    onClosed: () => {
      settingsWindow = null
    },
  })
  retitleOnLocaleChange(settingsWindow, title)
}

/**
 * Measured on the display the parent lies on: a room of 1280 by 800 gives just that size, while
 * 1920 by 1040 leaves 1450 by 850.
 */
function sizeOn(parent: AppWindow): { width: number; height: number } {
  const room = roomIn(displays.matching(parent.getBounds()).workArea)
  return { width: Math.min(WIDTH, room.width), height: Math.min(HEIGHT, room.height) }
}

export function currentSettingsWindow(): AppWindow | null {
  return settingsWindow
}
