import { type AddressEntry, isFilledIn } from '#main/foundation/addresses/addressHeaders.ts'

/** A header can hold no half typed address, so that travels as the name of this one, which no window sends to. */
export const UNFINISHED = 'unfinished@invalid'

/** An entry of a draft that another device or program has saved, as it was typed there. */
export function asTyped({ name, address }: AddressEntry): AddressEntry {
  const isTyped = address !== UNFINISHED && !isFilledIn(address)
  return isTyped ? { name, address } : { name: '', address: name || address.replace(/@.*/, '') }
}
