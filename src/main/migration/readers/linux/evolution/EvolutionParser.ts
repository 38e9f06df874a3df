/*
 * Reads an Evolution profile folder into one scan result. The key files come first, because
 * accounts and signatures are both built from them, and the rules in turn need the accounts. Tags
 * come last, from the same rule elements as the filters. Unreadable sources and signatures add to
 * the shared warnings list while the rest of the scan goes on.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { XmlElement } from '#main/foundation/xml.ts'
import type { ParsedSignature, ProfileReader } from '../../../importModel.ts'
import { fallbackSignatureName, firstOutside, signatureContent } from '../../../SignatureText.ts'
import { defaultFor } from '../../accountParts.ts'
import { keyFileValue } from '../../formats/KeyFile.ts'
import { isPlainName, MAX_SIGNATURE_BYTES, orWarning, readFileInside, readText } from '../../profileFiles.ts'
import { emptyScan, scanStep } from '../../scanSteps.ts'
import { readEvolutionFilters, readEvolutionTags, ruleElements } from './EvolutionFilters.ts'
import {
  type AccountsByUid,
  identityOf,
  readEvolutionAccounts,
  readEvolutionSources,
  type Sources,
} from './evolutionSources.ts'

const MAX_FILTER_BYTES = 32 * 1024 * 1024

export const evolutionParser: ProfileReader = {
  async parseProfile(profilePath) {
    const result = emptyScan()
    const sources = readEvolutionSources(profilePath, result.warnings)
    const accounts = readEvolutionAccounts(sources)
    result.accounts = [...accounts.values()]
    result.signatures = readSignatures(profilePath, sources, accounts, result.warnings)
    // Declared outside the step because the tags need the elements too. If parsing throws, the
    // list stays empty and so do the tags.
    let filters: XmlElement[] = []
    scanStep(result, 'rules', () => {
      filters = ruleElements(readText(join(profilePath, 'mail', 'filters.xml'), MAX_FILTER_BYTES) ?? '')
      return readEvolutionFilters(filters, accounts)
    })
    result.tags = readEvolutionTags(filters)
    return result
  },
}

function readSignatures(
  profilePath: string,
  sources: Sources,
  accounts: AccountsByUid,
  warnings: string[],
): ParsedSignature[] {
  // Groups the accounts by the signature their identity names, so one signature can be the default
  // of several accounts.
  const users = Map.groupBy(accounts, ([uid]) =>
    keyFileValue(identityOf(sources, uid), 'Mail Identity', 'SignatureUid'),
  )
  // The index follows the sorted list before any signature is skipped, so a fallback name's number
  // reflects that position and the numbers may have gaps.
  return evolutionSignatureSources(sources).flatMap(({ uid, name, mimeType }, index) => {
    const path = join(profilePath, 'signatures', uid)
    // The other kind is a script that prints the signature.
    if (!mimeType.startsWith('text/') || !isPlainName(uid) || !existsSync(path)) return []
    // A failed read leaves a warning and no content. The empty text then gives no HTML, and the
    // signature is dropped below.
    const content = orWarning(warnings, `signatures/${uid}`, () =>
      readFileInside(profilePath, path, MAX_SIGNATURE_BYTES),
    )
    const { contentHtml, pictures } = signatureContent(
      content?.toString() ?? '',
      mimeType === 'text/html',
      path,
    )
    if (!contentHtml) return []
    return {
      sourceClient: 'evolution',
      id: `evolution-signature-${uid}`,
      name: name || fallbackSignatureName(index + 1),
      contentHtml,
      ...firstOutside(profilePath, pictures),
      ...defaultFor(users.get(uid)?.map(([, account]) => account) ?? []),
    }
  })
}

/**
 * Sorted by name and then by uid, so the order does not depend on how the folder was listed. A
 * missing MIME type counts as plain text.
 */
function evolutionSignatureSources(sources: Sources) {
  return [...sources]
    .filter(([, source]) => source.has('Mail Signature'))
    .map(([uid, source]) => ({
      uid,
      name: keyFileValue(source, 'Data Source', 'DisplayName'),
      mimeType: keyFileValue(source, 'Mail Signature', 'MimeType').toLowerCase() || 'text/plain',
    }))
    .sort((a, b) => ((a.name === b.name ? a.uid < b.uid : a.name < b.name) ? -1 : 1))
}
