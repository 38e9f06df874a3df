import { normalizeAddressEntries } from '#main/bodies/shared/replyRecipients.ts'
import { type AddressEntry, isFilledIn, isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { withoutRepeats } from './typedAddresses.ts'

type Addressed = Pick<Mail, 'mail_from' | 'mail_replyto' | 'mail_to' | 'mail_cc'>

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
  const reachable = replyTo.filter(({ address }) => isValidEmail(address))
  const author = reachable.length > 0 ? reachable : from
  const others = (entries: AddressEntry[]) => withoutRepeats(entries, ownAddresses)
  // A web form may send in the user's name and ask for replies elsewhere.
  const isOwn =
    from.length > 0 &&
    withoutRepeats(from, holderAddresses).length === 0 &&
    (others(author).length === 0 || others(to).length > 0)
  const first = !isOwn ? author : others(to).length > 0 ? others(to) : to.length > 0 ? to : author
  const taken = [...ownAddresses, ...first.map(({ address }) => address)]
  return { to: withoutRepeats(first), cc: toAll ? withoutRepeats([...to, ...cc], taken) : [] }
}
