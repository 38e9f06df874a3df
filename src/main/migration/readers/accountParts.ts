// Pieces of a scanned account that several readers put together in the same way.
import type {
  OAuthProviderName,
  ParsedAccount,
  ParsedOutgoingServer,
  ParsedServer,
  RuleAccountRef,
  ServerSecurity,
  SignatureAssociation,
} from '../importModel.ts'
import { PROVIDER_SERVERS } from './providers.ts'
import { localPartOf } from './values.ts'

type Servers = Pick<ParsedAccount, 'incomingServer' | 'outgoingServer'>

const USUAL_PORTS = { imap: [993, 143], pop3: [995, 110], smtp: [465, 587] } as const

export const usualPort = (protocol: keyof typeof USUAL_PORTS, security: ServerSecurity): number =>
  USUAL_PORTS[protocol][security === 'ssl' ? 0 : 1]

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

/** For an account whose servers the other program does not store, since they go without saying. */
export function providerServers(provider: OAuthProviderName, username: string): Servers {
  const { imap, smtp } = PROVIDER_SERVERS[provider]
  return { incomingServer: { type: 'imap', ...imap, username }, outgoingServer: { ...smtp, username } }
}

/** All but the id of an account of which only the address is known. */
export function addressOnly(email: string): Omit<ParsedAccount, 'sourceClient' | 'id'> {
  return {
    email,
    displayName: localPartOf(email),
    incomingServer: { type: 'imap', hostname: '', port: 993, security: 'ssl', username: email },
    outgoingServer: noOutgoingServer(email),
    requiresPassword: true,
    requiresServerConfig: true,
  }
}

export function askingForMissingServers(account: ParsedAccount): ParsedAccount {
  const hasBoth = account.incomingServer.hostname && account.outgoingServer.hostname
  return hasBoth ? account : { ...account, requiresServerConfig: true }
}

/** What limits a rule to this account; empty for an account that was not found. */
export function ruleAccountRef(account: ParsedAccount | undefined): RuleAccountRef {
  if (!account) return {}
  const { hostname: host, username } = account.incomingServer
  return { address: account.email, ...(host && { server: { host, username } }) }
}

export const asIdPart = (text: string) => text.replace(/[^A-Za-z\d]/g, '-')

export const defaultFor = (accounts: { email: string }[]) =>
  accounts.length > 0 && { associatedAccounts: accounts.map(({ email }) => ({ email, useForNew: true })) }

/** For a program that signs new mails, replies and forwards alike. */
export function signsEverything(email: string): SignatureAssociation {
  return { email, useForNew: true, useForReply: true, useForForward: true }
}
