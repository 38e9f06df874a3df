// Values out of another program's files: any of them can be missing or of another kind than expected.
import { parsedJson } from '#main/foundation/rowShaping.ts'

export type Dictionary = Record<string, unknown>

/** The longest address that SMTP allows. It also keeps the pattern below from running long. */
const MAX_ADDRESS_LENGTH = 320
const ADDRESS = /^[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+$/

/** A plain object: no list, date or bytes. */
export function isDictionary(value: unknown): value is Dictionary {
  return typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype
}

/** An empty one for anything that is no dictionary. */
export const dictionary = (value: unknown): Dictionary => (isDictionary(value) ? value : {})

export const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export const dictionaries = (value: unknown): Dictionary[] => list(value).filter(isDictionary)

/** Trimmed; empty for anything that is no text. */
export const text = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

/** Like `text`, but numbers and booleans are written out. */
export function scalar(value: unknown): string {
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : text(value)
}

/** The value of the first of these keys that holds anything but false, null, 0 or an empty text. */
export const firstOf = (record: Dictionary, ...keys: string[]): unknown =>
  keys.map(key => record[key]).find(Boolean)

export const firstText = (record: Dictionary, ...keys: string[]): string => scalar(firstOf(record, ...keys))

/** Not trimmed, as a rule's pattern or a signature must stay. Empty for anything that is no text. */
export const verbatim = (value: unknown): string => (typeof value === 'string' ? value : '')

/** The value of a JSON text; undefined when it does not parse. Anything but a text is returned as it is. */
export function fromJson(value: unknown): unknown {
  return typeof value === 'string' ? parsedJson(value) : value
}

export const isSet = (value: unknown): boolean => value === true || value === 1

/** A port written as a number or in digits. */
export function port(value: unknown): number | undefined {
  const number = /^\d+$/.test(scalar(value)) ? Number(value) : 0
  return number >= 1 && number <= 65535 ? number : undefined
}

export const isAddress = (value: string): boolean => value.length <= MAX_ADDRESS_LENGTH && ADDRESS.test(value)

export const localPartOf = (address: string): string => address.split('@', 1)[0]!

/** In lower case; empty without an "@". */
export function domainOf(address: string): string {
  return address.includes('@') ? address.slice(address.lastIndexOf('@') + 1).toLowerCase() : ''
}

/** For keys from outside: "constructor" and the like find nothing. */
export function lookUp<T>(table: Record<string | number, T>, key: string | number): T | undefined {
  return Object.hasOwn(table, key) ? table[key] : undefined
}

/** The first item of each key, in order. */
export function uniqueBy<T>(items: T[], keyOf: (item: T) => string): T[] {
  return [...Map.groupBy(items, keyOf).values()].map(group => group[0]!)
}

/** The first item of each address, whatever its case. */
export function uniqueByAddress<T extends { email: string }>(items: T[]): T[] {
  return uniqueBy(items, ({ email }) => email.toLowerCase())
}

export const withName = (email: string, displayName: string) => ({
  email,
  ...(displayName && { displayName }),
})

/** The valid further addresses of an account, each once and without the account's own. */
export function furtherAddresses<T extends { email: string }>(aliases: T[], accountEmail: string): T[] {
  const own = accountEmail.toLowerCase()
  return uniqueByAddress(aliases).filter(({ email }) => isAddress(email) && email.toLowerCase() !== own)
}
