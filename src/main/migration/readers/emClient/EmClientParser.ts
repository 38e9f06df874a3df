/*
 * Turns an eM Client profile folder into one scan result. Only accounts.dat is indispensable: if
 * it is missing, foreign or unreadable, the scan comes back empty with an error. Its
 * configurations are read first because rules and signatures find their account addresses through
 * them. The other databases are optional, and a failure in one becomes a warning that leaves the
 * rest of the scan intact.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '#main/foundation/failures.ts'
import { isSqliteFile } from '../../detection/fileProbes.ts'
import { NO_COLOR, type ParsedTag, type ProfileReader, type ProfileScanResult } from '../../importModel.ts'
import { type ForeignDatabase, optionalRows, readDatabase } from '../formats/foreignDatabase.ts'
import { emptyScan } from '../scanSteps.ts'
import { scalar } from '../values.ts'
import {
  accountAddressesByKey,
  type Configuration,
  parseAccountsFromJson,
  readConfigurations,
} from './emClientAccounts.ts'
import { parseRulesFromDb } from './emClientRules.ts'
import { parseSignaturesFromDb } from './emClientSignatures.ts'

export const emClientParser: ProfileReader = {
  async parseProfile(profilePath) {
    const failed = (error: string) => ({ ...emptyScan(), errors: [error] })
    const path = join(profilePath, 'accounts.dat')
    if (!existsSync(path)) return failed('Could not find eM Client accounts.dat database file')
    if (!isSqliteFile(path)) return failed('accounts.dat is not a valid SQLite database')
    try {
      return readProfile(profilePath, readDatabase(path, readConfigurations))
    } catch (error) {
      return failed(`Failed to open eM Client database: ${errorMessage(error)}`)
    }
  },
}

function readProfile(profilePath: string, configurations: Configuration[]): ProfileScanResult {
  const result = { ...emptyScan(), accounts: parseAccountsFromJson(configurations) }
  if (result.accounts.length === 0) result.warnings.push('No email accounts found in eM Client database')

  // A file that is not SQLite, or not there, is passed over silently; only an exception while
  // reading leaves a warning. The caller puts an empty list in place of undefined.
  function fromDatabase<T>(file: string, part: string, read: (db: ForeignDatabase) => T): T | undefined {
    const path = join(profilePath, file)
    try {
      return isSqliteFile(path) ? readDatabase(path, read) : undefined
    } catch (error) {
      result.warnings.push(`Could not parse ${part}: ${errorMessage(error)}`)
      return undefined
    }
  }
  const found = fromDatabase('rules.dat', 'rules', db =>
    parseRulesFromDb(db, accountAddressesByKey(configurations)),
  )
  result.rules = found?.rules ?? []
  result.signatures =
    fromDatabase('snippets.dat', 'signatures', db => parseSignaturesFromDb(db, configurations)) ?? []
  result.tags = fromDatabase('categories.dat', 'categories/tags', parseCategoriesFromDb) ?? []
  // The code goes with the message, which names the rules by name or, for nameless ones, by
  // position.
  if (found?.leftOut.length) {
    result.warnings.push(`eM Client rules that could not be read: ${found.leftOut.join(', ')}`)
    result.warningCodes = ['emclient-rules-unreadable']
  }
  return result
}

function parseCategoriesFromDb(db: ForeignDatabase): ParsedTag[] {
  const rows = optionalRows(
    db,
    'Categories',
    'SELECT id, uniqueId, name, color FROM Categories ORDER BY priority',
  )
  // A category without a uniqueId gets one from its row id, such as emclient-cat-1.
  return rows.map(({ id, uniqueId, name, color }) => ({
    sourceClient: 'em-client',
    id: scalar(uniqueId) || `emclient-cat-${id}`,
    name: scalar(name),
    color: intColorToHex(Number(color)),
  }))
}

/**
 * Zero, negative and non-numeric values give NO_COLOR. The mask keeps the low 24 bits, and the
 * padding keeps six digits: 0x7f0000ff becomes 0000ff, 9 becomes 000009.
 */
const intColorToHex = (color: number) =>
  color > 0 ? (color & 0xffffff).toString(16).padStart(6, '0') : NO_COLOR
