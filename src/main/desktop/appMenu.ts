/*
 * Builds the application menu from small functions, one for each submenu, which share helpers for
 * role items, web pages and the about box. The items are made for a given window, so their clicks
 * act on that window or its page. Actions wrapped in unlocked ask about the app lock at the moment
 * of the click. Several items differ between macOS and the other systems.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { openComposeWindows } from '#main/compose/windows/DraftWindowRegistry.ts'
import { safeOpenExternal } from '#main/connections/web/urlSafety.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { revealMainWindow } from '#main/runtime/mainWindowState.ts'
import { store } from '#main/runtime/Store.ts'
import { getMainWindow, sendTo } from '#main/runtime/windowEvents.ts'
import { refuseWhileLocked } from '#main/security/AppLockMain.ts'
import { app } from '#platform/app.ts'
import { dialogs } from '#platform/dialogs.ts'
import { attachApplicationMenu, menus } from '#platform/menus.ts'
import type { AppWindow, MenuItem, MenuRole, Page } from '#platform/types.ts'
import { createMailAccountSetupWindow } from './createMailAccountSetupWindow.ts'
import { createSettingsWindow } from './createSettingsWindow.ts'
import { SEPARATOR } from './menus/contextMenu.ts'
import { desktopSettings } from './settings.ts'
import { withKeyNames } from './shared/keyNames.ts'

const isMac = process.platform === 'darwin'

/** What only the app as a whole can do. */
interface MenuHost {
  requestImportExport(mode: 'import' | 'export'): void
  hasUpdates(): boolean
  checkForUpdates(asking: Page): void
}

/** The maker's pages, from the build's package.json. An item without its address is left out. */
type WebPages = Partial<Record<'feedback' | 'privacyPolicy' | 'eula', string>>

/** Gives the menu to every window that is created from now on. */
export function createAppMenu(host: MenuHost): void {
  // Read once, here; a package.json that is missing or not valid JSON throws before any menu is
  // set.
  const webPages = JSON.parse(readFileSync(join(app.appPath, 'package.json'), 'utf8')) as WebPages
  attachApplicationMenu(store)
  menus.setKeyNames(keys => withKeyNames(keys, t))
  // The menu is given as a function, not a finished list: labels, the update item's visibility and
  // the print key are worked out whenever it is called.
  menus.setApplicationMenu(window => [
    { label: app.name, submenu: ownMenu(window, host, webPages) },
    { label: t('menu.file.title'), submenu: fileMenu(window, host) },
    { label: t('menu.edit.title'), submenu: editMenu() },
    { label: t('menu.view.title'), submenu: viewMenu() },
    { label: t('menu.window.title'), submenu: windowMenu() },
    { label: t('menu.help.title'), submenu: helpMenu(window, webPages) },
  ])
}

function ownMenu(window: AppWindow, host: MenuHost, webPages: WebPages): MenuItem[] {
  return [
    about(window, `${app.name} ${app.version}`),
    {
      label: t('menu.app.checkForUpdates'),
      accelerator: 'CmdOrCtrl+U',
      visible: host.hasUpdates(),
      // The page of this menu's window goes along as the one that asked.
      click: () => host.checkForUpdates(window.page),
    },
    SEPARATOR,
    { label: t('menu.app.addMailAccount'), click: unlocked(() => createMailAccountSetupWindow(window)) },
    SEPARATOR,
    {
      label: t('menu.app.settings'),
      accelerator: 'CmdOrCtrl+,',
      click: unlocked(() => createSettingsWindow(window)),
    },
    SEPARATOR,
    { label: t('menu.app.emailMigration'), click: unlocked(openMigrationWizard) },
    SEPARATOR,
    webPage(t('menu.app.giveFeedback'), webPages.feedback),
    SEPARATOR,
    quit(),
  ]
}

function fileMenu(window: AppWindow, host: MenuHost): MenuItem[] {
  // Pages follow the key that the user has chosen instead.
  const changed = readSetting(desktopSettings.shortcuts).find(({ id }) => id === 'print')
  // Without an entry for print, or with one that is still 'Mod+P', the menu keeps CmdOrCtrl+P. An
  // entry such as 'Mod+Shift+P' gives undefined, so the menu does not claim the old key.
  return [
    { label: t('menu.file.import'), click: () => host.requestImportExport('import') },
    { label: t('menu.file.export'), click: () => host.requestImportExport('export') },
    SEPARATOR,
    {
      label: t('menu.file.print'),
      accelerator: !changed || changed.key === 'Mod+P' ? 'CmdOrCtrl+P' : undefined,
      enabled: !openComposeWindows().includes(window),
      click: unlocked(() => sendTo(window.page, 'print-selected-mail')),
    },
    SEPARATOR,
    isMac ? role('close', 'closeWindow') : quit(),
  ]
}

