import type { ServerEndpoint } from '#main/accounts/channels.ts'
import { microsoftProviderForEmail } from '#main/accounts/shared/microsoftMailProviders.ts'

export type SignInProvider = 'google' | 'microsoft'

/** A provider whose servers are known by the address. */
interface MailProvider {
  /** As it is stored with the account. */
  id: string
  name: string
  incoming: ServerEndpoint
  outgoing: ServerEndpoint
  /** Where the user signs in in the browser. */
  signIn?: SignInProvider
  /** Mail programs get a password of their own there. */
  appPassword?: boolean
}

const tls = (host: string, port = 993): ServerEndpoint => ({ host, port, secure: true, starttls: false })
const startTls = (host: string, port = 587): ServerEndpoint => ({ host, port, secure: false, starttls: true })

const GMAIL: MailProvider = {
  id: 'gmail',
  name: 'Google',
  incoming: tls('imap.gmail.com'),
  outgoing: startTls('smtp.gmail.com'),
  signIn: 'google',
  appPassword: true,
}

const MICROSOFT: MailProvider = {
  id: 'microsoft365',
  name: 'Microsoft',
  incoming: tls('outlook.office365.com'),
  outgoing: startTls('smtp.office365.com'),
  signIn: 'microsoft',
}

const OUTLOOK: MailProvider = { ...MICROSOFT, id: 'outlook' }

/** Runs on the user's own computer, and shows the password to enter. */
export const BRIDGE: MailProvider = {
  id: 'protonmail',
  name: 'Proton Mail Bridge',
  incoming: startTls('127.0.0.1', 1143),
  outgoing: startTls('127.0.0.1', 1025),
}

const PROVIDERS: [domains: RegExp, provider: MailProvider][] = [
  [/^(gmail|googlemail)\.com$/, GMAIL],
  [
    /^(icloud|me|mac)\.com$/,
    {
      id: 'icloud',
      name: 'iCloud',
      incoming: tls('imap.mail.me.com'),
      outgoing: startTls('smtp.mail.me.com'),
      appPassword: true,
    },
  ],
  [
    /^(ymail\.com|yahoo\..+)$/,
    {
      id: 'yahoo',
      name: 'Yahoo',
      incoming: tls('imap.mail.yahoo.com'),
      outgoing: startTls('smtp.mail.yahoo.com'),
      appPassword: true,
    },
  ],
  [
    /^aol\.com$/,
    {
      id: 'imap',
      name: 'AOL',
      incoming: tls('imap.aol.com'),
      outgoing: startTls('smtp.aol.com'),
      appPassword: true,
    },
  ],
  [
    /^gmx\.(net|com|de|at|ch)$/,
    { id: 'imap', name: 'GMX', incoming: tls('imap.gmx.net'), outgoing: startTls('mail.gmx.net') },
  ],
  [/^(proton\.me|protonmail\.(com|ch)|pm\.me)$/, BRIDGE],
]

export function domainOf(address: string): string {
  return address
    .slice(address.lastIndexOf('@') + 1)
    .trim()
    .toLowerCase()
}

/** Undefined for an address whose servers have to be found. */
export function providerOf(address: string): MailProvider | undefined {
  if (!address.includes('@')) return undefined
  if (microsoftProviderForEmail(address) === OUTLOOK.id) return OUTLOOK
  const domain = domainOf(address)
  return PROVIDERS.find(([domains]) => domains.test(domain))?.[1]
}

/** For an address of the user's own domain whose mailbox is there all the same. */
export function providerToSignInAt(signIn: SignInProvider, address: string): MailProvider {
  const known = providerOf(address)
  if (known?.signIn === signIn) return known
  return signIn === 'google' ? GMAIL : MICROSOFT
}
