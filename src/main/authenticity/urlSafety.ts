import { opener } from '#platform/opener.ts'
import { isSafeExternalUrl } from './urlSchemes.ts'

/**
 * Hands an address to the user's browser or mail program: the only way out for one
 * that a mail or a page named. True says that it was handed over, not that
 * anything opened.
 */
export function safeOpenExternal(url: unknown): boolean {
  if (!isSafeExternalUrl(url)) return false
  opener.openExternal(url).catch((error: unknown) => console.error('Error opening URL:', error))
  return true
}
