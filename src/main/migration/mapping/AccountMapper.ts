import { microsoftProviderForEmail } from '#main/accounts/shared/microsoftMailProviders.ts'
import type { ParsedAccount } from '../importModel.ts'
import { providerOfHost } from '../readers/providers.ts'
import { ImportNotes } from './ImportNotes.ts'

/** The domains of a provider's addresses, its IMAP host and its SMTP host. */
const PROVIDER_DEFAULTS: [RegExp, string, string][] = [
  [/^(gmail|googlemail)\.com$|\.google\.com$/, 'imap.gmail.com', 'smtp.gmail.com'],
  [/^(outlook|hotmail|live|msn)\.com$/, 'outlook.office365.com', 'smtp.office365.com'],
  [/^(icloud|me|mac)\.com$/, 'imap.mail.me.com', 'smtp.mail.me.com'],
  // As a whole label: the password of someone at "notyahoo.example" must not go to Yahoo.
  [/(^|\.)yahoo\./, 'imap.mail.yahoo.com', 'smtp.mail.yahoo.com'],
  [/^aol\.com$/, 'imap.aol.com', 'smtp.aol.com'],
  [/^gmx\.(com|de|net)$/, 'imap.gmx.net', 'mail.gmx.net'],
]

/** A server that has a host is never touched. */
export function fillMissingDetails(account: ParsedAccount): ParsedAccount {
  const domain = account.email.split('@')[1]?.toLowerCase() ?? ''
  const defaults = PROVIDER_DEFAULTS.find(([domains]) => domains.test(domain))
  if (!defaults) return account
  const [, imapHost, smtpHost] = defaults
  const { incomingServer: incoming, outgoingServer: outgoing } = account
  return {
    ...account,
    incomingServer: incoming.hostname
      ? incoming
      : { ...incoming, hostname: imapHost, port: 993, security: 'ssl' },
    outgoingServer: outgoing.hostname
      ? outgoing
      : { ...outgoing, hostname: smtpHost, port: 587, security: 'starttls' },
  }
}

/** What keeps the account from being imported. */
export function validateAccount(account: ParsedAccount): ImportNotes {
  const errors = new ImportNotes()
  if (!account.email) errors.add('account-email-missing', 'Email address is required')
  else if (!account.email.includes('@')) errors.add('account-email-invalid', 'Invalid email address format')
  if (!account.incomingServer.hostname && !account.isOAuth)
    errors.add('account-server-missing', 'Incoming server hostname is required for non-OAuth accounts')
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
  const provider = (isOAuth && oauthProvider) || providerOfHost(hostname)
  if (provider === 'microsoft') return microsoftProviderForEmail(email)
  if (provider) return provider === 'google' ? 'gmail' : provider
  return hostname.includes('yahoo') ? 'yahoo' : 'custom'
}
