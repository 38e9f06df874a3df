// On Windows everything comes from the user's registry; no file of Outlook is opened.
import { outlookProfileKeys, type RegistryValue, readKeyRecursive } from '../../detection/WindowsRegistry.ts'
import type { ParsedAccount, ProfileScanResult } from '../../importModel.ts'
import { isHostOf, PROVIDER_SERVERS } from '../providers.ts'
import { localPartOf, port, uniqueByAddress } from '../values.ts'
import { microsoftAccount, warn } from './outlookScan.ts'

const IDENTITIES_KEY = 'HKEY_CURRENT_USER\\Software\\Microsoft\\Office\\16.0\\Common\\Identity\\Identities'
const ADDRESS_VALUES = ['email address', 'smtp address', 'email', 'user name']
const SUBMISSION_PORT = 587
const MICROSOFT_HOSTS = [PROVIDER_SERVERS.microsoft.imap.hostname, 'outlook.office.com']

export function parseProfileWindows(result: ProfileScanResult): void {
  const accounts = [
    // They lie below a key that is named by a fixed number: Outlook\9375CFF0…\00000002.
    ...outlookProfileKeys()
      .flatMap(readKeyRecursive)
      .flatMap(key => profileAccount(key) ?? []),
    ...readKeyRecursive(IDENTITIES_KEY).flatMap(key => identityAccount(key) ?? []),
  ]
  // An Exchange account has no server in its profile, but its identity signs in at Microsoft.
  const hasServer = (account: ParsedAccount) => account.incomingServer.hostname !== ''
  result.accounts = uniqueByAddress([
    ...accounts.filter(hasServer),
    ...accounts.filter(account => !hasServer(account)),
  ])
  if (!result.accounts.length) {
    warn(result, 'outlook-no-registry-accounts', 'No email accounts found in Outlook registry')
  }
}

/** "SMTP Secure Connection" is the newer value: 1 for SSL, 2 for STARTTLS. */
function outgoingSecurity(value: ReturnType<typeof valuesOf>, smtpPort: number): 'ssl' | 'starttls' {
  const wantsSsl = value('smtp use ssl') === '1' || value('smtp secure connection') === '1'
  return wantsSsl && smtpPort !== SUBMISSION_PORT ? 'ssl' : 'starttls'
}

function profileAccount(key: RegistryValue[]): ParsedAccount | undefined {
  const value = valuesOf(key)
  const smtpPort = port(/^\d+/.exec(value('smtp port') ?? '')?.[0]) ?? SUBMISSION_PORT
  const email = ADDRESS_VALUES.map(name => value(name)).find(written => written?.includes('@'))
  if (!email) return undefined

  const imapHost = value('imap server', 'imap host') ?? ''
  const popHost = imapHost ? undefined : value('pop3 server', 'pop server')
  const hostname = popHost ?? imapHost
  const incomingPort = popHost === undefined ? (port(/^\d+/.exec(value('imap port') ?? '')?.[0]) ?? 993) : 995
  const withoutSsl = incomingPort === 143 ? 'starttls' : 'none'
  const username = value('imap user', 'pop3 user', 'user name') ?? email
  const isOAuth = value('authentication')?.includes('OAuth') || isHostOf(hostname, MICROSOFT_HOSTS)
  return {
    sourceClient: 'outlook',
    id: `outlook-${email.toLowerCase()}`,
    email,
    displayName: value('display name', 'account name') || localPartOf(email),
    incomingServer: {
      type: popHost === undefined ? 'imap' : 'pop3',
      hostname,
      port: incomingPort,
      security: value('imap use ssl') === '0' ? withoutSsl : 'ssl',
      username,
    },
    outgoingServer: {
      hostname: value('smtp server', 'smtp host') ?? '',
      port: smtpPort,
      security: outgoingSecurity(value, smtpPort),
      username,
    },
    isOAuth,
    ...(isOAuth && { oauthProvider: 'microsoft' }),
  }
}

function identityAccount(key: RegistryValue[]): ParsedAccount | undefined {
  const value = valuesOf(key)
  const email = value('emailaddress', 'upn')
  return email?.includes('@') ? microsoftAccount('outlook365-', email, value('friendlyname')) : undefined
}

/** The returned function takes names in lower case and gives the text of the first that the key has. */
function valuesOf(key: RegistryValue[]): (...names: string[]) => string | undefined {
  const byName = new Map(key.map(value => [value.name.toLowerCase(), value]))
  return (...names) => {
    const found = names.map(name => byName.get(name)).find(Boolean)
    return found && cleanRegistryValue(found)
  }
}

/** Numbers are printed as "0x3e1". Binary text is in single bytes or in UTF-16, which shows in its terminator of two zero bytes. */
function cleanRegistryValue({ type, value }: RegistryValue): string {
  const data = value.trim()
  if (type === 'REG_DWORD') return String(Number(data))
  if (type !== 'REG_BINARY') return data
  const encoding = data.length % 4 === 0 && data.endsWith('0000') ? 'utf16le' : 'latin1'
  return Buffer.from(data, 'hex').toString(encoding).replaceAll('\0', '')
}
