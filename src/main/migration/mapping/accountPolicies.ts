/*
 * Decides how accounts found in other programs sign in here and checks the servers that a user
 * enters for them. A scanned account runs through a chain of small steps, each returning it
 * unchanged or as an altered copy, and later steps rely on the sign-in that earlier ones chose.
 * Entered servers are normalized first and tested afterwards, and they replace the scanned ones
 * only as a pair.
 */
import { isGmailServerHost } from '#main/localCopy/accounts/GmailAccount.ts'
import type { ParsedAccount, ParsedServer, ProfileScanResult, ServerSecurity } from '../importModel.ts'
import { providerOfHost } from '../readers/providers.ts'
import { fillMissingDetails } from './AccountMapper.ts'

const SECURITIES: unknown[] = ['ssl', 'starttls', 'none'] satisfies ServerSecurity[]

/** Decides how a scanned account signs in here, and what the wizard must ask for. */
export function withSignInPolicies(account: ParsedAccount): ParsedAccount {
  const filled = fillMissingDetails(account)
  // Runs from the inside out. Gmail turns OAuth off before the app password step, which would
  // otherwise have to tell it apart; the check for missing servers comes last because it reads the
  // final `isOAuth`.
  return requireMissingServers(
    applyAppPasswordSignInPolicy(
      applyMicrosoftSignInPolicy(
        applyGmailSignInPolicy({
          ...filled,
          incomingServer: withSecurityOfItsPort(filled.incomingServer),
          outgoingServer: withSecurityOfItsPort(filled.outgoingServer),
        }),
      ),
    ),
  )
}

/** Some programs name the encryption in words of their own, or leave it out. These ports know only one way. */
function withSecurityOfItsPort<Server extends ParsedServer>(server: Server): Server {
  const { port, security } = server
  if (port === 993 || port === 465) return { ...server, security: 'ssl' }
  // Only "ssl" is corrected on these two ports; "none" stays as scanned.
  return (port === 143 || port === 587) && security === 'ssl' ? { ...server, security: 'starttls' } : server
}

function applyGmailSignInPolicy(account: ParsedAccount): ParsedAccount {
  const isGmail = account.oauthProvider === 'google' || isGmailServerHost(account.incomingServer.hostname)
  return isGmail ? { ...account, isOAuth: false, requiresPassword: true, gmailAppPassword: true } : account
}

/** Microsoft takes no password any more, however the other program signed in. */
function applyMicrosoftSignInPolicy(account: ParsedAccount): ParsedAccount {
  const isMicrosoft = providerOfHost(account.incomingServer.hostname) === 'microsoft'
  return isMicrosoft ? { ...account, isOAuth: true, oauthProvider: 'microsoft' } : account
}

/**
 * Any other provider's OAuth becomes an app password, and the provider's name is dropped with it:
 * "icloud" leaves no `oauthProvider` behind.
 */
function applyAppPasswordSignInPolicy(account: ParsedAccount): ParsedAccount {
  const { oauthProvider, ...rest } = account
  if (!account.isOAuth || oauthProvider === 'google' || oauthProvider === 'microsoft') return account
  return { ...rest, isOAuth: false, requiresPassword: true, appPassword: true }
}

/**
 * An OAuth account is not asked for servers, even when a host is empty.
 */
function requireMissingServers(account: ParsedAccount): ParsedAccount {
  const hasBoth = account.incomingServer.hostname && account.outgoingServer.hostname
  return account.isOAuth || hasBoth ? account : { ...account, requiresServerConfig: true }
}

export function withoutPopAccounts(scan: ProfileScanResult): ProfileScanResult {
  const isPop = (account: ParsedAccount) => account.incomingServer.type === 'pop3'
  if (!scan.accounts.some(isPop)) return scan
  // An account with neither address nor name adds nothing to the list, but is left out all the
  // same.
  const names = [
    ...new Set(scan.accounts.filter(isPop).flatMap(({ email, displayName }) => email || displayName || [])),
  ]
  return {
    ...scan,
    accounts: scan.accounts.filter(account => !isPop(account)),
    popAccountsLeftOut: names,
    warnings: [...scan.warnings, `POP accounts are not set up. Left out: ${names.join(', ')}`],
    warningCodes: [...(scan.warningCodes ?? []), 'pop-accounts-not-set-up'],
  }
}

/**
 * The port must be a number already: "465" as text fails, which is why `normalizeServer` converts
 * it first. The username is not looked at.
 */
export const isUsableServer = ({ hostname, port, security }: Partial<Record<keyof ParsedServer, unknown>>) =>
  typeof hostname === 'string' &&
  hostname.trim() !== '' &&
  Number.isInteger(port) &&
  Number(port) >= 1 &&
  Number(port) <= 65_535 &&
  SECURITIES.includes(security)

function normalizeServerHost(value: unknown): string {
  const text = String(value ?? '').trim()
  // These characters would let the URL parser read a port, a login or a path out of the text, as
  // in "host:25" or "ada@host". The empty result then fails `isUsableServer`.
  return /[\s/\\?#@:[\]]/.test(text) ? '' : (URL.parse(`https://${text}`)?.hostname.replace(/\.$/, '') ?? '')
}

function normalizeServer(raw: unknown): ParsedServer | undefined {
  // `Object` turns null and undefined into an empty object, so a missing entry is refused instead
  // of throwing.
  const { hostname, port, security, username } = Object(raw)
  const server = {
    hostname: normalizeServerHost(hostname),
    port: typeof port === 'string' && /^\d+$/.test(port.trim()) ? Number(port) : port,
    security,
    username: typeof username === 'string' ? username.trim() : '',
  }
  return isUsableServer(server) ? server : undefined
}

/**
 * Ignored unless both servers hold up; only the outgoing one may do without a sign-in. A provider's token only ever
 * goes to the provider's servers.
 */
export function applyEnteredServerSettings(account: ParsedAccount, entered: unknown): ParsedAccount {
  const incoming = normalizeServer(Object(entered).incoming)
  const outgoing = normalizeServer(Object(entered).outgoing)
  if (!incoming?.username || !outgoing || (account.isOAuth && !account.requiresServerConfig)) return account
  // Spreading over the old servers keeps what was not entered, such as the incoming `type`.
  return {
    ...account,
    incomingServer: { ...account.incomingServer, ...incoming },
    outgoingServer: { ...account.outgoingServer, ...outgoing },
    requiresServerConfig: false,
  }
}
