/*
 * Fills a scan result from the profile folder of Outlook for macOS. Accounts come from identifiers
 * in the preferences and from a database table, merged by address; signatures and categories come
 * from files below Data. A file that fails to read becomes a warning and the rest go on. The
 * decoding of those files is left to outlookFiles.ts.
 */
import { existsSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { errorMessage } from '#main/foundation/failures.ts'
import { namesIn, orElse } from '../../detection/fileProbes.ts'
import type { ParsedAccount, ProfileScanResult } from '../../importModel.ts'
import { addressOnly } from '../accountParts.ts'
import { allRows, readDatabase } from '../formats/foreignDatabase.ts'
import { readPlist } from '../formats/plist/PlistReader.ts'
import { MAX_SIGNATURE_BYTES, readFileInside } from '../profileFiles.ts'
import { MICROSOFT_ADDRESS_DOMAINS } from '../providers.ts'
import { dictionary, domainOf, list, text, uniqueByAddress } from '../values.ts'
import { parseHtmlSignature, parseOlk15Category, parseOlk15Signature } from './outlookFiles.ts'
import { microsoftAccount, warn } from './outlookScan.ts'

/**
 * Shared by both account sources, so an address gets the same form of id from either.
 */
const EXCHANGE_ID_PREFIX = 'outlook-exchange-'

export function parseProfileMacOS(profilePath: string, result: ProfileScanResult): void {
  const unreadable = (path: string, reason: string) =>
    warn(result, 'outlook-file-unreadable', `Failed to read ${basename(path)}: ${reason}`)

  // Files go through readFileInside with the profile as its boundary and a size limit. A parser
  // that returns undefined drops its file without a warning; one that throws causes a warning.
  function readEach<T>(paths: string[], parse: (fileName: string, bytes: Buffer) => T | undefined): T[] {
    return paths.flatMap(path => {
      try {
        return parse(basename(path), readFileInside(profilePath, path, MAX_SIGNATURE_BYTES)) ?? []
      } catch (error) {
        unreadable(path, errorMessage(error))
        return []
      }
    })
  }

  const preferencesPath = join(profilePath, 'ProfilePreferences.plist')
  // A missing file gives an empty object and no warning, while null means that the file is there
  // but is not a property list.
  const preferences = existsSync(preferencesPath) ? readPlist(preferencesPath) : {}
  if (preferences === null) unreadable(preferencesPath, 'not a property list')
  // The preferences come first, and for an address found in both sources their entry is the one
  // kept.
  result.accounts = uniqueByAddress([
    ...list(dictionary(preferences).SortedAccounts).flatMap(id => parseAccountIdentifier(text(id)) ?? []),
    ...parseAccountsFromSQLite(join(profilePath, 'Data', 'Outlook.sqlite')),
  ])

  const signatures = join(profilePath, 'Data', 'Signatures')
  // HTML signatures are taken from the top folder alone, unlike the .olk15Signature files, which
  // are searched for at any depth.
  const htmlFiles = namesIn(signatures).filter(name => /\.html?$/.test(name))
  result.signatures = [
    ...readEach(findFilesRecursive(signatures, '.olk15Signature'), parseOlk15Signature),
    ...readEach(
      htmlFiles.map(name => join(signatures, name)),
      parseHtmlSignature,
    ),
  ]
  const categories = join(profilePath, 'Data', 'Categories')
  result.tags = readEach(findFilesRecursive(categories, '.olk15Category'), parseOlk15Category)

  if (result.accounts.length) return
  warn(
    result,
    'outlook-cloud-only-accounts',
    'No importable accounts found. POP accounts cannot be imported. Signatures and categories can still be imported.',
  )
}

/** "address_type_Direct" is all that Outlook keeps on the computer; the servers are in Microsoft's cloud. */
function parseAccountIdentifier(identifier: string): ParsedAccount | undefined {
  // Read from the end, because the address may itself hold underscores: 'ann_lee' splits in two
  // and is joined again. With just two parts the address comes out empty and the identifier is
  // rejected.
  const parts = identifier.split('_')
  const type = parts.at(-2)
  const email = parts.slice(0, -2).join('_')
  if (!type || !email.includes('@')) return undefined
  // Stands before the POP check on purpose: an address in a Microsoft domain becomes a Microsoft
  // account even when its type is POP.
  if (type === 'Exchange' || type === 'Office365' || MICROSOFT_ADDRESS_DOMAINS.includes(domainOf(email))) {
    return microsoftAccount(EXCHANGE_ID_PREFIX, email)
  }
  if (/pop/i.test(type)) return undefined
  return { sourceClient: 'outlook', id: `outlook-imap-${email.toLowerCase()}`, ...addressOnly(email) }
}

/** Only older versions have this table, so its absence is no fault. */
function parseAccountsFromSQLite(path: string): ParsedAccount[] {
  const query = 'SELECT Account_Name AS name, Account_EmailAddress AS address FROM AccountsExchange'
  // A damaged database is passed over as quietly as an absent one. Rows without a usable address,
  // such as a null, are filtered out.
  return orElse(() => readDatabase(path, db => allRows(db, query)), [])
    .filter(({ address }) => text(address).includes('@'))
    .map(({ address, name }) => microsoftAccount(EXCHANGE_ID_PREFIX, text(address), text(name)))
}

/** Does not follow links to folders. */
function findFilesRecursive(folder: string, extension: string): string[] {
  // A folder that is missing or cannot be listed counts as empty.
  return orElse(() => readdirSync(folder, { withFileTypes: true }), []).flatMap(entry => {
    const path = join(folder, entry.name)
    // A link is not reported as a directory, so it falls through to the extension check. One with
    // a matching name is still listed, and readFileInside decides about it.
    if (entry.isDirectory()) return findFilesRecursive(path, extension)
    return entry.name.endsWith(extension) ? path : []
  })
}
