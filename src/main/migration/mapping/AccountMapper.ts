/*
 * Completes and checks accounts read from another program, and names their provider.
 * fillMissingDetails returns a copy with the servers known for the address, and validateAccount
 * calls it to learn whether an incoming server can be found at all. providerOf works from the
 * OAuth data and the host name instead.
 */
import { BRIDGE, providerOf as knownProviderOf } from '#main/accounts/shared/mailProviders.ts'
import { microsoftProviderForEmail } from '#main/accounts/shared/microsoftMailProviders.ts'
import type { ParsedAccount } from '../importModel.ts'
import { providerOfHost } from '../readers/providers.ts'
import { ImportNotes } from './ImportNotes.ts'

/** A server that has a host is never touched. */
export function fillMissingDetails(account: ParsedAccount): ParsedAccount {
  const known = knownProviderOf(account.email)
  // Only the user knows whether a bridge runs here.
  if (!known?.incoming.host || known === BRIDGE) return account
  const { incomingServer: incoming, outgoingServer: outgoing } = account
  // The two servers are filled in separately, so an account with its own incoming host may still
  // receive the known outgoing one. The account passed in is not changed.
  return {
    ...account,
    incomingServer: incoming.hostname
      ? incoming
      : { ...incoming, hostname: known.incoming.host, port: 993, security: 'ssl' },
    outgoingServer: outgoing.hostname
      ? outgoing
      : { ...outgoing, hostname: known.outgoing[0]!.host, port: 587, security: 'starttls' },
  }
}

/** What keeps the account from being imported. */
export function validateAccount(account: ParsedAccount): ImportNotes {
  const errors = new ImportNotes()
  if (!account.email) errors.add('account-email-missing', 'Email address is required')
  else if (!account.email.includes('@')) errors.add('account-email-invalid', 'Invalid email address format')
  if (!account.incomingServer.hostname && !account.isOAuth)
    errors.add('account-server-missing', 'Incoming server hostname is required for non-OAuth accounts')
  // Asked only when nothing else is wrong, which for an account without a host leaves the OAuth
  // ones. Such an account fails here if its provider is unknown.
  if (errors.length === 0 && !fillMissingDetails(account).incomingServer.hostname)
    errors.add('account-server-unknown', 'Account has no incoming server and provider defaults are unknown')
  return errors
}

export function providerOf({
  email,
  isOAuth,
  oauthProvider,
  incomingServer: { hostname },
}: ParsedAccount): string {
  // The provider of an OAuth login goes before the one derived from the host.
  const provider = (isOAuth && oauthProvider) || providerOfHost(hostname)
  if (provider === 'microsoft') return microsoftProviderForEmail(email)
  if (provider) return provider === 'google' ? 'gmail' : provider
  // Hosts without a known provider still count as Yahoo if their name contains it, and as custom
  // otherwise.
  return hostname.includes('yahoo') ? 'yahoo' : 'custom'
}
