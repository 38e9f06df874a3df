import { guarded } from '#main/foundation/failures.ts'
import { readSetting, type Setting } from '#main/foundation/settings.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { isAppLocked, onAppLocked, refuseWhileLocked } from '#main/security/AppLockMain.ts'
import { dialogs } from '#platform/dialogs.ts'
import { menus } from '#platform/menus.ts'
import type { MenuItem, Page } from '#platform/types.ts'

/** The shell drops those that have nothing to separate. */
export const SEPARATOR: MenuItem = { type: 'separator' }

/** A list may name an item as `condition && item`. */
export type MenuItems = (MenuItem | false | null | undefined)[]

/**
 * Shows a menu at the pointer, and settles when it has closed. Nothing gets past the lock, not even
 * from a menu that was open before it. What an item throws is logged.
 */
export async function popUp(page: Page, items: MenuItems): Promise<void> {
  const { window } = page
  if (!window || isAppLocked()) return
  // It would go on showing tags and folders over the lock screen.
  const stopWatching = onAppLocked(() => menus.close(window))
  await menus.popup(window, items.filter(item => !!item).map(guardItem)).finally(stopWatching)
}

/** For a menu whose choice the page carries out: `answers` makes the `click` of an item. */
export async function popUpForChoice<Choice>(
  page: Page,
  build: (answers: (choice: Choice) => () => void) => MenuItems,
): Promise<Choice | null> {
  let chosen: Choice | null = null
  await popUp(
    page,
    build(choice => () => {
      chosen = choice
    }),
  )
  return chosen
}

function guardItem(item: MenuItem): MenuItem {
  const { click, submenu } = item
  return {
    ...item,
    submenu: submenu?.map(guardItem),
    click:
      click &&
      (window => refuseWhileLocked() || guarded('[menu] the chosen action failed:', () => click(window))),
  }
}

interface Question {
  title: string
  message: string
  detail?: string
  /** The button that goes ahead; "Delete" when left out. */
  verb?: string
  type?: 'warning' | 'question'
  /** Switched off, the answer is yes without asking. */
  askSetting?: Setting<boolean>
}

/** Cancel has the focus. A yes counts only while the app is unlocked. */
export async function confirm({
  verb = t('common.delete'),
  type = 'warning',
  askSetting,
  ...texts
}: Question): Promise<boolean> {
  if (askSetting && !readSetting(askSetting)) return true
  const buttons = [t('common.cancel'), verb]
  const { response } = await dialogs.showMessage(null, { ...texts, type, buttons, defaultId: 0, cancelId: 0 })
  return response === 1 && !refuseWhileLocked()
}
