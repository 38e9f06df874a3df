import { opener } from '#platform/opener.ts'
import { isSafeExternalUrl } from './urlSchemes.ts'

let openComposer = (_link: string): void => {}

/** Links to addresses open in this app, whichever mail program the system prefers. */
export function provideMailtoOpener(open: (link: string) => void): void {
  openComposer = open
}

/**
 * Opens an address in the user's browser, or a compose window for a mail address: the only way out for one that a mail
 * or a page named. Other mail programs would also attach files of the disk that such a link names. True says that it
 * was handed over, not that anything opened.
 */
export function safeOpenExternal(url: unknown): boolean {
  if (!isSafeExternalUrl(url)) return false
  if (new URL(url).protocol === 'mailto:') openComposer(url)
  else opener.openExternal(url).catch((error: unknown) => console.error('Error opening URL:', error))
  return true
}
