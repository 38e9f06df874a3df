/*
 * Reaches the system's clipboard through the browser: each text, HTML or image call becomes a
 * script with its data written in as JSON or base64. `inClipboardPage` opens a page for that one
 * script and closes it again, even when the script fails. Files go through `copyFileItem` instead.
 */
import { openOwnPage } from './browser/ownPage.ts'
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
  // Base64 contains no quotes or backslashes, so it can stand between quotes as it is.
  writeImage: png =>
    inClipboardPage(`navigator.clipboard.write([new ClipboardItem({ 'image/png': new Blob(
      [Uint8Array.from(atob('${png.toString('base64')}'), char => char.charCodeAt(0))], { type: 'image/png' }) })])`),
  writeFile: copyFileItem,
  readText: () => inClipboardPage('navigator.clipboard.readText()'),
}

/** The browser keeps what was copied after the page is gone. */
async function inClipboardPage<T>(expression: string): Promise<T> {
  const page = await openOwnPage(CLIPBOARD_PAGE, ['clipboardReadWrite', 'clipboardSanitizedWrite'])
  try {
    // The browser may tie clipboard access to a user's gesture, and nobody clicks in this page.
    return await page.evaluate<T>(expression, { userGesture: true })
  } finally {
    page.connection.tell('Target.closeTarget', { targetId: page.targetId })
  }
}
