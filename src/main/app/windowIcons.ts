import path from 'node:path'
import { app } from '#platform/app.ts'
import { brandX11Windows, isX11 } from '#platform/x11/x11Windows.ts'

/** The browser sets its own small icon a moment after a page has loaded. */
const AFTER_LOAD_MS = 700

/** On other systems the window's icon is the browser's business, or comes from the desktop entry. */
export function keepWindowIcons(): void {
  if (!isX11()) return
  const brand = () =>
    brandX11Windows(
      app.commandLine.get('class') || 'pendravell',
      path.join(app.appPath, 'dist', 'icon.x11'),
    ).catch(error => console.debug('[icon] The windows keep the icon that the browser gave them:', error))
  const brandSoon = () => void setTimeout(brand, AFTER_LOAD_MS).unref()
  app.on('window-created', window => {
    window.page.on('did-finish-load', brandSoon)
    // The page may have loaded before its window opened.
    window.once('ready-to-show', brandSoon)
  })
}
