/*
 * Joins the IMAP sources with their identities and turns them into accounts for the import.
 * readSources does the joining once, and its result feeds both the account list and the lookup
 * that rules use to find the account of a folder. Both therefore agree on the server, login and
 * address. The join goes by server URL, of which an entry can have two: the one files refer to and
 * the one now in use.
 */
import type { ParsedAccount, ParsedAlias, ParsedOutgoingServer } from '../../importModel.ts'
import { askingForMissingServers } from '../accountParts.ts'
import { parseMailboxList } from '../formats/MailboxText.ts'
import { securityOfPort, signInAt } from '../providers.ts'
import { type Dictionary, isAddress, port, text, uniqueByAddress } from '../values.ts'
import { entries, isTrue, type MailMateUrl, readMailMateUrl } from './mailMateValues.ts'

/** An IMAP account of `Sources.plist`, joined with its entry in `Identities.plist`. */
export interface Source {
  entry: Dictionary
  /**
   * Counts from 1 over all entries, including those skipped for not being IMAP, so an id does not
   * depend on which others are read.
   */
  position: number
  /** The name by which the other files refer to it. It stays when the server or login is changed. */
  key: string
  /** Where MailMate signs in now. */
  server: MailMateUrl
  /** Empty when neither the identity nor the login gives one. */
  address: string
  name: string
  further: ParsedAlias[]
}

export type MailMateAccountLookup = (
  key: string,
) => { address: string; host: string; username: string } | undefined

/** The login of an outgoing server that asks for no sign-in. */
const NO_LOGIN = '-'

/**
 * The first entry wins where several share a URL. An empty URL finds nothing, so entries without
 * one are not joined to each other.
 */
function byServerUrl(file: unknown, listKey: string): (url: unknown) => Dictionary | undefined {
  const groups = Map.groupBy(entries(file, listKey), ({ serverURL }) => text(serverURL))
  return url => (text(url) ? groups.get(text(url))?.[0] : undefined)
}

export function readSources(sources: unknown, identities: unknown): Source[] {
  const identityOf = byServerUrl(identities, 'identities')
  return entries(sources, 'sources').flatMap((entry, index) => {
    // The shadow URL comes first here because it has the current server, while the key below is
    // taken from serverURL alone.
    const server = readMailMateUrl(entry.shadowServerURL) ?? readMailMateUrl(entry.serverURL)
    if (server?.scheme !== 'imap') return []
    const identity = identityOf(entry.serverURL) ?? identityOf(entry.shadowServerURL)
    // The first valid address in the identity is the account's own, and the others become its
    // aliases.
    const [own, ...further] = parseMailboxList(text(identity?.emailAddresses)).filter(({ email }) =>
      isAddress(email),
    )
    // Without an address in the identity, a login that is itself an address will do.
    const address = own?.email ?? (isAddress(server.username) ? server.username : '')
    const name = text(identity?.name) || own?.displayName || address
    return { entry, position: index + 1, key: text(entry.serverURL), server, address, name, further }
  })
}

/**
 * Keys are compared without regard to capitals. A source without an address is found too, with an
 * empty address.
 */
export function mailMateAccountLookup(sources: Source[]): MailMateAccountLookup {
  const groups = Map.groupBy(sources, ({ key }) => key.toLowerCase())
  return key => {
    const source = groups.get(key.toLowerCase())?.[0]
    return source && { address: source.address, host: source.server.host, username: source.server.username }
  }
}

/** MailMate does not store how a server is encrypted, so the port decides. */
export function readMailMateAccounts(sources: Source[], submission: unknown): ParsedAccount[] {
  const smtpEntryOf = byServerUrl(submission, 'smtpServers')
  const accounts = sources.map(({ entry, position, server, address, name, further }): ParsedAccount => {
    // The entry's own port outranks the one in the URL, and 993 applies when neither is given.
    const incomingPort = port(entry.port) ?? server.port ?? 993
    const username = server.username || address
    const smtpEntry = smtpEntryOf(entry.smtp)
    const outgoingServer = outgoingServerOf(readMailMateUrl(entry.smtp), port(smtpEntry?.port), username)
    return askingForMissingServers({
      sourceClient: 'mailmate',
      id: `mailmate-${position}`,
      email: address,
      displayName: name,
      incomingServer: {
        type: 'imap',
        hostname: server.host,
        port: incomingPort,
        security: securityOfPort(incomingPort),
        username,
      },
      outgoingServer,
      ...signInAt(server.host, isTrue(entry.oauth2) || isTrue(smtpEntry?.oauth2)),
      aliases: further,
    })
  })
  // Accounts without an address are dropped only here, so the lookup for rules can still find
  // their servers.
  return uniqueByAddress(accounts.filter(({ email }) => email))
}

function outgoingServerOf(
  url: MailMateUrl | undefined,
  storedPort: number | undefined,
  login: string,
): ParsedOutgoingServer {
  const serverPort = storedPort ?? url?.port ?? 587
  const server = { hostname: url?.host ?? '', port: serverPort, security: securityOfPort(serverPort) }
  // The login "-" is a marker and must not be passed on as a user name.
  if (url?.username === NO_LOGIN) return { ...server, username: '', authMethod: 'none' }
  return { ...server, username: url?.username || login }
}
