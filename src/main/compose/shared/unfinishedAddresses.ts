import type { AddressEntry } from '#main/foundation/addresses/addressHeaders.ts'

/** A header can hold no half typed address, so that travels as the name of this one, which no window sends to. */
export const UNFINISHED = 'unfinished@invalid'
/** What servers name where a header has no whole address, as in "To: Friends of Bob". */
const FILLED_IN = /@(?:missing_domain|unspecified-domain|\.missing-host-name\.)$/i

export const isFilledIn = (address: string): boolean => FILLED_IN.test(address)

/** An entry of a draft that another device or program has saved, as it was typed there. */
export function asTyped({ name, address }: AddressEntry): AddressEntry {
  if (address !== UNFINISHED && !isFilledIn(address)) return { name, address }
  return { name: '', address: name || address.replace(FILLED_IN, '') }
}
