// accountrc: a block of "key=value" lines under each "[Account: N]".
import type { OAuthProviderName, ParsedAccount, ServerSecurity } from '../../../importModel.ts'
import { askingForMissingServers, outgoingServerAt, usualPort } from '../../accountParts.ts'
import { providerOfHost, signInAfterOAuth } from '../../providers.ts'
import { isAddress, lookUp, port } from '../../values.ts'

const PROTOCOL_POP3 = 0
const PROTOCOL_IMAP = 1
/** Of the settings' form before 2, where 3 was not yet a mailbox on this computer. */
const FORMER_PROTOCOL_IMAP = 3
/**
 * This and the next are single bits tested with `&`, so other bits set in the same value do not
 * hide them.
 */
const IMAP_AUTH_OAUTH2 = 256
const SMTP_AUTH_OAUTH2 = 32
/**
 * Any other value, or none, counts as no encryption.
 */
const SECURITIES: Record<string, ServerSecurity> = { 1: 'ssl', 2: 'starttls' }
const OAUTH_PROVIDERS: Record<number, OAuthProviderName> = {
  1: 'google',
  2: 'microsoft',
  3: 'microsoft',
  4: 'microsoft',
}

/**
 * Gives the trimmed value, or an empty string for a key that is absent.
 */
type Setting = (key: string) => string

export interface ClawsAccount {
  /** Rules name an account by this number, their folders by the name. */
  id: number
  /**
   * As written in the settings, since a folder id must match it exactly.
   */
  name: string
  account: ParsedAccount
  /**
   * Kept so that later steps can read further keys of the same block, such as those for the
   * signature.
   */
  setting: Setting
}

/** News, local mailbox and send-only accounts are left out. */
export function readClawsAccounts(accountrc: string): ClawsAccount[] {
  return readClawsAccountBlocks(accountrc).flatMap(({ id, values }) => {
    const setting: Setting = key => values.get(key)?.trim() ?? ''
    const account = readAccount(id, setting)
    return account ? { id, name: setting('account_name'), account, setting } : []
  })
}

/**
 * Keeps the blocks in file order. Only the first `=` splits a line, so a value may contain more of
 * them, and a repeated key keeps its last value.
 */
function readClawsAccountBlocks(accountrc: string) {
  const blocks: { id: number; values: Map<string, string> }[] = []
  for (const line of accountrc.split('\n')) {
    const heading = /^\[Account:\s*(\d+)\]\s*$/.exec(line)
    const equals = line.indexOf('=')
    // Lines before the first heading have no block and are dropped, as are lines with an empty
    // key.
    if (heading) blocks.push({ id: Number(heading[1]), values: new Map() })
    else if (equals > 0) blocks.at(-1)?.values.set(line.slice(0, equals), line.slice(equals + 1))
  }
  return blocks
}

function readAccount(id: number, setting: Setting): ParsedAccount | undefined {
  // An absent or malformed number counts as 0, so a block without `protocol` is taken as POP3.
  const integer = (key: string) => (Number.isInteger(Number(setting(key))) ? Number(setting(key)) : 0)
  // The login name stands in when the address field holds no address.
  const email = [setting('address'), setting('user_id')].find(isAddress)
  // Protocol 3 is read as IMAP only with `config_version` below 2 and a server named. With version
  // 4 the same block is a local mailbox and is left out.
  const isFormerImap =
    integer('protocol') === FORMER_PROTOCOL_IMAP &&
    integer('config_version') < 2 &&
    setting('receive_server') !== ''
  const protocol = isFormerImap ? PROTOCOL_IMAP : integer('protocol')
  if (!email || ![PROTOCOL_POP3, PROTOCOL_IMAP].includes(protocol)) return undefined

  function server(protocol: 'imap' | 'pop3' | 'smtp', hostKey: string) {
    // The keys say `pop` where the result says `pop3`, as in `set_popport` and `ssl_pop`.
    const name = protocol === 'pop3' ? 'pop' : protocol
    const security = lookUp(SECURITIES, setting(`ssl_${name}`)) ?? 'none'
    // An entered port counts only while its switch is 1. One that is out of range, such as 70000,
    // falls back to the default.
    const enteredPort = setting(`set_${name}port`) === '1' ? port(setting(`${name}_port`)) : undefined
    // SMTP uses 25 both without encryption and with STARTTLS; with SSL it gets the usual port,
    // 465.
    const defaultPort = protocol === 'smtp' && security !== 'ssl' ? 25 : usualPort(protocol, security)
    return { hostname: setting(hostKey), port: enteredPort ?? defaultPort, security }
  }
  const type = protocol === PROTOCOL_IMAP ? 'imap' : 'pop3'
  const username = setting('user_id') || email
  // The separate SMTP user wins, then the name used for incoming mail. Undefined when SMTP
  // authentication is off.
  const smtpLogin = setting('use_smtp_auth') === '1' ? setting('smtp_user_id') || username : undefined
  // OAuth on either server is enough to treat the whole account as signing in that way.
  const usesOAuth =
    integer('imap_auth_method') & IMAP_AUTH_OAUTH2 || integer('smtp_auth_method') & SMTP_AUTH_OAUTH2
  // A Google host overrides the stored provider number. An unlisted number leaves the provider
  // undefined.
  const provider =
    providerOfHost(setting('receive_server')) === 'google'
      ? 'google'
      : OAUTH_PROVIDERS[integer('oauth2_auth_provider')]
  return askingForMissingServers({
    sourceClient: 'claws-mail',
    id: `claws-mail-${id}`,
    email,
    displayName: setting('name') || email,
    incomingServer: { type, ...server(type, 'receive_server'), username },
    outgoingServer: outgoingServerAt(server('smtp', 'smtp_server'), smtpLogin),
    ...(usesOAuth ? signInAfterOAuth(provider) : {}),
  })
}
