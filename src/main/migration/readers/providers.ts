// How the readers recognise the big providers, and what follows for an account's sign-in.
import { isGmailServerHost } from '#main/localCopy/accounts/GmailAccount.ts'
import type { OAuthProviderName, ParsedAccount, ServerSecurity } from '../importModel.ts'
import { domainOf } from './values.ts'

const GMAIL_ADDRESS_DOMAINS = ['gmail.com', 'googlemail.com']
export const MICROSOFT_ADDRESS_DOMAINS = ['outlook.com', 'hotmail.com', 'live.com', 'msn.com']
/** The newest first. */
export const ICLOUD_DOMAINS = ['icloud.com', 'me.com', 'mac.com']

const MICROSOFT_HOST_DOMAINS = ['outlook.com', 'office365.com', 'office.com', 'hotmail.com', 'live.com']
const ICLOUD_HOST_DOMAINS = ['mail.me.com']

export const PROVIDER_SERVERS = {
  google: {
    imap: { hostname: 'imap.gmail.com', port: 993, security: 'ssl' },
    smtp: { hostname: 'smtp.gmail.com', port: 465, security: 'ssl' },
  },
  microsoft: {
    imap: { hostname: 'outlook.office365.com', port: 993, security: 'ssl' },
    smtp: { hostname: 'smtp.office365.com', port: 587, security: 'starttls' },
  },
  icloud: {
    imap: { hostname: 'imap.mail.me.com', port: 993, security: 'ssl' },
    smtp: { hostname: 'smtp.mail.me.com', port: 587, security: 'starttls' },
  },
} as const

export type SignIn = Pick<ParsedAccount, 'isOAuth' | 'oauthProvider' | 'requiresPassword' | 'appPassword'>

export const APP_PASSWORD_SIGN_IN: SignIn = { isOAuth: false, requiresPassword: true, appPassword: true }

/** Whether the host is one of the domains or lies below one. */
export function isHostOf(host: string, domains: readonly string[]): boolean {
  const name = host.toLowerCase()
  return domains.some(domain => name === domain || name.endsWith(`.${domain}`))
}

/** iCloud takes only an app-specific password from us, however the other program signed in. */
export function signInAt(incomingHost: string, usedOAuth: boolean): SignIn {
  if (isHostOf(incomingHost, ICLOUD_HOST_DOMAINS)) return APP_PASSWORD_SIGN_IN
  if (!usedOAuth || !incomingHost) return { isOAuth: false }
  if (isGmailServerHost(incomingHost)) return { isOAuth: true, oauthProvider: 'google' }
  if (isHostOf(incomingHost, MICROSOFT_HOST_DOMAINS)) return { isOAuth: true, oauthProvider: 'microsoft' }
  return { isOAuth: true }
}

/** For a server whose settings do not say how it is encrypted. Never 'none'. */
export function securityOfPort(port: number): ServerSecurity {
  return port === 993 || port === 465 ? 'ssl' : 'starttls'
}

/** By whole domains: "outlook.example.org" is a company's own server and must not be handed a Microsoft token. */
export function providerOfHost(host: string): OAuthProviderName | undefined {
  return isHostOf(host, ICLOUD_DOMAINS) ? 'icloud' : signInAt(host, true).oauthProvider
}

export function signInWith(oauthProvider: OAuthProviderName | undefined): SignIn {
  return oauthProvider ? { isOAuth: true, oauthProvider } : { isOAuth: false }
}

/** For an account that used OAuth: providers other than these two take an app password from us. */
export function signInAfterOAuth(provider: OAuthProviderName | undefined): SignIn {
  return provider === 'google' || provider === 'microsoft' ? signInWith(provider) : APP_PASSWORD_SIGN_IN
}

/** By the address or by the incoming host. */
export function providerOfAccount(email: string, host: string): OAuthProviderName | undefined {
  const [domain, ofHost] = [domainOf(email), providerOfHost(host)]
  if (ofHost === 'google' || GMAIL_ADDRESS_DOMAINS.includes(domain)) return 'google'
  const isMicrosoftAddress = MICROSOFT_ADDRESS_DOMAINS.includes(domain) || domain.endsWith('.onmicrosoft.com')
  if (ofHost === 'microsoft' || isMicrosoftAddress) return 'microsoft'
  return ICLOUD_DOMAINS.includes(domain) ? 'icloud' : ofHost
}
