// The accounts of GNOME's system settings. A mail program keeps only a reference to such an account.
import { join } from 'node:path'
import { orElse } from '../../../detection/fileProbes.ts'
import type { OAuthProviderName, ParsedAccount } from '../../../importModel.ts'
import { outgoingServerAt, providerServers, usualPort } from '../../accountParts.ts'
import { keyFileBoolean, keyFileValue, readKeyFile } from '../../formats/KeyFile.ts'
import { signInWith } from '../../providers.ts'
import { port } from '../../values.ts'

/** `displayName` can be empty. */
export type GoaAccount = Omit<ParsedAccount, 'sourceClient' | 'id'>

type Setting = (key: string) => string

/** The mail accounts by id, from the first of these configuration folders that has a readable list. */
export function readGoaAccountsFrom(folders: string[]): Map<string, GoaAccount> {
  // The iterator is lazy, so the second folder is opened only if the first gave nothing. An empty
  // but readable list counts as found and ends the search.
  const file = folders
    .values()
    .map(folder => orElse(() => readKeyFile(join(folder, 'goa-1.0', 'accounts.conf')), undefined))
    .find(Boolean)
  const accounts = new Map<string, GoaAccount>()
  for (const name of file?.keys() ?? []) {
    const id = /^Account\s+(\S+)$/.exec(name)?.[1]
    const account = readGoaAccount(key => keyFileValue(file, name, key))
    // A group whose heading is not "Account" plus an id is left out, and so is an address without
    // "@". Callers can therefore rely on an address in every entry.
    if (id && account?.email.includes('@')) accounts.set(id, account)
  }
  return accounts
}

function readGoaAccount(setting: Setting): GoaAccount | undefined {
  switch (setting('Provider').toLowerCase()) {
    case 'imap_smtp':
      return enteredAccount(setting)
    case 'google':
      return providerAccount('google', setting('Identity'))
    case 'windows_live':
      return providerAccount('microsoft', setting('PresentationIdentity'))
    // Other providers, such as exchange, give no account, so Geary's reader falls back to the
    // servers in its own file.
    default:
      return undefined
  }
}

function providerAccount(provider: OAuthProviderName, email: string): GoaAccount {
  return { email, displayName: '', ...providerServers(provider, email), ...signInWith(provider) }
}

function enteredAccount(setting: Setting): GoaAccount {
  const isOn = (key: string) => keyFileBoolean(setting(key))
  function server(prefix: 'Imap' | 'Smtp', protocol: 'imap' | 'smtp') {
    // SSL wins when both switches are on; TLS alone means starttls, and neither means none.
    const withoutSsl = isOn(`${prefix}UseTls`) ? 'starttls' : 'none'
    const security = isOn(`${prefix}UseSsl`) ? 'ssl' : withoutSsl
    return { ...goaHostAndPort(setting(`${prefix}Host`), usualPort(protocol, security)), security } as const
  }
  const email = setting('EmailAddress') || setting('Identity')
  const username = setting('ImapUserName') || email
  // Without SmtpUseAuth the outgoing server gets no user name. With it, an empty SmtpUserName
  // falls back to the incoming one.
  return {
    email,
    displayName: setting('Name'),
    incomingServer: { type: 'imap', ...server('Imap', 'imap'), username },
    outgoingServer: outgoingServerAt(
      server('Smtp', 'smtp'),
      isOn('SmtpUseAuth') ? setting('SmtpUserName') || username : undefined,
    ),
  }
}

/**
 * Splits an optional port from the host. "[::1]" gives ::1 and the default port, "host:2525" gives
 * host and 2525, and a text that fits neither pattern, such as a bare ::1, is kept whole as the
 * host name.
 */
function goaHostAndPort(value: string, defaultPort: number) {
  const [, hostname = value, digits] =
    /^\[([^\]]+)\](?::(\d+))?$/.exec(value) ?? /^([^:]+):(\d+)$/.exec(value) ?? []
  return { hostname, port: port(digits) ?? defaultPort }
}
