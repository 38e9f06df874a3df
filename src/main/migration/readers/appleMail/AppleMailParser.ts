/*
 * Turns one Apple Mail profile folder into a scan result with accounts, rules and signatures.
 * Accounts are read first, because rules and signatures are matched against them, and the kind of
 * profile they came from decides where `MailData` is looked for. All steps write into one shared
 * result, so an exception midway becomes an error entry beside whatever was already filled in.
 */
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { errorMessage } from '#main/foundation/failures.ts'
import { isRefusal, newestVersionFolder, orElse } from '../../detection/fileProbes.ts'
import { nameInPrivacySettings } from '../../fullDiskAccess.ts'
import type { ParsedAccount, ProfileReader, ProfileScanResult } from '../../importModel.ts'
import { emptyScan } from '../scanSteps.ts'
import { parseRules } from './AppleMailRules.ts'
import { accountsOfAccountList } from './accountDictionaries.ts'
import { parseContainerPreferences, parseInternetAccounts } from './accountStores.ts'
import { parseSignatures } from './appleMailSignatures.ts'
import { accountsDatabaseOf } from './internetAccountRows.ts'
import { type AppleMailScan, mailFolderOf, plistAt } from './mailFiles.ts'

const ACCOUNT_LIST = 'Accounts.plist'

export const appleMailParser: ProfileReader = {
  async parseProfile(profilePath) {
    const result = emptyScan()
    try {
      readProfile(profilePath, result)
      // Signatures do not count here: a profile that yields nothing else still gets the warning.
      if (!result.accounts.length && !result.rules.length) {
        result.warnings.push('No accounts or rules found in this profile')
      }
    } catch (error) {
      result.errors.push(
        isRefusal(error)
          ? `Permission denied. Please grant Full Disk Access to "${nameInPrivacySettings()}" in System Settings.`
          : `Failed to parse Apple Mail profile: ${errorMessage(error)}`,
      )
    }
    return result
  },
}

/** Fills the result step by step, so that what was read before a failure stands. */
function readProfile(profilePath: string, result: ProfileScanResult): void {
  // `warnings` is the result's own array, so what the helpers push through `scan` reaches the
  // caller.
  const scan = { home: homedir(), warnings: result.warnings }
  const systemAccounts = accountsOutsideMailData(profilePath, scan)
  let mailData: string
  // An empty list is truthy, so a newer profile without accounts stays on this branch.
  if (systemAccounts) {
    result.accounts = systemAccounts
    const version = newestVersionFolder(mailFolderOf(scan.home))
    if (!version) return
    mailData = join(version, 'MailData')
  } else {
    mailData = findMailData(profilePath)
    const path = join(mailData, ACCOUNT_LIST)
    if (existsSync(path)) result.accounts = accountsOfAccountList(plistAt(path, scan))
    else result.warnings.push('Accounts.plist not found - no accounts to import')
  }
  result.rules = parseRules(mailData, result.accounts, scan)
  // A failure here costs only the signatures, whereas one in `parseRules` leaves the function and
  // skips this step.
  try {
    result.signatures = parseSignatures(join(mailData, 'Signatures'), result.accounts, scan)
  } catch (error) {
    result.warnings.push(`Could not parse signatures: ${errorMessage(error)}`)
  }
}

/** On newer systems the profile is Mail's preferences or the system's account folder. Undefined for any other. */
function accountsOutsideMailData(profilePath: string, scan: AppleMailScan): ParsedAccount[] | undefined {
  if (resolve(profilePath) === dirname(accountsDatabaseOf(scan.home))) return parseInternetAccounts(scan)
  if (!profilePath.includes(join('Containers', 'com.apple.mail'))) return undefined
  const preferences = join(profilePath, 'com.apple.mail.plist')
  return existsSync(preferences) ? parseContainerPreferences(preferences, scan) : []
}

function findMailData(profilePath: string): string {
  if (profilePath.endsWith('MailData')) return profilePath
  // A folder that cannot be listed may still hold the files themselves.
  const version = orElse(() => newestVersionFolder(profilePath), undefined)
  // The version folder goes first. Without one, both candidates are the same path. If neither
  // holds the account list, the profile folder itself is returned and the caller looks for the
  // files directly in it.
  const candidates = [version ?? profilePath, profilePath].map(folder => join(folder, 'MailData'))
  return candidates.find(folder => existsSync(join(folder, ACCOUNT_LIST))) ?? profilePath
}
