// MailMate keeps its settings in property lists, written as text.
import { join } from 'node:path'
import { NO_COLOR, type ParsedTag, type ProfileReader } from '../../importModel.ts'
import { readPlistFile } from '../formats/plist/PlistReader.ts'
import { orWarning } from '../profileFiles.ts'
import { emptyScan, scanStep } from '../scanSteps.ts'
import { text, uniqueBy } from '../values.ts'
import type { TagKeyword } from './MailMateFilter.ts'
import { readMailMateRules } from './MailMateRules.ts'
import { mailMateAccountLookup, readMailMateAccounts, readSources, type Source } from './mailMateAccounts.ts'
import { readMailMateSignatures } from './mailMateSignatures.ts'
import { entries } from './mailMateValues.ts'

interface TagEntry {
  name: string
  /** Empty for a name without any character that a keyword can hold. */
  keyword: string
}

/**
 * Reads the files one after another into a shared result. Accounts come first, because signatures
 * are matched against them and rules need the sources.
 */
export const mailMateParser: ProfileReader = {
  async parseProfile(profilePath) {
    const result = emptyScan()
    /** A damaged file counts as absent. */
    const optional = (fileName: string) =>
      orWarning(result.warnings, fileName, () => readPlistFile(join(profilePath, fileName)))

    const submission = optional('Submission.plist')
    const identities = optional('Identities.plist')
    // Declared outside the step because the rules use it too. It stays empty when `Sources.plist`
    // cannot be read, so the rules are still read, only without known accounts.
    let sources: Source[] = []
    scanStep(result, 'accounts', () => {
      sources = readSources(readPlistFile(join(profilePath, 'Sources.plist')), identities)
      return readMailMateAccounts(sources, submission)
    })
    scanStep(result, 'signatures', () =>
      readMailMateSignatures(optional('Signatures.plist'), result.accounts),
    )
    const tags = readTagList(optional('Tags.plist'))
    // Only the visible list loses its duplicates. The lookup below gets the full list, so a filter
    // can still use the name of a tag that was dropped.
    result.tags = readMailMateTags(tags)
    const context = { accountOf: mailMateAccountLookup(sources), tagKeyword: mailMateTagKeyword(tags) }
    scanStep(result, 'rules', () => readMailMateRules(optional('Mailboxes.plist'), context))
    return result
  },
}

/** Unless the file names a keyword, it is the name without the characters that an IMAP atom cannot hold. */
function readTagList(file: unknown): TagEntry[] {
  return entries(file, 'tags').flatMap(({ displayName, serverKeyword }) => {
    const name = text(displayName)
    // `Zu tun` becomes `Zutun`. A name written wholly in Cyrillic leaves an empty keyword, and an
    // entry without a name is skipped.
    return name ? { name, keyword: text(serverKeyword) || name.replace(/[^!-~]|[(){%*"\\\]]/g, '') } : []
  })
}

function readMailMateTags(tags: TagEntry[]): ParsedTag[] {
  // Compares by name where the keyword is empty; otherwise all tags without a keyword would
  // collapse into one.
  return uniqueBy(tags, ({ name, keyword }) => (keyword || name).toLowerCase()).map(({ name, keyword }) => ({
    sourceClient: 'mailmate',
    id: `mailmate-tag-${keyword || name}`,
    name,
    color: NO_COLOR,
    rawData: { ...(keyword && { tagKey: keyword }), colorUnknown: true },
  }))
}

/**
 * A keyword is tried before a name, ignoring case, and the first entry in the file wins. With a
 * tag `Job` whose keyword is `$Work`, both `job` and `$work` give `$Work`. Unknown text, or a tag
 * with an empty keyword, returns what was written.
 */
function mailMateTagKeyword(tags: TagEntry[]): TagKeyword {
  const byKeyword = Map.groupBy(tags, ({ keyword }) => keyword.toLowerCase())
  const byName = Map.groupBy(tags, ({ name }) => name.toLowerCase())
  return written => {
    const wanted = written.trim().toLowerCase()
    return (byKeyword.get(wanted) ?? byName.get(wanted))?.[0]?.keyword || written
  }
}
