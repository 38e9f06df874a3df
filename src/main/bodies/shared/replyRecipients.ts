import { type AddressEntry, isFilledIn, isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { comparableAddress, withoutPlusTag } from '#main/foundation/addresses/comparableAddress.ts'
import { visibleDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { parsedJson } from '#main/foundation/rowShaping.ts'

type Addressed = Pick<Mail, 'mail_from' | 'mail_replyto' | 'mail_to' | 'mail_cc'>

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

/** The entries whose address is neither taken nor repeated. */
export function withoutRepeats(
  entries: readonly AddressEntry[],
  taken: readonly string[] = [],
): AddressEntry[] {
  const seen = new Set(taken.map(comparableAddress))
  return entries.filter(({ address }) => {
    const key = comparableAddress(address)
    return !seen.has(key) && seen.add(key)
  })
}

function ownTaggedAddresses(entries: readonly AddressEntry[], ownAddresses: readonly string[]): string[] {
  const own = new Set(ownAddresses.map(comparableAddress))
  return entries
    .map(({ address }) => address)
    .filter(address => own.has(comparableAddress(withoutPlusTag(address))))
}

/**
 * Whom a reply goes to. One to the user's own mail goes to those whom that mail went to; `holderAddresses`
 * are those of the account that holds it, since the user may also write from one account to another.
 */
export function replyAddressing(
  mail: Addressed,
  toAll: boolean,
  ownAddresses: readonly string[],
  holderAddresses = ownAddresses,
): { to: AddressEntry[]; cc: AddressEntry[] } {
  const [from = [], replyTo = [], to = [], cc = []] = [
    mail.mail_from,
    mail.mail_replyto,
    mail.mail_to,
    mail.mail_cc,
  ].map(list => normalizeAddressEntries(list).filter(({ address }) => !isFilledIn(address)))
  // Under the sender's name, an address that is not the sender's would pass for it.
  const reachable = replyTo
    .filter(({ address }) => isValidEmail(address))
    .map(entry => (from.some(({ address }) => address === entry.address) ? entry : { ...entry, name: '' }))
  const author = reachable.length > 0 ? reachable : from
  const own = [...ownAddresses, ...ownTaggedAddresses([...to, ...cc], ownAddresses)]
  const others = (entries: AddressEntry[]) => withoutRepeats(entries, own)
  const isFrom = (addresses: readonly string[]) =>
    from.length > 0 && withoutRepeats(from, addresses).length === 0
  const hasOthers = others(to).length > 0
  const isOwn =
    others(author).length === 0
      ? // Many lists send a post under their own address, and name its author in Reply-To.
        isFrom(holderAddresses) ||
        (hasOthers &&
          withoutRepeats(author, holderAddresses).length === 0 &&
          isFrom([...to, ...cc].map(({ address }) => address)))
      : // A web form may send in the user's name and ask for replies elsewhere.
        isFrom(holderAddresses) && hasOthers
  const first = !isOwn ? author : hasOthers ? others(to) : to.length > 0 ? to : author
  const taken = [...own, ...first.map(({ address }) => address)]
  return { to: withoutRepeats(first), cc: toAll ? withoutRepeats([...to, ...cc], taken) : [] }
}
