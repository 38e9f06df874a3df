import { randomBytes } from 'node:crypto'
import { domainToASCII, domainToUnicode } from 'node:url'
import { type AddressEntry, parseFromHeader } from './addressHeaders.ts'
import { comparableAddress } from './comparableAddress.ts'

/** The bare address of a header text, as it is written there. */
export function extractEmailAddress(text: string | null | undefined): string {
  return parseFromHeader(text)
    .address.replace(/^mailto:/i, '')
    .trim()
}

export function normalizeEmailAddress(text: string | null | undefined): string {
  return extractEmailAddress(text).toLowerCase()
}

/** As mails may name the address: with the letters of its domain, or in ASCII. */
export function spellingsOf(address: string): string[] {
  const ascii = comparableAddress(address)
  const at = ascii.lastIndexOf('@') + 1
  if (!ascii.includes('xn--', at)) return [address]
  const domain = ascii.slice(at)
  return [...new Set([address, ascii, ascii.slice(0, at) + (domainToUnicode(domain) || domain)])]
}

/** A name that the entry has itself wins over the map's; one that only repeats the address is none. */
export function namedRecipient(entry: string, names?: Record<string, string> | null): AddressEntry {
  const { name, address } = parseFromHeader(entry)
  const key = address.toLowerCase()
  const known = names && Object.hasOwn(names, key) ? names[key]! : ''
  return { name: singleLine(name || (known.toLowerCase() === key ? '' : known)), address }
}

/**
 * With angle brackets. It is made before the first attempt, so that every later one sends the same mail. `lastGroup`
 * stands in for 12 of its random digits.
 */
export function generateStableMessageId(from: string, lastGroup = randomBytes(6).toString('hex')): string {
  const address = extractEmailAddress(from)
  const at = address.lastIndexOf('@')
  const domain = at > 0 ? messageIdDomain(address.slice(at + 1).trim()) : ''
  const groups = [2, 2, 2].map(bytes => randomBytes(bytes).toString('hex'))
  return `<${[...groups, lastGroup].join('-')}@${domain || 'localhost'}>`
}

function messageIdDomain(domain: string): string {
  const fits = (text: string) => /^[!-~]+$/.test(text) && !/[<>"]/.test(text)
  if (fits(domain)) return domain
  if (/[/\\?#%\s\u0000-\u001f\u007f]/.test(domain)) return ''
  const ascii = domainToASCII(domain.toLowerCase())
  return fits(ascii) ? ascii : ''
}

/** A line break in a value would open a header field of its own. */
export function singleLine(value: unknown): string {
  return String(value ?? '')
    .replace(/[\u0000-\u001f\u007f]+/g, ' ')
    .trim()
}
