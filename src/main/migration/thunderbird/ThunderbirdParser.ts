/*
 * Reads a whole profile into one scan result. The preferences are loaded in the accounts step and
 * then shared by the steps for rules, tags, signatures and mail folders, so that step has to run
 * first. Accounts are put together by following ids: from an account to its server and identities,
 * and from an identity to its outgoing server. IMAP accounts alone are turned into accounts here,
 * while POP accounts lead to a warning.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type {
  ParsedAccount,
  ParsedAlias,
  ParsedOutgoingServer,
  ProfileReader,
  ProfileScanResult,
} from '../importModel.ts'
import { signInAt } from '../readers/providers.ts'
import { emptyScan, scanStep } from '../readers/scanSteps.ts'
import type { ClientId } from '../shared/clients.ts'
import {
  convertSocketType,
  getAccounts,
  getIdentities,
  getMailServers,
  getSmtpServers,
  identityIdsOf,
  type PrefRecord,
  type Prefs,
  prefText,
  readPrefs,
  signInOf,
} from './PrefsJsParser.ts'
import { findThunderbirdMailFolders } from './ThunderbirdMailFolders.ts'
import { parseTags } from './ThunderbirdTagList.ts'
import { parseRules } from './thunderbirdRules.ts'
import { parseSignatures } from './thunderbirdSignatures.ts'

const AUTH_METHOD_OAUTH = 10

/** For Thunderbird, Postbox and SeaMonkey, whose profiles are alike. */
export function thunderbirdReader(client: ClientId): ProfileReader {
  return { parseProfile: async profilePath => parseProfile(profilePath, client) }
}

function parseProfile(profilePath: string, client: ClientId): ProfileScanResult {
  const scan = emptyScan()
  // Held outside the step because the later ones read it too. It is assigned before the accounts
  // are extracted, so an error during extraction still leaves the loaded preferences here; if
  // loading itself fails, it stays an empty map.
  let prefs: Prefs = new Map()
  scanStep(scan, 'accounts', () => {
    prefs = requirePrefs(profilePath)
    return extractAccounts(prefs, client)
  })
  scanStep(scan, 'rules', () => parseRules(profilePath, prefs, client, scan.warnings))
  scan.tags = parseTags(prefs, client)
  scan.signatures = parseSignatures(profilePath, prefs, client, scan.warnings)
  const { folders, popAccounts } = findThunderbirdMailFolders(profilePath, prefs, client, scan.warnings)
  if (popAccounts.length > 0) {
    // In front, where its code is.
    scan.warnings.unshift(
      'POP accounts are not set up. The mails Thunderbird stored for them are offered with the local folders.',
    )
    // The code takes index 0, the same place as the warning just put in front.
    scan.warningCodes = ['thunderbird-pop-accounts']
  }
  return { ...scan, mailFolders: folders }
}

function requirePrefs(profilePath: string): Prefs {
  const file = join(profilePath, 'prefs.js')
  if (!existsSync(file)) throw new Error(`prefs.js not found at ${file}`)
  return readPrefs(profilePath)
}

function extractAccounts(prefs: Prefs, sourceClient: ClientId): ParsedAccount[] {
  const [servers, identities, smtpServers] = [
    getMailServers(prefs),
    getIdentities(prefs),
    getSmtpServers(prefs),
  ]
  const inUse = prefText(prefs.get('mail.smtpservers')).split(',')
  // The identity's own server comes first, then the default one, then the first listed one. A key
  // without a record is passed over, so an identity that names a deleted server still gets one
  // that exists.
  const smtpOf = (identity?: PrefRecord) =>
    [identity?.smtpServer, prefs.get('mail.smtp.defaultserver'), ...inUse]
      .map(key => smtpServers.get(prefText(key).trim()))
      .find(Boolean)

  return [...getAccounts(prefs)].flatMap(([id, account]) => {
    const server = servers.get(prefText(account.server))
    if (server?.type !== 'imap') return []
    // The first identity gives the account its address and name; the further ones become aliases.
    // An id without a record gives undefined, which the code below has to allow for.
    const [own, ...further] = identityIdsOf(account).map(identityId => identities.get(identityId))
    const { host: hostname, username } = signInOf(server)
    const email = prefText(own?.useremail)
    // Settled before the port, whose default depends on it: without a usable port, ssl gives 993
    // and anything else 143.
    const security = convertSocketType(server.socketType)
    return {
      sourceClient,
      id,
      email,
      displayName: prefText(own?.fullName) || email,
      incomingServer: {
        type: 'imap',
        hostname,
        port: Number(server.port) || (security === 'ssl' ? 993 : 143),
        security,
        username: username || email,
      },
      outgoingServer: outgoingServerOf(smtpOf(own), email),
      ...(server.authMethod === AUTH_METHOD_OAUTH && signInAt(hostname, true)),
      aliases: further.flatMap(identity =>
        identity ? aliasOf(identity, smtpOf(identity), smtpOf(own)) : [],
      ),
    } satisfies ParsedAccount
  })
}

function outgoingServerOf(smtp: PrefRecord | undefined, email: string): ParsedOutgoingServer {
  // Without a server record the result is still complete in form, with starttls, port 587 and the
  // account's address as user name.
  const security = smtp ? convertSocketType(smtp.try_ssl) : 'starttls'
  return {
    hostname: prefText(smtp?.hostname),
    port: Number(smtp?.port) || (security === 'ssl' ? 465 : 587),
    security,
    username: prefText(smtp?.username) || email,
  }
}

function aliasOf(identity: PrefRecord, smtp?: PrefRecord, accountSmtp?: PrefRecord): ParsedAlias[] {
  const [email, displayName] = [prefText(identity.useremail).trim(), prefText(identity.fullName).trim()]
  if (!email || identity.valid === false) return []
  // Servers are compared by host and user name, not by their ids, so two records of the same login
  // do not mark the alias as different. If the account has no server, any server of the alias
  // counts as another.
  const keyOf = (server?: PrefRecord) =>
    server && [server.hostname, server.username].map(value => prefText(value).trim().toLowerCase()).join('|')
  const isOther = smtp && keyOf(smtp) !== keyOf(accountSmtp)
  return [{ email, ...(displayName && { displayName }), ...(isOther && { otherOutgoingServer: true }) }]
}
