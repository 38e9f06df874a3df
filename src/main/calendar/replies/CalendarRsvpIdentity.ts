/*
 * Decides under which of the user's own addresses an invitation is answered. The own addresses are
 * compared with the event's attendees and with the mail's recipients, and the first rule that
 * yields an address wins. The functions hand on the same OwnAddress objects and compare them by
 * identity, so they must not be copied on the way.
 */
import { withoutPlusTag } from '#main/foundation/addresses/comparableAddress.ts'
import { gmailLoginKey } from '#main/localCopy/accounts/GmailAccount.ts'
import { listByAccount } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import type { MatchSource } from '../channels.ts'
import type { IcsPerson } from '../shared/IcsParser.ts'
import { mailtoAddress } from '../shared/icsLines.ts'
import { addressEntries, type InvitationMail } from './invitationMail.ts'

/** An answer goes out under the address that was invited. Only the mail's own account and its aliases take part. */

interface OwnAddress {
  attendeeEmail: string
  fromName: string
}

/**
 * attendeeEmail is the address as the invitation knows it, fromEmail the own address that sends;
 * they differ when the invitation used another form of it.
 */
export type RsvpIdentity = OwnAddress & { fromEmail: string; attendeeCn: string; matchSource: MatchSource }

/** The account's address, then its aliases in their order; empty when the account has no address. */
export function ownAddressesOf(accountId: number): OwnAddress[] {
  const account = findAccount(accountId)
  const credentials = getStoredCredentialsForMailAccount(accountId)
  const address = (
    account?.email_address ||
    credentials?.outgoing_username ||
    credentials?.incoming_username
  )?.trim()
  if (!address) return []
  const fromName = account?.name?.trim() ?? ''
  const aliases = listByAccount(accountId).map(alias => ({
    attendeeEmail: alias.email_address.trim(),
    fromName: alias.display_name?.trim() || fromName,
  }))
  // The account's address has to stay first, since the last rule falls back to own[0].
  return [{ attendeeEmail: address, fromName }, ...aliases.filter(alias => alias.attendeeEmail)]
}

/**
 * Of two equal addresses the first is returned, so a repeated alias never counts as a match of its
 * own.
 */
export function findOwn(own: OwnAddress[], address: string | undefined): OwnAddress | undefined {
  return own.find(({ attendeeEmail }) => mailtoAddress(attendeeEmail) === mailtoAddress(address))
}

export function ownRecipients(
  own: OwnAddress[],
  mail: Pick<InvitationMail, 'mail_to' | 'mail_cc'> | null,
): OwnAddress[] {
  // To comes before Cc, and addresses that are not the user's drop out.
  return [mail?.mail_to, mail?.mail_cc]
    .flatMap(addressEntries)
    .flatMap(({ address }) => findOwn(own, address) ?? [])
}

/** Such as "me+shop@gmail.com" and "me@googlemail.com". */
const reachOneMailbox = (...addresses: string[]) =>
  new Set(addresses.map(address => gmailLoginKey(withoutPlusTag(mailtoAddress(address))))).size === 1

/** Null only for an account without an address. */
export function resolveCalendarRsvpIdentity(
  own: OwnAddress[],
  attendees: IcsPerson[],
  mail: Pick<InvitationMail, 'mail_to' | 'mail_cc'> | null,
): RsvpIdentity | null {
  const otherForms = attendees.filter(({ email }) => email && !findOwn(own, email))
  const entryOf = (address: OwnAddress) =>
    attendees.find(({ email }) => findOwn(own, email) === address) ??
    otherForms.find(({ email }) => reachOneMailbox(email!, address.attendeeEmail))
  const invited = own.filter(entryOf)
  const recipients = ownRecipients(own, mail)
  // The order is the precedence: an invited address that also received the mail, then any invited
  // one, then a mere recipient, then the account's address.
  const rules: [OwnAddress | undefined, MatchSource][] = [
    [recipients.find(entryOf), 'recipient-attendee'],
    [invited[0], invited.length === 1 ? 'single-attendee' : 'multiple-attendees'],
    [recipients[0], 'recipient-fallback'],
    [own[0], 'primary-fallback'],
  ]
  for (const [chosen, matchSource] of rules) {
    if (!chosen) continue
    const { attendeeEmail: fromEmail, fromName } = chosen
    const entry = entryOf(chosen)
    // The organizer's program knows the guest by the address that it has invited.
    const attendeeEmail = entry && otherForms.includes(entry) ? entry.email!.trim() : fromEmail
    // The name falls back from the invitation's to the user's own and at last to the address, so
    // it is not left empty.
    return { attendeeEmail, fromEmail, fromName, matchSource, attendeeCn: entry?.cn || fromName || fromEmail }
  }
  return null
}
