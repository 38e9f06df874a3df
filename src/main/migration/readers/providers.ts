// How the readers recognise the big providers, and what follows for an account's sign-in.
import { isGmailServerHost } from '#main/tags/GmailAccount.ts'
import type { ParsedAccount, ServerSecurity } from '../importModel.ts'

export const GMAIL_ADDRESS_DOMAINS = ['gmail.com', 'googlemail.com']
export const MICROSOFT_ADDRESS_DOMAINS = ['outlook.com', 'hotmail.com', 'live.com', 'msn.com']
/** The newest first. */
export const ICLOUD_DOMAINS = ['icloud.com', 'me.com', 'mac.com']

const MICROSOFT_HOST_DOMAINS = ['outlook.com', 'office365.com', 'office.com', 'hotmail.com', 'live.com']
const ICLOUD_HOST_DOMAINS = ['mail.me.com']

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
