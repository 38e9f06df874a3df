/*
 * Collects the filter rules of the IMAP accounts in a profile. For each such server it finds the
 * filter directory, parses the file there and adds the account the rules belong to. Folder targets
 * in the actions are then rewritten to the server's current sign-in, for which the full list of
 * IMAP servers is passed along, since a rule may point into another account.
 */
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { errorMessage } from '#main/foundation/failures.ts'
import { namesIn, readBoundedText } from '../detection/fileProbes.ts'
import type { ParsedAction, ParsedRule, RuleAccountRef } from '../importModel.ts'
import { readRuleFolderRef } from '../mapping/RuleFolderTarget.ts'
import { imapFolderTarget } from '../readers/ruleParts.ts'
import type { ClientId } from '../shared/clients.ts'
import {
  getAccounts,
  getIdentities,
  getMailServers,
  identityIdsOf,
  type PrefRecord,
  type Prefs,
  type PrefValue,
  prefText,
  signInOf,
} from './PrefsJsParser.ts'
import { parseFilterRulesFile } from './ThunderbirdFilterSyntax.ts'
import { storeDirectory } from './ThunderbirdMailFolders.ts'

/** Each IMAP account has its filters in its own directory, and they act on that account's mail only. */
export function parseRules(
  profilePath: string,
  prefs: Prefs,
  sourceClient: ClientId,
  warnings: string[],
): ParsedRule[] {
  const servers = [...getMailServers(prefs)].filter(([, { type }]) => type === 'imap')
  const addresses = addressesByServer(prefs)
  return servers.flatMap(([id, server]) => {
    const directory = filterDirectory(profilePath, server)
    const file = directory && join(directory, 'msgFilterRules.dat')
    if (!file || !existsSync(file)) return []
    const address = addresses.get(id)
    const { host, username } = signInOf(server)
    const account: RuleAccountRef = {
      ...(address && { address }),
      ...(host && { server: { host, username: username || address || '' } }),
    }
    // Caught per account, so one file that fails costs its own rules and leaves a warning, while
    // those of the other accounts still come in.
    try {
      return parseFilterRulesFile(readBoundedText(file)).map((filter, index) => ({
        ...filter,
        actions: filter.actions.map(action => withCurrentServer(action, servers)),
        sourceClient,
        id: `tb-${basename(directory)}-${index}`,
        account,
      }))
    } catch (error) {
      console.error('Error parsing the filter rules of an account', error)
      warnings.push(`Failed to parse filter rules: ${errorMessage(error)}`)
      return []
    }
  })
}

/** In a profile that was copied, the directory is found by its name, whatever its case. */
function filterDirectory(profilePath: string, server: PrefRecord): string | undefined {
  const known = storeDirectory(profilePath, server)
  if (known) return known
  const root = join(profilePath, 'ImapMail')
  // The relative path is preferred, and the last part that is not empty counts:
  // "ImapMail/Server-1/" gives "server-1" after lowering. If neither path has a name, wanted is
  // undefined and matches no entry.
  const wanted = (directoryName(server['directory-rel']) || directoryName(server.directory))?.toLowerCase()
  const name = namesIn(root).find(one => one.toLowerCase() === wanted)
  return name && join(root, name)
}

const directoryName = (value: PrefValue | undefined) => prefText(value).split(/[/\\]/).findLast(Boolean)

function addressesByServer(prefs: Prefs): Map<PrefValue | undefined, string> {
  const identities = getIdentities(prefs)
  const addresses = new Map<PrefValue | undefined, string>()
  for (const account of getAccounts(prefs).values()) {
    // The first identity speaks for the account, and an account without identities gives no
    // address. Where accounts share a server, the first one with an address wins.
    const address = prefText(identities.get(identityIdsOf(account)[0]!)?.useremail)
    if (address && !addresses.has(account.server)) addresses.set(account.server, address)
  }
  return addresses
}

/** A folder's URL keeps the names with which its account was set up. */
function withCurrentServer(action: ParsedAction, servers: [string, PrefRecord][]): ParsedAction {
  const folder = readRuleFolderRef(action.value ?? '')
  if (folder?.kind !== 'server') return action
  // Compared with the raw hostname and userName preferences, because signInOf may give newer ones;
  // those go into the new target. Both must match exactly, and a folder of no known server keeps
  // its value unchanged.
  const owner = servers.find(
    ([, { hostname, userName }]) => hostname === folder.host && userName === folder.username,
  )
  if (!owner) return action
  const { host, username } = signInOf(owner[1])
  return { ...action, value: imapFolderTarget(username, host, folder.segments) }
}
