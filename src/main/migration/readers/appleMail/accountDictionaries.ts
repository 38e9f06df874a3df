// Accounts as older versions of Mail describe them: a dictionary for each.
import type { ParsedAccount } from '../../importModel.ts'
import { providerOfAccount } from '../providers.ts'
import {
  type Dictionary,
  dictionaries,
  dictionary,
  firstText,
  isDictionary,
  localPartOf,
  port,
  scalar,
  text,
} from '../values.ts'

/** The accounts of an `Accounts.plist`. */
export function accountsOfAccountList(plist: unknown): ParsedAccount[] {
  const top = dictionary(plist)
  // The first array wins even when it is empty. If there is none, each dictionary at the top level
  // is tried as an account, with its key as a possible id.
  const listed = [plist, top.MailAccounts, top.Accounts].find(Array.isArray)
  return listed ? listedAccounts(listed) : keyedAccounts(top, () => true)
}

export function listedAccounts(entries: unknown): ParsedAccount[] {
  return dictionaries(entries).flatMap(entry => parseAccountEntry(entry) ?? [])
}

/** The last resort in Mail's preferences: whatever at the top level looks like an account. */
export function accountsAmongPreferences(preferences: Dictionary): ParsedAccount[] {
  // Passing this test is not enough: `parseAccountEntry` still drops an entry for which it finds
  // no address.
  return keyedAccounts(
    preferences,
    (key, entry) =>
      /^[\da-f-]{36}$/i.test(key) ||
      key.includes('@') ||
      !!firstText(entry, 'EmailAddress', 'Username', 'Hostname'),
  )
}

function keyedAccounts(
  parent: Dictionary,
  counts: (key: string, entry: Dictionary) => boolean,
): ParsedAccount[] {
  return Object.entries(parent).flatMap(([key, entry]) =>
    isDictionary(entry) && counts(key, entry) ? (parseAccountEntry(entry, key) ?? []) : [],
  )
}

/**
 * Values for which `port` gives undefined or 0 are passed over. If none is left, the result is
 * undefined and the caller's default applies.
 */
const firstPort = (...values: unknown[]) =>
  values.map(value => port(Number.parseInt(scalar(value), 10))).find(Boolean)

function parseAccountEntry(entry: Dictionary, key = ''): ParsedAccount | undefined {
  const kind = text(entry.AccountType).toLowerCase()
  const login = text(entry.Username)
  // An `EmailAddresses` list takes precedence even when it is empty; `EmailAddress` and the login
  // are then not consulted.
  const email = Array.isArray(entry.EmailAddresses)
    ? text(entry.EmailAddresses[0])
    : text(entry.EmailAddress) || (login.includes('@') && login)
  // The kind is matched by substring, so "LocalAccount", lower-cased above, is left out.
  if (!email || /local|rss|notes/.test(kind)) return undefined

  const isPop = kind.includes('pop')
  const hostname = firstText(entry, 'Hostname', 'IMAPHostname', 'POPHostname', 'ServerHostname')
  // Only an explicit `false` turns SSL off. With neither key present the incoming security is
  // "ssl"; with `SSLEnabled` false it is "starttls" if `UseTLS` is true, else "none".
  const withoutSsl = entry.SSLEnabled === false || entry.UseSSL === false
  // Without a dictionary of its own, `Hostname` and `PortNumber` would be those of the incoming server.
  const outgoing = [entry.SMTPAccount, entry.DeliveryAccount].find(isDictionary) ?? {
    SMTPHostname: entry.SMTPHostname,
    SMTPPort: entry.SMTPPort,
  }
  const isOAuth =
    entry.AuthenticationScheme === 'OAuth2' ||
    !!entry.OAuthToken ||
    entry.AuthenticationMechanism === 'XOAUTH2'
  // Stays false for password accounts, so the spread at the end adds no provider key.
  const oauthProvider = isOAuth && providerOfAccount(email, hostname)
  // A POP entry without any port gets 995, an IMAP one 993. The outgoing server falls back to 587
  // and is given "starttls" whatever the entry says.
  return {
    sourceClient: 'apple-mail',
    id: firstText(entry, 'AccountId', 'UniqueId') || key || `apple-mail-${email.toLowerCase()}`,
    email,
    displayName: firstText(entry, 'FullUserName', 'AccountName') || localPartOf(email),
    incomingServer: {
      type: isPop ? 'pop3' : 'imap',
      hostname,
      port: firstPort(entry.PortNumber, entry.IMAPPort, entry.POPPort) ?? (isPop ? 995 : 993),
      security: !withoutSsl ? 'ssl' : entry.UseTLS === true ? 'starttls' : 'none',
      username: login || email,
    },
    outgoingServer: {
      hostname: firstText(outgoing, 'SMTPHostname', 'Hostname'),
      port: firstPort(outgoing.SMTPPort, outgoing.PortNumber) ?? 587,
      security: 'starttls',
      username: text(outgoing.SMTPUsername) || text(entry.SMTPUsername) || login || email,
    },
    isOAuth,
    ...(oauthProvider && { oauthProvider }),
  }
}