function editMenu(): MenuItem[] {
  // Only the middle of the menu differs: macOS has an extra paste item, the others a separator
  // before selecting all.
  const ending = isMac ? [role('pasteAndMatchStyle'), role('delete')] : [role('delete'), SEPARATOR]
  return [
    role('undo'),
    role('redo'),
    SEPARATOR,
    role('cut'),
    role('copy'),
    role('paste'),
    ...ending,
    role('selectAll'),
  ]
}

function viewMenu(): MenuItem[] {
  // Reloading and the developer tools appear only when the app is run unpackaged.
  const development: MenuItem[] = app.isPackaged
    ? []
    : [{ role: 'reload' }, { role: 'toggleDevTools' }, SEPARATOR]
  return [
    ...development,
    role('resetZoom'),
    role('zoomIn'),
    role('zoomOut'),
    SEPARATOR,
    role('togglefullscreen', 'toggleFullScreen'),
  ]
}

function windowMenu(): MenuItem[] {
  // Closing stands here except on macOS, where the file menu has it in the place that quitting
  // takes elsewhere.
  return [
    role('minimize'),
    ...(isMac ? [role('zoom'), SEPARATOR, role('front', 'bringAllToFront')] : [role('close')]),
  ]
}

function helpMenu(window: AppWindow, webPages: WebPages): MenuItem[] {
  // visible comes after the spread, as about sets none itself. macOS hides this entry and keeps
  // the one in the app's own menu.
  return [
    { ...about(window, `${app.name} v${app.version}`), visible: !isMac },
    SEPARATOR,
    { label: t('shortcuts.title'), click: unlocked(() => sendTo(window.page, 'open-shortcuts-overlay')) },
    { label: t('menu.help.changelog'), click: unlocked(() => sendTo(window.page, 'open-changelog-modal')) },
    SEPARATOR,
    webPage(t('menu.help.privacyPolicy'), webPages.privacyPolicy),
    webPage(t('menu.help.eula'), webPages.eula),
    {
      label: t('menu.help.openSourceLicenses'),
      click: unlocked(() => sendTo(window.page, 'open-licenses-modal')),
    },
    SEPARATOR,
    webPage(t('menu.app.giveFeedback'), webPages.feedback),
  ]
}

/**
 * The key is needed only where the label's name differs from the role: role('close',
 * 'closeWindow') on macOS reads 'menu.roleMac.closeWindow', while role('cut') elsewhere reads
 * 'menu.role.cut'.
 */
function role(role: MenuRole, key: string = role): MenuItem {
  const label: string = `menu.${isMac ? 'roleMac' : 'role'}.${key}`
  return { role, label: t(label) }
}

/**
 * The role stays 'quit' on every system; only the label's key changes on Windows.
 */
const quit = () => role('quit', process.platform === 'win32' ? 'exit' : 'quit')

/**
 * Returns a click handler and runs nothing yet. A true answer from refuseWhileLocked ends the ||
 * before work is reached, so the lock counts as it is when clicked, not when the menu was built.
 */
const unlocked = (work: () => void) => () => refuseWhileLocked() || work()

/**
 * The label is shown only if package.json names an address, so a build without one has no dead
 * entry.
 */
const webPage = (label: string, address: string | undefined): MenuItem => ({
  label,
  visible: Boolean(address),
  click: () => safeOpenExternal(address),
})

function about(window: AppWindow, message: string): MenuItem {
  const box = {
    type: 'info',
    title: t('dialog.about.title'),
    message,
    detail: t('dialog.about.tagline'),
  } as const
  // The click does not wait for the box to be closed, hence the void.
  return { label: t('menu.app.about'), click: () => void dialogs.showMessage(window, box) }
}

/** In the main window: it runs for long, and would end with the window of a single mail. */
function openMigrationWizard(): void {
  // Revealed first, so that the user sees the wizard open; without a main window nothing is sent.
  revealMainWindow()
  const page = getMainWindow()?.page
  if (page) sendTo(page, 'open-imap-migration-wizard')
}
