import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '#main/foundation/failures.ts'
import { readBoundedText } from '../detection/fileProbes.ts'
import type { ParsedRule, RuleAccountRef } from '../importModel.ts'
import type { ClientId } from '../shared/clients.ts'
import {
  getAccounts,
  getIdentities,
  getMailServers,
  identityIdsOf,
  type Prefs,
  type PrefValue,
  prefText,
} from './PrefsJsParser.ts'
import { parseFilterRulesFile } from './ThunderbirdFilterSyntax.ts'

/** Each IMAP account has its filters in its own directory, and they act on that account's mail only. */
export function parseRules(
  profilePath: string,
  prefs: Prefs,
  sourceClient: ClientId,
  warnings: string[],
): ParsedRule[] {
  const root = join(profilePath, 'ImapMail')
  if (!existsSync(root)) return []
  const accounts = ruleAccountsByDirectory(prefs)
  return readdirSync(root).flatMap(serverName => {
    const file = join(root, serverName, 'msgFilterRules.dat')
    const account = accounts.get(serverName.toLowerCase())
    if (!account || !existsSync(file)) return []
    try {
      return parseFilterRulesFile(readBoundedText(file)).map((filter, index) => ({
        ...filter,
        sourceClient,
        id: `tb-${serverName}-${index}`,
        account,
      }))
    } catch (error) {
      console.error('Error parsing the filter rules of an account', error)
      warnings.push(`Failed to parse filter rules: ${errorMessage(error)}`)
      return []
    }
  })
}

/** The directory decides, not the host: accounts on one server lie in "host", "host-1" and so on. */
function ruleAccountsByDirectory(prefs: Prefs): Map<string, RuleAccountRef> {
  const identities = getIdentities(prefs)
  const addresses = new Map<PrefValue | undefined, string>()
  for (const account of getAccounts(prefs).values()) {
    const address = prefText(identities.get(identityIdsOf(account)[0]!)?.useremail)
    if (address && !addresses.has(account.server)) addresses.set(account.server, address)
  }
  const references = new Map<string, RuleAccountRef>()
  for (const [id, server] of getMailServers(prefs)) {
    const directory = directoryName(server['directory-rel']) || directoryName(server.directory)
    if (server.type !== 'imap' || !directory) continue
    const [address, host] = [addresses.get(id), prefText(server.hostname)]
    references.set(directory.toLowerCase(), {
      ...(address && { address }),
      ...(host && { server: { host, username: prefText(server.userName) || address || '' } }),
    })
  }
  return references
}

const directoryName = (value: PrefValue | undefined) => prefText(value).split(/[/\\]/).findLast(Boolean)
