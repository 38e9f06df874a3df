// KMail has no folder of its own: its profile is the folder of KDE's settings.
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import type { ParsedRule, ParsedSignature, ProfileReader } from '../../../importModel.ts'
import { fallbackSignatureName, signatureContent, signatureOfFile } from '../../../SignatureText.ts'
import { defaultFor } from '../../accountParts.ts'
import { keyFileString } from '../../formats/KeyFile.ts'
import { emptyScan, scanStep } from '../../scanSteps.ts'
import { kmailFolderLookup } from './akonadiFolders.ts'
import { readKMailFilters } from './KMailFilters.ts'
import { type Group, isTrue, readSettings, text } from './kconfig.ts'
import { type KMailAccount, readAccountsWithIdentity } from './kmailAccounts.ts'

export const kmailParser: ProfileReader = {
  async parseProfile(profilePath) {
    const result = emptyScan()
    // Shared by the three steps: the first fills it and the other two read it, so the accounts
    // must come first. The empty start gives those two something to read even if nothing was
    // assigned.
    let found: ReturnType<typeof readAccountsWithIdentity> = { identities: [], accounts: [] }
    scanStep(result, 'accounts', () => {
      found = readAccountsWithIdentity(profilePath)
      return found.accounts.map(({ account }) => account)
    })
    scanStep(result, 'signatures', () => readSignatures(found.identities, found.accounts, result.warnings))
    scanStep(result, 'rules', () => readRules(profilePath, found.accounts))
    return result
  },
}

function readSignatures(
  identities: Group[],
  accounts: KMailAccount[],
  warnings: string[],
): ParsedSignature[] {
  return identities
    .filter(identity => isTrue(identity, 'Signature Enabled'))
    .flatMap((identity, index) => {
      // The index counts enabled identities, including one whose text turns out empty, so the
      // numbers in fallback ids and names can have gaps.
      const signature = signatureOf(identity, warnings)
      if (!signature.contentHtml) return []
      // ownIdentity is compared by reference, so identities and accounts have to come from the
      // same readAccountsWithIdentity call.
      return {
        sourceClient: 'kmail',
        id: `kmail-signature-${text(identity, 'uoid') || index + 1}`,
        name: text(identity, 'Identity') || fallbackSignatureName(index + 1),
        ...signature,
        ...defaultFor(
          accounts.filter(({ ownIdentity }) => ownIdentity === identity).map(({ account }) => account),
        ),
      }
    })
}

/**
 * Empty for the third type, the output of a command. KDE's settings lie beside those of everything else,
 * so no file counts as a part of the profile.
 */
function signatureOf(
  identity: Group,
  warnings: string[],
): Pick<ParsedSignature, 'contentHtml' | 'outsideFile'> {
  const type = text(identity, 'Signature Type').toLowerCase() || 'inline'
  if (type === 'inline') {
    const inline = keyFileString(identity?.get('Inline Signature'))
    // Its pictures are files of this folder.
    const folder = text(identity, 'Image Location')
    const { contentHtml, pictures } = signatureContent(
      inline,
      isTrue(identity, 'Inlined Html'),
      isAbsolute(folder) ? join(folder, 'signature.html') : undefined,
    )
    // The result has room for one file, so further pictures are not reported.
    return { contentHtml, ...(pictures[0] && { outsideFile: pictures[0] }) }
  }
  const file = text(identity, 'Signature File')
  // "~/bob.html" becomes bob.html in the home folder. Other relative paths, and ~ followed by a
  // user name, are refused by the next line, as they would otherwise depend on the working
  // directory.
  const path = file.startsWith('~/') ? join(homedir(), file.slice(2)) : file
  if (type !== 'file' || !isAbsolute(path)) return { contentHtml: '' }
  return { contentHtml: signatureOfFile(path, warnings).contentHtml, outsideFile: path }
}

function readRules(profilePath: string, accounts: KMailAccount[]): ParsedRule[] {
  const filters = readSettings(join(profilePath, 'akonadi_mailfilter_agentrc'))
  // Without a group in the settings there is nothing to map, so the folder lookup is not set up.
  if (filters.size === 0) return []
  // Accounts are keyed by resource because a filter's accounts-set and the folder lookup both name
  // resources.
  return readKMailFilters(filters, {
    accounts: new Map(accounts.map(({ resource, account }) => [resource, account])),
    folder: kmailFolderLookup(profilePath),
  })
}
