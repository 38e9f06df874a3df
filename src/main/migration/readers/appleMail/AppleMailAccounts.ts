// Accounts out of the entries of the system's account database.
import type { ParsedAccount, ParsedAlias, ParsedServer } from '../../importModel.ts'
import { providerServers } from '../accountParts.ts'
import { APP_PASSWORD_SIGN_IN, ICLOUD_DOMAINS, providerOfAccount, securityOfPort } from '../providers.ts'
import {
  type Dictionary,
  dictionaries,
  domainOf,
  furtherAddresses,
  isAddress,
  isSet,
  list,
  localPartOf,
  port,
  text,
  uniqueByAddress,
  withName,
} from '../values.ts'
import { type AccountEntry, APPLE_ACCOUNT_TYPE, type InternetAccountRow } from './internetAccountRows.ts'

/**
 * Written in capitals because the scheme is upper-cased before it is compared, so xoauth2 counts
 * as well.
 */
const OAUTH_SCHEMES = ['ATOKEN', 'ATOKEN2', 'XOAUTH2', 'OAUTHBEARER', 'OAUTH2']

/** One account for each address. */
export function readAppleMailAccounts(rows: InternetAccountRow[]): ParsedAccount[] {
  const ofType = (type: string) => rows.filter(row => row.type === type)
  const smtpRows = ofType(APPLE_ACCOUNT_TYPE.smtp)
  const accounts = ofType(APPLE_ACCOUNT_TYPE.imap).flatMap(imap => {
    // An entry without a parent is its own owner. One whose parent is not among the rows is
    // skipped. Whether mail is switched on is asked of the owner, and just an explicit false turns
    // the account away.
    const owner = imap.parentPk === null ? imap : rows.find(row => row.pk === imap.parentPk)
    if (!owner || owner.mailEnabled === false) return []
    return (
      (owner.type === APPLE_ACCOUNT_TYPE.iCloud
        ? iCloudAccount(imap, owner)
        : imapAccount(imap, owner, smtpRows)) ?? []
    )
  })
  return uniqueByAddress(accounts)
}

/** The address that an entry sends from; empty when it names none. */
export function appleMailAccountAddress({ props, description, username }: AccountEntry): string {
  // The first real address wins, so a description such as "Work" is passed over while one that is
  // an address can serve.
  return (
    [aliasIdentity(props).address, text(props.IdentityEmailAddress), description, username].find(isAddress) ??
    ''
  )
}

/** An entry that belongs to another, such as a Google account's, can leave its address and login to that one. */
function imapAccount(
  imap: InternetAccountRow,
  owner: InternetAccountRow,
  smtpRows: InternetAccountRow[],
): ParsedAccount | undefined {
  const { props } = imap
  const email = appleMailAccountAddress(imap) || appleMailAccountAddress(owner)
  // The address doubles as the login when the entry has none. An entry without a host name gives
  // no server and hence no account.
  const incoming = serverOf(imap, 993, email)
  if (!incoming || !email) return undefined
  const sending = sendingEntry(imap, smtpRows)
  // An SMTP entry without a login of its own takes the incoming one, which may itself have come
  // from the owner.
  const outgoing = sending && serverOf(sending, 587, incoming.username)
  const isOAuth = OAUTH_SCHEMES.includes(text(props.AuthenticationScheme).toUpperCase())
  // Stays false or undefined when OAuth is not used or the provider is not recognised, and is then
  // left out of the result.
  const oauthProvider = isOAuth && providerOfAccount(email, incoming.hostname)
  // When no sending entry fits, the incoming host on port 587 fills the place, and
  // requiresServerConfig marks that the user has to confirm it.
  return {
    sourceClient: 'apple-mail',
    id: imap.identifier || `apple-mail-${email.toLowerCase()}`,
    ...senderOf(imap, email, []),
    incomingServer: { type: 'imap', ...incoming },
    outgoingServer: outgoing ?? { ...incoming, port: 587, security: 'starttls' },
    isOAuth,
    ...(oauthProvider && { oauthProvider }),
    requiresPassword: true,
    ...(!outgoing && { requiresServerConfig: true }),
    rawData: { identifier: imap.identifier },
  }
}

/** The servers are fixed: the entry names those that only Apple's own sign-in can use. */
function iCloudAccount(imap: InternetAccountRow, appleId: InternetAccountRow): ParsedAccount | undefined {
  const email = iCloudAddress(imap, appleId)
  if (!email) return undefined
  // These names are fallbacks, used when the mail entry itself carries no display name.
  const { ACPropertyFullName, firstName, lastName } = appleId.props
  return {
    sourceClient: 'apple-mail',
    id: imap.identifier || `icloud-${email.toLowerCase()}`,
    ...senderOf(imap, email, [text(ACPropertyFullName), `${text(firstName)} ${text(lastName)}`.trim()]),
    ...providerServers('icloud', email),
    ...APP_PASSWORD_SIGN_IN,
    rawData: { identifier: imap.identifier },
  }
}

