/*
 * Reads a Mailbird profile of either layout into one scan result. If Store/Store.db exists,
 * accounts, signatures and rules come from that database; otherwise accounts and signatures come
 * from files. Each part is a step of its own that writes to the shared result, so a failure in one
 * leaves the others standing.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '#main/foundation/failures.ts'
import type { ProfileReader, ProfileScanResult } from '../../importModel.ts'
import { readDatabase } from '../formats/foreignDatabase.ts'
import { emptyScan, scanStep } from '../scanSteps.ts'
import { parseAccounts, parseSignatures } from './mailbirdFiles.ts'
import { parseMacOSAccounts, parseMacOSRules, parseMacOSSignatures } from './mailbirdStore.ts'

const NO_RULES = 'Mailbird for Windows does not store filter rules locally - rule import not available.'
const NO_TAGS = 'Mailbird does not store tags/categories locally - tag import not available.'

export const mailbirdParser: ProfileReader = {
  async parseProfile(profilePath) {
    const store = join(profilePath, 'Store', 'Store.db')
    if (existsSync(store)) return parseMacOSProfile(store)
    const result = emptyScan()
    scanStep(result, 'accounts', () => parseAccounts(profilePath, result.warnings))
    scanStep(result, 'signatures', () => parseSignatures(profilePath, result.warnings))
    result.warnings.push(NO_RULES, NO_TAGS)
    return result
  },
}

function parseMacOSProfile(store: string): ProfileScanResult {
  const result = emptyScan()
  try {
    readDatabase(store, db => {
      scanStep(result, 'accounts', () => parseMacOSAccounts(db))
      scanStep(result, 'signatures', () => parseMacOSSignatures(db))
      // Must come after the accounts step, because the rules are matched to the accounts found
      // there.
      scanStep(result, 'rules', () => parseMacOSRules(db, result.accounts))
    })
    result.warnings.push(NO_TAGS)
  } catch (error) {
    // Catches what goes wrong outside the steps, such as a file that cannot be opened as a
    // database.
    result.errors.push(`Failed to open Mailbird database: ${errorMessage(error)}`)
  }
  return result
}
