import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'

/** Google puts all addresses or numbers of one kind into one cell. */
export function valuesOfCell(cell = ''): string[] {
  return cell
    .split(':::')
    .map(value => value.trim())
    .filter(Boolean)
}

/** By which of its row's addresses a contact is known: the first usable one, if there is any. */
export const mainAddressOf = (addresses: readonly string[]): string =>
  addresses.find(isValidEmail) ?? addresses.find(Boolean) ?? ''

/** Why a row with this address cannot come in. `seen` holds those of the rows before it, and takes this one. */
export function refusalOfAddress(email: string, seen: Set<string>) {
  if (!email) return 'no_email'
  if (!isValidEmail(email)) return 'invalid_email'
  if (seen.has(email)) return 'duplicate_in_file'
  seen.add(email)
}
