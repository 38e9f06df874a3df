/*
 * Turns a mailto link into recipients, subject and body for a compose window. The part before the
 * question mark gives the first recipients, then the query fields add to the lists or replace the
 * texts. Values pass through plainText, and recipients through addressesOf as well, so that
 * escapes are decoded, tags removed and pieces without an @ dropped.
 */
import { percentDecoded } from '#main/foundation/percentDecoded.ts'
import { runWhenUnlocked } from '#main/security/AppLockMain.ts'

const SCHEME = 'mailto:'
/** Browsers and systems pass on little more. A longer one would hold the windows. */
const MAX_LINK_CHARS = 64 * 1024

interface MailtoParts {
  to: string[]
  cc: string[]
  bcc: string[]
  subject: string
  body: string
}

export function isMailtoLink(value: unknown): value is string {
  return typeof value === 'string' && value.trim().toLowerCase().startsWith(SCHEME)
}

/** Reads what RFC 6068 puts into a link, as plain text; null when it is no mailto link. */
export function parseMailtoUrl(url: unknown): MailtoParts | null {
  if (!isMailtoLink(url)) return null
  const content = url.trim().slice(SCHEME.length, MAX_LINK_CHARS)
  const queryStart = content.indexOf('?')
  const addressPart = queryStart < 0 ? content : content.slice(0, queryStart)
  const query = queryStart < 0 ? '' : content.slice(queryStart + 1)

  const lists = {
    to: addressesOf(addressPart.split(',').map(piece => plainText(piece.trim()))),
    cc: [] as string[],
    bcc: [] as string[],
  }
  const texts = { subject: '', body: '' }
  for (const field of query.split('&')) {
    // Only the first equals sign ends the name, so body=a=c gives a=c.
    const nameEnd = field.indexOf('=')
    if (nameEnd < 0) continue
    const name = percentDecoded(field.slice(0, nameEnd)).toLowerCase()
    // The value is decoded before commas split it, so an escaped comma separates addresses here,
    // while in the address part above the split comes first. A repeated subject or body replaces
    // the earlier one.
    const value = plainText(field.slice(nameEnd + 1))
    if (name === 'to' || name === 'cc' || name === 'bcc') lists[name].push(...addressesOf(value.split(',')))
    else if (name === 'subject' || name === 'body') texts[name] = value
  }
  return {
    to: [...new Set(lists.to)],
    cc: [...new Set(lists.cc)],
    bcc: [...new Set(lists.bcc)],
    ...texts,
  }
}

/** Opens a compose window filled from the link, once the app is unlocked. */
export function handleMailtoUrl(
  url: string,
  openComposeWindow: (data: { type: 'mailto' } & MailtoParts) => void,
): void {
  const parts = parseMailtoUrl(url)
  if (!parts) {
    console.warn('[mailto] A link could not be read')
    return
  }
  // The callback may run after this method has returned, so it catches its own errors.
  runWhenUnlocked(() => {
    try {
      openComposeWindow({ type: 'mailto', ...parts })
    } catch (error) {
      console.error('[mailto] handleMailtoUrl failed:', error)
    }
  })
}

function addressesOf(pieces: string[]): string[] {
  return pieces.map(piece => piece.trim()).filter(piece => piece.includes('@'))
}

function plainText(encoded: string): string {
  // Decoding comes first, otherwise an escaped tag such as %3Cscript%3E would pass the pattern
  // unseen and become a tag afterwards.
  return percentDecoded(encoded).replace(/<[^<>]*>/g, '')
}