function iCloudAddress({ props }: AccountEntry, appleId: AccountEntry): string | undefined {
  const aliases = list(appleId.props.appleIDAliases).map(text)
  return [
    ...aliasIdentity(props).named.map(({ email }) => email),
    text(props.IdentityEmailAddress),
    text(appleId.props.primaryEmail),
    appleId.username,
    ...ICLOUD_DOMAINS.flatMap(domain => aliases.filter(alias => domainOf(alias) === domain)),
  ].find(address => isAddress(address) && ICLOUD_DOMAINS.includes(domainOf(address)))
}

function serverOf(
  { props, username }: AccountEntry,
  usualPort: number,
  login: string,
): ParsedServer | undefined {
  const hostname = text(props.Hostname)
  if (!hostname) return undefined
  const serverPort = port(props.PortNumber) ?? usualPort
  return { hostname, port: serverPort, security: securityOf(props, serverPort), username: username || login }
}

function securityOf({ SSLEnabled, SSLIsDirect }: Dictionary, serverPort: number): ParsedServer['security'] {
  // Tells a switch that is off from one that is missing, since a missing one must leave the choice
  // to the port.
  const isOff = (value: unknown) => value === false || value === 0
  // Encryption switched off goes before the other switch. After that, SSLIsDirect on means ssl,
  // off means starttls, and missing means whatever suits the port.
  if (isOff(SSLEnabled)) return 'none'
  if (isSet(SSLIsDirect)) return 'ssl'
  return isOff(SSLIsDirect) ? 'starttls' : securityOfPort(serverPort)
}

/** The SMTP entry that the account names, else the only one with its login or with its owner. */
function sendingEntry(
  imap: InternetAccountRow,
  smtpRows: InternetAccountRow[],
): InternetAccountRow | undefined {
  // Compared without regard to letter case, so SMTP-1 finds smtp-1. An empty value is no name and
  // moves on to the search below.
  const wanted = text(imap.props.SendingAccountIdentifier).toLowerCase()
  const named = wanted && smtpRows.find(row => row.identifier.toLowerCase() === wanted)
  if (named) return named
  const withHost = smtpRows.filter(row => text(row.props.Hostname))
  // A login is the stronger hint and excludes the search by owner. The check for null keeps
  // unrelated top-level entries from matching each other just because neither has a parent.
  const candidates = imap.username
    ? withHost.filter(row => row.username === imap.username)
    : withHost.filter(row => imap.parentPk !== null && row.parentPk === imap.parentPk)
  // With two candidates there is no telling which one is meant, so none is chosen and the user is
  // asked for the server.
  return candidates.length === 1 ? candidates[0] : undefined
}

function senderOf({ props }: AccountEntry, email: string, furtherNames: string[]) {
  const { name, named } = aliasIdentity(props)
  const displayName =
    [name, text(props.ACPropertyFullName), ...furtherNames].find(Boolean) ?? localPartOf(email)
  return { email, displayName, aliases: furtherAddresses(named, email) }
}

/** What Mail sends with: the primary group's default address and name, then the addresses of all enabled groups. */
function aliasIdentity(props: Dictionary): { address: string; name: string; named: ParsedAlias[] } {
  const entriesOf = (group?: Dictionary) =>
    dictionaries(group?.EmailAddresses).filter(entry => isAddress(text(entry.EmailAddress)))
  const groups = dictionaries(props.EmailAliases)
  // If no group is marked as primary the first one stands in, and the same holds for the default
  // address within it.
  const primary = groups.find(group => group.IsPrimary === true) ?? groups[0]
  const own = entriesOf(primary)
  const address = text((own.find(entry => entry.IsDefault === true) ?? own[0])?.EmailAddress)
  const name = text(primary?.DisplayName)
  // A group without the flag counts as enabled.
  const enabled = groups
    .filter(group => group.IsEnabled !== false)
    .flatMap(group =>
      entriesOf(group).map(entry => withName(text(entry.EmailAddress), text(group.DisplayName))),
    )
  // The default address goes in front with the primary group's name, and it is there even if its
  // group is disabled.
  return { address, name, named: uniqueByAddress(address ? [withName(address, name), ...enabled] : enabled) }
}
