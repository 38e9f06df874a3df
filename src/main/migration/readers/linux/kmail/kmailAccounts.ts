// A KMail account is an Akonadi resource. Its address comes from an identity, which names the outgoing server.
import { join } from 'node:path'
import { namesIn } from '../../../detection/fileProbes.ts'
import type {
  ParsedAccount,
  ParsedIncomingServer,
  ParsedOutgoingServer,
  ServerSecurity,
} from '../../../importModel.ts'
import { askingForMissingServers, noOutgoingServer, outgoingServerAt, usualPort } from '../../accountParts.ts'
import type { KeyFile } from '../../formats/KeyFile.ts'
import { parseMailbox } from '../../formats/MailboxText.ts'
import { providerOfHost, signInAfterOAuth } from '../../providers.ts'
import { furtherAddresses, isAddress, lookUp, port } from '../../values.ts'
import { numberedNames } from '../numberedNames.ts'
import { type Group, isFalse, isTrue, kconfigList, readSettings, text } from './kconfig.ts'

/**
 * Compared as text, since the settings files are read as strings. An IMAP or POP3 resource and an
 * outgoing transport are both tested against it.
 */
const AUTH_XOAUTH2 = '9'
/**
 * The two tables stay apart because the files use different words for STARTTLS: `starttls` for
 * IMAP, `tls` for a transport. Keys are lower case, as callers lower the value first, and a word
 * in neither table ends up as `ssl`.
 */
const IMAP_SECURITIES: Record<string, ServerSecurity> = { starttls: 'starttls', none: 'none' }
const TRANSPORT_SECURITIES: Record<string, ServerSecurity> = { tls: 'starttls', none: 'none' }

interface Resource {
  name: string
  /** Its name in KMail's list of accounts. */
  description: string
  server: ParsedIncomingServer
  authentication: string
  /** The uoid of the identity that it names. */
  identity?: string
}

/**
 * One readable account with the resource it came from, so that a caller can match folders or
 * settings by resource name.
 */
export interface KMailAccount {
  resource: string
  /** Not set for an account that only borrows the default identity's name and outgoing server. */
  ownIdentity: Group
  account: ParsedAccount
}

/**
 * Reads the identities, pairs each resource with one, then builds the accounts. A resource for
 * which no address can be found is left out, while all identities are returned, used or not.
 */
export function readAccountsWithIdentity(profilePath: string): {
  identities: Group[]
  accounts: KMailAccount[]
} {
  const identityFile = readSettings(join(profilePath, 'emailidentities'))
  const transports = readSettings(join(profilePath, 'mailtransports'))
  const identities = numberedNames(identityFile.keys(), /^Identity #(\d+)$/).map(({ name }) =>
    identityFile.get(name),
  )
  // The check on `uoid` matters: without it, an empty uoid would match the first identity that has
  // none either.
  const withUoid = (uoid?: string) => identities.find(identity => uoid && text(identity, 'uoid') === uoid)
  // The second way to pair, by login. It works only where the login is the full address, and case
  // does not count.
  const withAddress = (login: string) =>
    identities.find(
      identity => login && text(identity, 'Email Address').toLowerCase() === login.toLowerCase(),
    )

  const resources = readResources(profilePath)
  // Runs parallel to `resources`: the same index means the same account here and in the loop
  // below, so neither list may be filtered or sorted in between.
  const own = resources.map(({ identity, server }) => withUoid(identity) ?? withAddress(server.username))
  // Undefined when there are no identities at all; the step below then changes nothing.
  const fallback = withUoid(text(identityFile.get('General'), 'Default Identity')) ?? identities[0]
  // Unless an account has it as its own, the default identity belongs to the first one that has none.
  if (!own.includes(fallback) && own.includes(undefined)) own[own.indexOf(undefined)] = fallback

  const accounts = resources.flatMap((resource, index) => {
    const account = readAccount(resource, own[index], fallback, transports)
    return account ? { resource: resource.name, ownIdentity: own[index], account } : []
  })
  return { identities, accounts }
}

/**
 * IMAP resources come before POP3 ones, each kind by number. The order matters to the caller,
 * which gives an unclaimed default identity to the first resource without one.
 */
function readResources(profilePath: string): Resource[] {
  // Without an `Instances` group nothing can be told about removed accounts, so every matching
  // file counts.
  const instances = readSettings(join(profilePath, 'akonadi', 'agentsrc')).get('Instances')
  const files = namesIn(profilePath)
  return [/^akonadi_imap_resource_(\d+)rc$/, /^akonadi_pop3_resource_(\d+)rc$/]
    .flatMap(pattern => numberedNames(files, pattern))
    .flatMap(({ name: file }) => {
      // `akonadi_imap_resource_0rc` becomes `akonadi_imap_resource_0`, the name used in the
      // `Instances` keys and in the agent's own file.
      const name = file.replace(/rc$/, '')
      // The file of a removed account stays behind.
      if (instances && !instances.has(`${name}\\AgentType`)) return []
      const settings = readSettings(join(profilePath, file))
      const found = name.includes('imap') ? readImap(settings) : readPop(settings.get('General'))
      const agent = readSettings(join(profilePath, 'akonadi', `agent_config_${name}`)).get('Agent')
      // A resource that was never given a server is dropped here, so later steps can rely on a
      // host name.
      return found.server.hostname ? { ...found, name, description: text(agent, 'Name') } : []
    })
}

