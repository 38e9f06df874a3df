// Evolution keeps a key file for each source. An account names its identity, which names its transport and signature.
import { basename, join } from 'node:path'
import { namesIn } from '../../../detection/fileProbes.ts'
import type {
  OAuthProviderName,
  ParsedAccount,
  ParsedIncomingServer,
  ServerSecurity,
} from '../../../importModel.ts'
import { askingForMissingServers, noOutgoingServer, outgoingServerAt, usualPort } from '../../accountParts.ts'
import { type KeyFile, keyFileValue, readKeyFile } from '../../formats/KeyFile.ts'
import { parseMailboxList } from '../../formats/MailboxText.ts'
import { orWarning } from '../../profileFiles.ts'
import { providerOfHost, signInAfterOAuth } from '../../providers.ts'
import { furtherAddresses, isAddress, lookUp, port } from '../../values.ts'

/** By uid. */
export type Sources = Map<string, KeyFile>
/**
 * Keys are the uids of the account sources themselves, as used by filter rules and folder URIs.
 */
export type AccountsByUid = Map<string, ParsedAccount>

const MAX_SOURCE_BYTES = 1024 * 1024
const MAX_SOURCE_FILES = 5000
/**
 * Doubles as the test for a mail account: a source with any other backend, or none, is not read as
 * one.
 */
const BACKENDS: Record<string, ParsedIncomingServer['type']> = { imapx: 'imap', imap: 'imap', pop: 'pop3' }
const SECURITIES: Record<string, ServerSecurity> = {
  none: 'none',
  'starttls-on-standard-port': 'starttls',
  'ssl-on-alternate-port': 'ssl',
}
/**
 * Method names, in lower case, that stand for an OAuth sign-in. Those that PROVIDER_METHODS does
 * not list leave the provider to be found from the host name.
 */
const OAUTH_METHODS = ['xoauth2', 'oauthbearer', 'google', 'outlook', 'yahoo']
const PROVIDER_METHODS: Record<string, OAuthProviderName> = { google: 'google', outlook: 'microsoft' }

export function readEvolutionSources(profilePath: string, warnings: string[]): Sources {
  const folder = join(profilePath, 'sources')
  const names = namesIn(folder).filter(name => name.endsWith('.source'))
  const sources: Sources = new Map()
  // Files beyond the limit are left out. One that cannot be read costs a warning and not the whole
  // scan.
  for (const name of names.slice(0, MAX_SOURCE_FILES)) {
    const source = orWarning(warnings, name, () => readKeyFile(join(folder, name), MAX_SOURCE_BYTES))
    // The uid is the file name without its extension, so "a.source" is stored as "a". The
    // references between sources use this form.
    if (source) sources.set(basename(name, '.source'), source)
  }
  return sources
}

/**
 * Takes an account uid, not an identity uid. An unknown account or a missing identity gives
 * undefined, which the callers pass on to keyFileValue.
 */
export function identityOf(sources: Sources, accountUid: string): KeyFile | undefined {
  return sources.get(keyFileValue(sources.get(accountUid), 'Mail Account', 'IdentityUid'))
}

export function readEvolutionAccounts(sources: Sources): AccountsByUid {
  const accounts: AccountsByUid = new Map()
  // Sorting makes the account order independent of the folder listing. It goes by character code,
  // so "B" comes before "a".
  for (const uid of [...sources.keys()].sort()) {
    const account = readAccount(sources, uid)
    if (account) accounts.set(uid, account)
  }
  return accounts
}

function readAccount(sources: Sources, uid: string): ParsedAccount | undefined {
  const source = sources.get(uid)
  const type = lookUp(BACKENDS, keyFileValue(source, 'Mail Account', 'BackendName').toLowerCase())
  if (!type) return undefined
  const identity = identityOf(sources, uid)
  // User and method are split off because the incoming server stores just a username, while the
  // method is needed below to recognize OAuth.
  const { user, method, ...incoming } = server(source, type)
  // The identity's address is preferred. Without a valid one the sign-in name serves if it is an
  // address itself, and otherwise the account is dropped.
  const email = [keyFileValue(identity, 'Mail Identity', 'Address'), user].find(isAddress)
  if (!email) return undefined

  const transport = sources.get(keyFileValue(identity, 'Mail Submission', 'TransportUid'))
  // Other transport backends have no server to connect to, so they count as no outgoing server.
  const smtp =
    keyFileValue(transport, 'Mail Transport', 'BackendName').toLowerCase() === 'smtp'
      ? server(transport, 'smtp')
      : undefined
  // No login is set if the transport names no method or "none". Otherwise its own user comes
  // first, then the incoming user, then the address.
  const smtpLogin = smtp?.method && smtp.method !== 'none' ? smtp.user || user || email : undefined
  // OAuth on either server is enough to mark the whole account.
  const usesOAuth = OAUTH_METHODS.some(name => name === method || name === smtp?.method)
  const mailboxes = parseMailboxList(keyFileValue(identity, 'Mail Identity', 'Aliases'))
  const aliases = furtherAddresses(mailboxes, email)
  return askingForMissingServers({
    sourceClient: 'evolution',
    id: `evolution-${uid}`,
    email,
    displayName:
      keyFileValue(identity, 'Mail Identity', 'Name') ||
      keyFileValue(source, 'Data Source', 'DisplayName') ||
      email,
    incomingServer: { type, ...incoming, username: user || email },
    outgoingServer: smtp ? outgoingServerAt(smtp, smtpLogin) : noOutgoingServer(),
    ...(usesOAuth && signInAfterOAuth(lookUp(PROVIDER_METHODS, method) ?? providerOfHost(incoming.hostname))),
    ...(aliases.length > 0 && { aliases }),
  })
}

function server(source: KeyFile | undefined, protocol: 'imap' | 'pop3' | 'smtp') {
  const setting = (key: string) => keyFileValue(source, 'Authentication', key)
  // An absent or unknown security method falls back to an encrypted one: STARTTLS for SMTP, SSL
  // for IMAP and POP3. The default port depends on this choice, so it must be settled first.
  const security =
    lookUp(SECURITIES, keyFileValue(source, 'Security', 'Method').toLowerCase()) ??
    (protocol === 'smtp' ? 'starttls' : 'ssl')
  return {
    hostname: setting('Host'),
    port: port(setting('Port')) ?? usualPort(protocol, security),
    security,
    user: setting('User'),
    method: setting('Method').toLowerCase(),
  }
}
