import { organizationOf } from '#main/foundation/addresses/organization.ts'
import type { ServerEndpoint } from '../channels.ts'
import { microsoftProviderForEmail } from './microsoftMailProviders.ts'

export type SignInProvider = 'google' | 'microsoft'

/** What keeps a mail program out that has nothing but the password for the provider's website. */
type AccessRule =
  /** A password for mail programs, which needs two-step verification. */
  | 'appPassword'
  /** A password for mail programs. */
  | 'mailPassword'
  /** IMAP is off until the user allows it. */
  | 'imapSwitch'
  /** The provider's app on this computer passes the mail on, and shows the password for that. */
  | 'bridge'
  /** The way in is `signIn` alone. */
  | 'signInOnly'
  /** There is no way in. */
  | 'ownApps'

/** A provider whose servers are known. */
export interface MailProvider {
  /** As it is stored with the account. */
  id: string
  name: string
  incoming: ServerEndpoint
  /** The likeliest first. */
  outgoing: ServerEndpoint[]
  /** Where the user signs in in the browser. */
  signIn?: SignInProvider
  /** With the page where the user sees to it. */
  access?: { rule: AccessRule; page: string }
  /** The user name is the address without its domain. */
  hasShortLogin?: boolean
  /** Whoever has a domain of their own there signs in with their address at the provider all the same. */
  hasMainLogin?: boolean
}

const onPort =
  (port: number) =>
  (host: string): ServerEndpoint => ({ host, port, secure: true, starttls: false })
export const imapServer = onPort(993)
/** Some networks let only one of the two ports through, and some servers have only one. */
export const smtpServers = (host: string): ServerEndpoint[] => [
  { host, port: 587, secure: false, starttls: true },
  onPort(465)(host),
]

function provider(
  name: string,
  incoming: string,
  outgoing: string,
  more: Partial<MailProvider> = {},
): MailProvider {
  return { id: 'imap', name, incoming: imapServer(incoming), outgoing: smtpServers(outgoing), ...more }
}

const GMAIL = provider('Google', 'imap.gmail.com', 'smtp.gmail.com', {
  id: 'gmail',
  signIn: 'google',
  access: { rule: 'appPassword', page: 'https://myaccount.google.com/apppasswords' },
})

const MICROSOFT = provider('Microsoft', 'outlook.office365.com', 'smtp.office365.com', {
  id: 'microsoft365',
  signIn: 'microsoft',
  access: { rule: 'signInOnly', page: 'https://outlook.com' },
})

const OUTLOOK: MailProvider = { ...MICROSOFT, id: 'outlook' }

export const BRIDGE: MailProvider = {
  id: 'protonmail',
  name: 'Proton',
  incoming: { host: '127.0.0.1', port: 1143, secure: false, starttls: true },
  outgoing: [{ host: '127.0.0.1', port: 1025, secure: false, starttls: true }],
  access: { rule: 'bridge', page: 'https://proton.me/mail/bridge' },
}