/**
 * `identity` is set only when the file turns the default identity off. Otherwise the account is
 * paired by its login or takes the default.
 */
function readImap(settings: KeyFile): Omit<Resource, 'name' | 'description'> {
  const [network, cache] = [settings.get('network'), settings.get('cache')]
  return {
    server: {
      type: 'imap',
      hostname: text(network, 'ImapServer'),
      // KDE leaves out a value that equals the default, which is this port whatever the security.
      port: port(text(network, 'ImapPort')) ?? 993,
      security: lookUp(IMAP_SECURITIES, text(network, 'Safety').toLowerCase()) ?? 'ssl',
      username: text(network, 'UserName'),
    },
    authentication: text(network, 'Authentication'),
    ...(isFalse(cache, 'UseDefaultIdentity') && { identity: text(cache, 'AccountIdentity') }),
  }
}

function readPop(general: Group): Omit<Resource, 'name' | 'description'> {
  const withoutSsl = isTrue(general, 'useTLS') ? 'starttls' : 'none'
  // SSL wins when both switches are on. Security has to be known before the port, since a missing
  // port is filled in from it.
  const security = isTrue(general, 'useSSL') ? 'ssl' : withoutSsl
  return {
    server: {
      type: 'pop3',
      hostname: text(general, 'host'),
      port: port(text(general, 'port')) ?? usualPort('pop3', security),
      security,
      username: text(general, 'login'),
    },
    authentication: text(general, 'authenticationMethod'),
  }
}

/**
 * Address and aliases come from the account's own identity only; name and transport may also come
 * from the default one. Taking the address from the default too would give several accounts the
 * same address.
 */
function readAccount(
  resource: Resource,
  ownIdentity: Group,
  fallback: Group,
  transports: KeyFile,
): ParsedAccount | undefined {
  const { server } = resource
  // The identity's address is preferred, but a login that is itself an address is enough. With
  // neither there is no account.
  const email = [text(ownIdentity, 'Email Address'), server.username].find(isAddress)
  if (!email) return undefined
  const identity = ownIdentity ?? fallback
  const username = server.username || email
  const transport = findTransport(transports, text(identity, 'Transport'))
  // OAuth on either the incoming or the outgoing side marks the whole account.
  const usesOAuth =
    resource.authentication === AUTH_XOAUTH2 ||
    [AUTH_XOAUTH2, 'XOAUTH2'].includes(text(transport, 'authtype').toUpperCase())
  // An entry that cannot be read as a mailbox is skipped without failing the account.
  const mailboxes = kconfigList(ownIdentity?.get('Email Aliases')).flatMap(entry => parseMailbox(entry) ?? [])
  const aliases = furtherAddresses(mailboxes, email)
  return askingForMissingServers({
    sourceClient: 'kmail',
    id: `kmail-${resource.name}`,
    email,
    displayName: text(identity, 'Name') || resource.description || email,
    incomingServer: { ...server, username },
    outgoingServer: transport ? readTransport(transport, username) : noOutgoingServer(),
    ...(usesOAuth && signInAfterOAuth(providerOfHost(server.hostname))),
    ...(aliases.length > 0 && { aliases }),
  })
}

/** The identity's, else the default one, else the only one. */
function findTransport(transports: KeyFile, id: string): Group {
  const named = transports.get(`Transport ${id || text(transports.get('General'), 'default-transport')}`)
  // Used when the named transport does not exist or no name is given. With two or more left,
  // guessing could pick another account's server, so none is taken.
  const all = numberedNames(transports.keys(), /^Transport (\d+)$/)
  const transport = named ?? (all.length === 1 ? transports.get(all[0]!.name) : undefined)
  // A transport without a host counts as none, and the account then gets the placeholder for a
  // missing outgoing server.
  return text(transport, 'host') ? transport : undefined
}

/**
 * A login is passed on only when the transport asks for one; if it names no user, the incoming
 * login stands in.
 */
function readTransport(transport: Group, incomingLogin: string): ParsedOutgoingServer {
  const server = {
    hostname: text(transport, 'host'),
    port: port(text(transport, 'port')) ?? 587,
    security: lookUp(TRANSPORT_SECURITIES, text(transport, 'encryption').toLowerCase()) ?? 'ssl',
  }
  return outgoingServerAt(
    server,
    isTrue(transport, 'auth') ? text(transport, 'user') || incomingLogin : undefined,
  )
}
