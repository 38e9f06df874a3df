/** One address of a mail as the address columns store it. */
export interface AddressEntry {
  address: string
  name: string
}

/** RFC 5322 specials and control characters: a display name with one of them is written in quotes. */
const ADDRESS_DISPLAY_NAME_SPECIALS = /[()<>[\]:;@\\,."\u0000-\u001F\u007F]/

/** The last two come along with names that are pasted from some editors, also into a field of one line. */
const LINE_BREAKS = /[\r\n\u2028\u2029]+/g

/**
 * One address as a header shows it, such as `"Doe, Jane" <jane@example.org>`; the
 * empty text without an address. Encoding for the wire is the sending code's.
 */
export function formatAddressHeader(
  name: string | null | undefined,
  address: string | null | undefined,
): string {
  const bareAddress = (address ?? '').trim()
  const displayName = (name ?? '').replace(LINE_BREAKS, ' ').trim()
  if (bareAddress === '' || displayName === '') return bareAddress
  if (!ADDRESS_DISPLAY_NAME_SPECIALS.test(displayName)) return `${displayName} <${bareAddress}>`
  return `"${displayName.replace(/[\\"]/g, '\\$&')}" <${bareAddress}>`
}

export function buildFromHeader(name: string | null | undefined, address: string | null | undefined): string {
  return formatAddressHeader(name, address) || (address ?? '')
}

/** Splits a From text into name and address; text without a bracketed address at its end is all address. */
export function parseFromHeader(header: string | null | undefined): AddressEntry {
  const text = (header ?? '').trim()
  const open = text.lastIndexOf('<')
  const before = text.slice(0, Math.max(open, 0))
  const isBracketed = open >= 0 && text.indexOf('>', open) === text.length - 1 && open < text.length - 2
  if (!isBracketed || before.search(LINE_BREAKS) >= 0) return { name: '', address: text }
  const address = text.slice(open + 1, -1).trim()
  const name = before.trim()
  if (!name.startsWith('"') || !name.endsWith('"')) return { name, address }
  return {
    name: name.slice(1, -1).replace(/\\(.)/gs, '$1').trim(),
    address,
  }
}

/** An address header as the MIME parser delivers it: addresses, and groups of further ones. */
export interface ParsedAddresses {
  value?: readonly ParsedAddress[]
}

interface ParsedAddress {
  address?: string
  name?: string
  group?: readonly ParsedAddress[]
}

/** The parser's addresses in the form of the IMAP envelope: one flat list, groups dissolved. */
export function parsedAddressesToEnvelopeFormat(
  parsed: ParsedAddresses | readonly ParsedAddresses[] | null | undefined,
): AddressEntry[] {
  const records = [parsed ?? []].flat()
  return records.flatMap(record => record.value ?? []).flatMap(flatEntries)
}

function flatEntries(entry: ParsedAddress): AddressEntry[] {
  if (Array.isArray(entry.group)) return entry.group.flatMap(flatEntries)
  if (typeof entry.address !== 'string' || entry.address === '') return []
  return [{ address: entry.address, name: typeof entry.name === 'string' ? entry.name : '' }]
}

/** Nothing invisible, no character that a header reads as its own, and a domain of several labels. */
const MAIL_ADDRESS =
  /^(?!.*[\p{Cc}\p{Default_Ignorable_Code_Point}])(?:"[^\s"\\<>@]+"|(?!\.)[^\s"(),:;<>@[\\\]]+)@[\p{L}\p{M}\p{N}_-]+(?:\.[\p{L}\p{M}\p{N}_-]+)+\.?$/u

/**
 * Whether a mail can be sent there: the MIME composer takes every address that passes. It maps
 * full-width characters to plain ones, so that form must pass too.
 */
export function isValidEmail(value: unknown): boolean {
  if (typeof value !== 'string') return false
  const address = value.trim()
  return MAIL_ADDRESS.test(address) && MAIL_ADDRESS.test(address.normalize('NFKC'))
}

/** A typed address without the invisible characters that copying brings along, most of all from text that runs from right to left. */
export const visibleAddress = (typed: string): string =>
  typed.replace(/\p{Default_Ignorable_Code_Point}/gu, '').trim()

const FILLED_IN = /@(?:missing_domain|syntax_error|unspecified-domain|\.missing-host-name\.)$/i

/** True for what servers name where the header has no whole address, as in "To: Friends of Bob". */
export const isFilledIn = (address: string): boolean => FILLED_IN.test(address)

/**
 * Whether a stored Bcc list outlives a refresh: servers never return the Bcc
 * that only the sender's own copy knew. Both are the JSON text of the column.
 */
export function shouldPreserveLocalBcc(
  stored: string | null | undefined,
  incoming: string | null | undefined,
): boolean {
  if (incoming && incoming.trim() !== '[]') return false
  if (!stored) return false
  try {
    const parsed: unknown = JSON.parse(stored)
    return Array.isArray(parsed) ? parsed.length > 0 : Boolean(parsed)
  } catch {
    return true
  }
}
