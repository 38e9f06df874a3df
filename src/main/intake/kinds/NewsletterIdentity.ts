import { toAddressStrings } from '#main/bodies/shared/replyRecipients.ts'
import { buildFromHeader } from '#main/foundation/addresses/addressHeaders.ts'
import { withoutPlusTag } from '#main/foundation/addresses/comparableAddress.ts'
import {
  fromSelectionForAddress,
  resolveFromSelection,
  type SenderAccount,
  type SenderAlias,
} from '#main/foundation/addresses/senderIdentity.ts'
import type { HeaderRecord } from '#main/mime/content/headerValues.ts'
import { firstAddressLikeToken, replaceQuotedStrings } from '#main/mime/text/LinearScan.ts'

/** Searched in this order: what the reader sees, then what the servers noted. */
const RECIPIENT_HEADERS = ['to', 'cc', 'delivered-to', 'x-original-to']
const ADDRESS_WORDS = /[^\s<>,;:]+/g

/** The user's own address that a newsletter was sent to: the list knows the subscriber only by that. */
export function resolveNewsletterRecipientIdentity(
  recipients: unknown,
  account: SenderAccount,
  aliases: readonly SenderAlias[],
  headers: HeaderRecord,
): string | null {
  const inHeaders = RECIPIENT_HEADERS.flatMap(name => addressesFromRawHeader(headers[name] ?? ''))
  const isOwn = (address: string) => fromHeaderFor(address, account, aliases) !== null
  return [...toAddressStrings(recipients), ...inHeaders].find(isOwn) ?? null
}

/** The bare addresses of an address header, in lower case. What stands in a quoted name is no address. */
export function addressesFromRawHeader(value: string): string[] {
  return replaceQuotedStrings(value, () => ' ')
    .split(',')
    .map(piece => /<([^<>]*)>/.exec(piece)?.[1] ?? firstAddressLikeToken(piece, ADDRESS_WORDS) ?? '')
    .map(address => address.trim().toLowerCase())
    .filter(Boolean)
}

/** The From header of an unsubscribe mail: the subscribed identity while it exists, else the account's address. */
export function resolveNewsletterUnsubscribeFrom(
  identity: string | null,
  account: SenderAccount,
  aliases: readonly SenderAlias[],
): string {
  return (
    fromHeaderFor(identity ?? '', account, aliases) ?? buildFromHeader(account.name, account.email_address)
  )
}

/** Null for an address that is not the user's. */
function fromHeaderFor(
  address: string,
  account: SenderAccount,
  aliases: readonly SenderAlias[],
): string | null {
  const identityOf = (own: string) =>
    resolveFromSelection(fromSelectionForAddress(own, [account], aliases, account.id), [account], aliases)
  const exact = identityOf(address)
  if (exact) return exact.fromHeader
  const tagged = identityOf(withoutPlusTag(address))
  return tagged && buildFromHeader(tagged.fromName, address)
}
