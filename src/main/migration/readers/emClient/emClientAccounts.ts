// eM Client keeps one JSON configuration for the account and one for each protocol, bound to the account by its key.
import { firstAddressLikeToken, firstAngleBracketContent } from '#main/mime/text/LinearScan.ts'
import type { ParsedAccount, ParsedAlias, ParsedServer, ServerSecurity } from '../../importModel.ts'
import { type ForeignDatabase, optionalRows } from '../formats/foreignDatabase.ts'
import { parseMailbox } from '../formats/MailboxText.ts'
import { providerOfAccount, signInWith } from '../providers.ts'
import {
  type Dictionary,
  dictionary,
  fromJson,
  furtherAddresses,
  list,
  localPartOf,
  port,
  scalar,
  text,
  verbatim,
} from '../values.ts'

/**
 * Splits a field without angle brackets into candidate words, free of spaces, quotes and brackets.
 */
const ADDRESS_WORDS = /[^\s<>"]+/g
const KINDS = ['Mail', 'Imap', 'Smtp'] as const
/**
 * Ends the walk along bindings, which would otherwise never finish when a configuration is bound
 * to itself.
 */
const MAX_BINDING_LINKS = 6

export interface Configuration {
  key: string
  kind?: (typeof KINDS)[number]
  settings: Dictionary
}

/** Keys are GUIDs, written in either case. */
export const guid = (value: unknown) => text(value).toLowerCase()

/**
 * Configurations of other kinds are kept with an undefined kind, since a rule may name one of them
 * and reach its account through the binding. Type is searched for a substring, so a prefix such as
 * "MailClient." does no harm.
 */
export function readConfigurations(db: ForeignDatabase): Configuration[] {
  return optionalRows(db, 'AccountsJson', 'SELECT key, value FROM AccountsJson').map(({ key, value }) => {
    const { Type, TypeValue } = dictionary(fromJson(String(value)))
    const kind = KINDS.find(kind => text(Type).includes(`${kind}AccountConfiguration`))
    return { key: String(key), kind, settings: dictionary(TypeValue) }
  })
}

/** Accounts without an IMAP server, such as Exchange and POP ones, are left out. */
export function parseAccountsFromJson(configurations: Configuration[]): ParsedAccount[] {
  // Grouped by the lower-cased binding, because a server may write its account's key in another
  // case than the account does.
  const byBinding = Map.groupBy(configurations, ({ settings }) => guid(settings.BindingConfigurationUID))
  return configurations.flatMap(({ key, kind, settings }) => {
    const email = emailFromAccountField(settings.EmailAddress)
    const bound = (wanted: Configuration['kind']) =>
      byBinding.get(guid(key))?.find(({ kind }) => kind === wanted)?.settings
    const login = loginOf(settings) || email
    const incoming = serverOf(bound('Imap'), 993, login)
    // This runs for server configurations too, and they fall out here. An account without an SMTP
    // part stays, with an empty outgoing host.
    if (kind !== 'Mail' || !email.includes('@') || !incoming.hostname) return []
    const name = text(settings.AccountName)
    return {
      sourceClient: 'em-client',
      id: key,
      email,
      displayName: name && name !== email ? name : localPartOf(email),
      incomingServer: { type: 'imap', ...incoming },
      outgoingServer: serverOf(bound('Smtp'), 587, login),
      ...signInWith(providerOfAccount(email, incoming.hostname)),
      aliases: emClientAliases(settings.Aliases, email),
    }
  })
}

/**
 * Takes the user name alone from the credentials, so a stored password does not reach the result.
 */
const loginOf = (settings: Dictionary | undefined) => text(dictionary(settings?.Credentials).username)

/**
 * A present configuration without an SSL word counts as UseTls and gives starttls; an absent one
 * gives ssl and an empty host. The account's login steps in where the server has none of its own.
 */
function serverOf(settings: Dictionary | undefined, defaultPort: number, accountLogin: string): ParsedServer {
  return {
    hostname: text(settings?.Host),
    port: port(settings?.Port) ?? defaultPort,
    security: settings ? parseSecuritySetting(scalar(settings.SSL) || 'UseTls') : 'ssl',
    username: loginOf(settings) || accountLogin,
  }
}

/**
 * UseTls, UseTlsAlways and words containing starttls mean starttls. Others, such as UseSslAlways,
 * fall to ssl, so an unknown word does not switch encryption off.
 */
function parseSecuritySetting(word: string): ServerSecurity {
  if (/^(none|nossl)$/i.test(word)) return 'none'
  return /^usetls(always)?$|starttls/i.test(word) ? 'starttls' : 'ssl'
}

/**
 * Prefers what stands in angle brackets, then the first word that looks like an address. Failing
 * both, the bare field comes back without brackets and quotes, so callers still test for an @.
 */
function emailFromAccountField(value: unknown): string {
  const field = verbatim(value)
  const address = firstAngleBracketContent(field) ?? firstAddressLikeToken(field, ADDRESS_WORDS)
  return (address ?? field.replace(/[<>"]/g, '')).trim()
}

function emClientAliases(value: unknown, accountEmail: string): ParsedAlias[] {
  const aliases = list(value).flatMap(entry => parseMailbox(verbatim(entry)) ?? [])
  // A display name that only repeats the address is dropped. A missing one passes as named, and
  // the alias stays as it is.
  const isNamed = ({ email, displayName }: ParsedAlias) => displayName?.toLowerCase() !== email.toLowerCase()
  return furtherAddresses(aliases, accountEmail).map(alias =>
    isNamed(alias) ? alias : { email: alias.email },
  )
}

/** Rules and signatures name an account by the key of any of its configurations. */
export function accountAddressesByKey(configurations: Configuration[]): Map<string, string> {
  const byKey = new Map(configurations.map(configuration => [guid(configuration.key), configuration]))
  const addresses = new Map<string, string>()
  for (const [key, start] of byKey) {
    let reached: Configuration | undefined = start
    // From A-store the walk goes to A-imap and then to A, two links. A dead end makes reached
    // undefined, and a loop runs out of links; in both cases the key gets no address.
    for (let links = 0; reached && reached.kind !== 'Mail' && links < MAX_BINDING_LINKS; links++) {
      reached = byKey.get(guid(reached.settings.BindingConfigurationUID))
    }
    const address = reached?.kind === 'Mail' ? emailFromAccountField(reached.settings.EmailAddress) : ''
    if (address.includes('@')) addresses.set(key, address)
  }
  return addresses
}
