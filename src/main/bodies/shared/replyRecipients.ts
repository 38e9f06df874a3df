import type { AddressEntry } from '#main/foundation/addresses/addressHeaders.ts'
import { visibleDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { parsedJson } from '#main/foundation/rowShaping.ts'

/** From any shape that an address list is held in: a JSON column, a set or list of addresses or of records. */
export function normalizeAddressEntries(value: unknown): AddressEntry[] {
  const list = typeof value === 'string' ? parsedJson(value) : value
  if (!Array.isArray(list) && !(list instanceof Set)) return []
  return [...list].flatMap(element => {
    const entry = typeof element === 'string' ? { address: element } : element
    const address = String(entry?.address || entry?.email || '')
      .trim()
      .toLowerCase()
    return address ? [{ address, name: visibleDisplayText(entry.name || entry.label) }] : []
  })
}

export function toAddressStrings(value: unknown): string[] {
  return normalizeAddressEntries(value).map(({ address }) => address)
}