/** By the domains of their addresses and of their servers; the first that fits counts. */
const PROVIDERS: [domains: RegExp, provider: MailProvider][] = [
  [/^(gmail|googlemail|google)\.com$/, GMAIL],
  [/^(office365\.com|mx\.microsoft)$/, MICROSOFT],
  [
    /^(icloud|me|mac)\.com$/,
    provider('iCloud', 'imap.mail.me.com', 'smtp.mail.me.com', {
      id: 'icloud',
      access: { rule: 'appPassword', page: 'https://account.apple.com/account/manage' },
      hasMainLogin: true,
    }),
  ],
  [
    /^yahoo\.co\.jp$/,
    provider('Yahoo! JAPAN', 'imap.mail.yahoo.co.jp', 'smtp.mail.yahoo.co.jp', {
      access: { rule: 'imapSwitch', page: 'https://mail.yahoo.co.jp' },
      hasShortLogin: true,
    }),
  ],
  [
    /^((ymail|rocketmail)\.com|yahoo\..+)$/,
    provider('Yahoo', 'imap.mail.yahoo.com', 'smtp.mail.yahoo.com', {
      id: 'yahoo',
      access: { rule: 'appPassword', page: 'https://login.yahoo.com/account/security' },
    }),
  ],
  [
    /^(aol\..+|aim\.com|verizon\.net)$/,
    provider('AOL', 'imap.aol.com', 'smtp.aol.com', {
      access: { rule: 'appPassword', page: 'https://login.aol.com/account/security' },
    }),
  ],
  [
    /^gmx\.(net|de|at|ch)$/,
    provider('GMX', 'imap.gmx.net', 'mail.gmx.net', {
      access: { rule: 'imapSwitch', page: 'https://hilfe.gmx.net/pop-imap/einschalten.html' },
    }),
  ],
  [
    /^gmx\..+$/,
    provider('GMX', 'imap.gmx.com', 'mail.gmx.com', {
      access: { rule: 'imapSwitch', page: 'https://support.gmx.com/pop-imap/toggle.html' },
    }),
  ],
  [
    /^web\.de$/,
    provider('WEB.DE', 'imap.web.de', 'smtp.web.de', {
      access: { rule: 'imapSwitch', page: 'https://hilfe.web.de/pop-imap/einschalten.html' },
    }),
  ],
  [
    /^(t-online|magenta)\.de$/,
    provider('Telekom', 'secureimap.t-online.de', 'securesmtp.t-online.de', {
      access: { rule: 'mailPassword', page: 'https://account.idm.telekom.com/account-manager/' },
    }),
  ],
  [/^freenet\.de$/, provider('freenet', 'mx.freenet.de', 'mx.freenet.de')],
  [
    /^(fastmail\.(com|fm)|messagingengine\.com)$/,
    provider('Fastmail', 'imap.fastmail.com', 'smtp.fastmail.com', {
      access: { rule: 'mailPassword', page: 'https://app.fastmail.com/settings/security' },
      hasMainLogin: true,
    }),
  ],
  [/^(ionos|kundenserver)\.de$/, provider('IONOS', 'imap.ionos.de', 'smtp.ionos.de')],
  [/^(strato|rzone)\.de$/, provider('STRATO', 'imap.strato.de', 'smtp.strato.de')],
  [/^one\.com$/, provider('one.com', 'imap.one.com', 'send.one.com')],
  [/^secureserver\.net$/, provider('GoDaddy', 'imap.secureserver.net', 'smtpout.secureserver.net')],
  [/^(libero|iol|inwind|blu)\.it$/, provider('Libero', 'imapmail.libero.it', 'smtp.libero.it')],
  [/^(onet\.(pl|eu)|op\.pl|vp\.pl)$/, provider('Onet', 'imap.poczta.onet.pl', 'smtp.poczta.onet.pl')],
  [/^(o2|tlen)\.pl$/, provider('o2', 'poczta.o2.pl', 'poczta.o2.pl')],
  [/^interia\.(pl|eu)$/, provider('Interia', 'poczta.interia.pl', 'poczta.interia.pl')],
  [/^bluewin\.ch$/, provider('Bluewin', 'imaps.bluewin.ch', 'smtpauths.bluewin.ch')],
  [/^(att|sbcglobal|bellsouth)\.net$/, provider('AT&T', 'imap.mail.att.net', 'smtp.mail.att.net')],
  [
    /^(yandex\..+|ya\.ru)$/,
    provider('Yandex', 'imap.yandex.com', 'smtp.yandex.com', {
      access: { rule: 'mailPassword', page: 'https://id.yandex.com/security/app-passwords' },
    }),
  ],
  [
    /^(mail|bk|list|inbox|internet)\.ru$/,
    provider('Mail.ru', 'imap.mail.ru', 'smtp.mail.ru', {
      access: { rule: 'mailPassword', page: 'https://account.mail.ru/user/2-step-auth/passwords' },
    }),
  ],
  [
    /^ukr\.net$/,
    provider('Ukr.net', 'imap.ukr.net', 'smtp.ukr.net', {
      access: { rule: 'imapSwitch', page: 'https://mail.ukr.net' },
    }),
  ],
  [/^(proton\.me|protonmail\.(com|ch)|pm\.me)$/, BRIDGE],
  [
    /^(tuta\.(com|io)|tutanota\.(com|de)|tutamail\.com|keemail\.me)$/,
    provider('Tuta', '', '', { access: { rule: 'ownApps', page: 'https://app.tuta.com' } }),
  ],
  [/^hey\.com$/, provider('HEY', '', '', { access: { rule: 'ownApps', page: 'https://app.hey.com' } })],
]

export function domainOf(address: string): string {
  return address
    .slice(address.lastIndexOf('@') + 1)
    .trim()
    .toLowerCase()
}

function providerWith(domain: string): MailProvider | undefined {
  if (microsoftProviderForEmail(`@${domain}`) === OUTLOOK.id) return OUTLOOK
  return PROVIDERS.find(([domains]) => domains.test(domain))?.[1]
}

/** Undefined for an address whose servers have to be found. */
export function providerOf(address: string): MailProvider | undefined {
  return address.includes('@') ? providerWith(domainOf(address)) : undefined
}

/** Whose mail server that is. */
export const providerAt = (host: string) => providerWith(organizationOf(host.trim().toLowerCase()))

/** For an address of the user's own domain whose mailbox is there all the same. */
export function providerToSignInAt(signIn: SignInProvider, address: string): MailProvider {
  const known = providerOf(address)
  if (known?.signIn === signIn) return known
  return signIn === 'google' ? GMAIL : MICROSOFT
}

/** App passwords are shown in groups, and people paste them that way. */
export function passwordFor(host: string, typed: string): string {
  return providerAt(host)?.access?.rule === 'appPassword' ? typed.replace(/\s/g, '') : typed
}
