// Where Mail's accounts are looked for. A store that fails gives what it can; nothing here throws.
import { existsSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '#main/foundation/failures.ts'
import { newestVersionFolder } from '../../detection/fileProbes.ts'
import type { ParsedAccount } from '../../importModel.ts'
import { addressOnly } from '../accountParts.ts'
import { readDatabase } from '../formats/foreignDatabase.ts'
import { dictionary, text, uniqueByAddress } from '../values.ts'
import { appleMailAccountAddress, readAppleMailAccounts } from './AppleMailAccounts.ts'
import { accountsAmongPreferences, listedAccounts } from './accountDictionaries.ts'
import { accountsDatabaseOf, findAccountEntry, readAccountRows } from './internetAccountRows.ts'
import { type AppleMailScan, mailFolderOf, plistAt } from './mailFiles.ts'

/** An account that a rule names. Any of the three can be empty. */
export interface RuleAccount {
  username: string
  host: string
  email: string
}

export function parseContainerPreferences(path: string, scan: AppleMailScan): ParsedAccount[] {
  const preferences = dictionary(plistAt(path, scan))
  const listed = listedAccounts(preferences.MailAccounts)
  const accounts = listed.length ? listed : parseInternetAccounts(scan)
  return accounts.length ? accounts : accountsAmongPreferences(preferences)
}

export function parseInternetAccounts(scan: AppleMailScan): ParsedAccount[] {
  const path = accountsDatabaseOf(scan.home)
  if (!existsSync(path)) return []
  try {
    return readAppleMailAccounts(readDatabase(path, readAccountRows))
  } catch (error) {
    console.error('[AppleMailParser] Error reading Internet Accounts:', errorMessage(error))
    scan.warnings.push(`Failed to read Accounts4.sqlite: ${errorMessage(error)}`)
    return parseMailFolderStructure(scan)
  }
}

/** The last resort: Mail's folder for each account tells an address, but no server. */
function parseMailFolderStructure(scan: AppleMailScan): ParsedAccount[] {
  const accounts: ParsedAccount[] = []
  try {
    const version = newestVersionFolder(mailFolderOf(scan.home))
    if (!version) return []
    for (const folderName of readdirSync(version)) {
      const folder = join(version, folderName)
      if (folderName === 'MailData' || folderName.startsWith('.') || !statSync(folder).isDirectory()) continue
      const info = dictionary(plistAt(join(folder, 'AccountInfo.plist'), scan))
      const email = text(info.EmailAddress) || text(info.Username) || addressInFolderName(folderName)
      if (!email.includes('@')) continue
      accounts.push({ sourceClient: 'apple-mail', id: `folder-${folderName}`, ...addressOnly(email) })
    }
  } catch {
    // The accounts found so far stand.
  }
  return uniqueByAddress(accounts)
}

const addressInFolderName = (name: string) => name.split('-').find(part => /.@.+\../.test(part)) ?? ''

/** The scanned account that came from the database entry with this identifier, given in upper case. */
export function accountOfEntry(identifier: string, accounts: ParsedAccount[]): ParsedAccount | undefined {
  return accounts.find(({ rawData }) => identifier && text(rawData?.identifier).toUpperCase() === identifier)
}

/** By upper-case identifier. Rules can name accounts that the scan left out, such as inactive ones. */
export function readRuleAccounts(
  ids: Set<string>,
  scanned: ParsedAccount[],
  home: string,
): Map<string, RuleAccount> {
  const found = new Map<string, RuleAccount>()
  for (const id of ids) {
    const { incomingServer, email = '' } = accountOfEntry(id, scanned) ?? {}
    if (incomingServer)
      found.set(id, { username: incomingServer.username, host: incomingServer.hostname, email })
  }
  const path = accountsDatabaseOf(home)
  if (found.size === ids.size || !existsSync(path)) return found
  try {
    readDatabase(path, db => {
      for (const id of ids.difference(found)) {
        const entry = findAccountEntry(db, id)
        if (!entry) continue
        found.set(id, {
          username: entry.username,
          host: text(entry.props.Hostname),
          email: appleMailAccountAddress(entry),
        })
      }
    })
  } catch (error) {
    console.error('[AppleMailParser] Error reading the accounts of rules:', errorMessage(error))
  }
  return found
}
