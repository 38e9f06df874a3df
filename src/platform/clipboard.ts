import { windowBrowser } from './browser/browsers.ts'
import type { PageTarget } from './browser/pageTarget.ts'
import { copyFileItem } from './fileClipboard.ts'
import type { Clipboard } from './types.ts'

/** Only this made-up page may read the clipboard; the app's own pages may not. */
const CLIPBOARD_PAGE = 'https://clipboard.pendravell.invalid/'

export const clipboard: Clipboard = {
  writeText: text => inClipboardPage(`navigator.clipboard.writeText(${JSON.stringify(text)})`),
  writeHTML(html, text) {
    const parts = { 'text/html': html, 'text/plain': text }
    return inClipboardPage(`navigator.clipboard.write([new ClipboardItem(Object.fromEntries(
      Object.entries(${JSON.stringify(parts)}).map(([type, text]) => [type, new Blob([text], { type })])))])`)
  },
  writeImage: png =>
    inClipboardPage(`navigator.clipboard.write([new ClipboardItem({ 'image/png': new Blob(
      [Uint8Array.from(atob('${png.toString('base64')}'), char => char.charCodeAt(0))], { type: 'image/png' }) })])`),
  writeFile: copyFileItem,
  readText: () => inClipboardPage('navigator.clipboard.readText()'),
}

/** The browser keeps what was copied after the page is gone. */
async function inClipboardPage<T>(expression: string): Promise<T> {
  const opened = Promise.withResolvers<void>()
  const page = await windowBrowser.openHidden(CLIPBOARD_PAGE, (target: PageTarget) => {
    target.ownNavigation = CLIPBOARD_PAGE
    target.writtenDocuments.set(CLIPBOARD_PAGE, '<!doctype html>')
    target.tell('Emulation.setFocusEmulationEnabled', { enabled: true })
    target.on('loaded', () => target.url === CLIPBOARD_PAGE && opened.resolve())
  })
  const { origin } = new URL(CLIPBOARD_PAGE)
  const permissions = ['clipboardReadWrite', 'clipboardSanitizedWrite']
  try {
    await page.connection.call('Browser.grantPermissions', { origin, permissions })
    await opened.promise
    return await page.evaluate<T>(expression, { userGesture: true })
  } finally {
    page.connection.tell('Target.closeTarget', { targetId: page.targetId })
  }
}
