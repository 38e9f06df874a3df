// Pieces of a scanned account that several readers put together in the same way.
import type {
  OAuthProviderName,
  ParsedAccount,
  ParsedAlias,
  ParsedOutgoingServer,
  ParsedServer,
  RuleAccountRef,
  ServerSecurity,
} from '../importModel.ts'
import type { NamedAddress } from './formats/MailboxText.ts'
import { APP_PASSWORD_SIGN_IN, ICLOUD_DOMAINS, isHostOf, type SignIn, signInAt } from './providers.ts'
import { withName } from './values.ts'

const USUAL_PORTS = { imap: [993, 143], pop3: [995, 110], smtp: [465, 587] } as const

export const usualPort = (protocol: keyof typeof USUAL_PORTS, security: ServerSecurity): number =>
  USUAL_PORTS[protocol][security === 'ssl' ? 0 : 1]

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

/** A `login` of undefined stands for a server that asks for none. */
export function outgoingServerAt(
  server: Omit<ParsedServer, 'username'>,
  login?: string,
): ParsedOutgoingServer {
  const { hostname, port, security } = server
  return {
    hostname,
    port,
    security,
    username: login ?? '',
    ...(login === undefined && { authMethod: 'none' }),
  }
}

export const noOutgoingServer = (username = ''): ParsedOutgoingServer => ({
  hostname: '',
  port: 587,
  security: 'starttls',
  username,
})

export function askingForMissingServers(account: ParsedAccount): ParsedAccount {
  const hasBoth = account.incomingServer.hostname && account.outgoingServer.hostname
  return hasBoth ? account : { ...account, requiresServerConfig: true }
}

export const asAlias = ({ email, name = '' }: NamedAddress): ParsedAlias => withName(email, name)

/** What limits a rule to this account; empty for an account that was not found. */
export function ruleAccountRef(account: ParsedAccount | undefined): RuleAccountRef {
  if (!account) return {}
  const { hostname: host, username } = account.incomingServer
  return { address: account.email, ...(host && { server: { host, username } }) }
}

export const asIdPart = (text: string) => text.replace(/[^A-Za-z\d]/g, '-')
