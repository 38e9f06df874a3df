/*
 * Turns a Claws Mail profile folder into one scan result. The accounts come first and are kept
 * aside, because signatures and rules both look up their owners in them. Signatures are grouped by
 * file, and tags are read on their own.
 */
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { NO_COLOR, type ParsedSignature, type ParsedTag, type ProfileReader } from '../../../importModel.ts'
import { fallbackSignatureName, firstOutside, signatureOfFile } from '../../../SignatureText.ts'
import { readText } from '../../profileFiles.ts'
import { emptyScan, scanStep } from '../../scanSteps.ts'
import { uniqueBy } from '../../values.ts'
import { readClawsRules } from './ClawsMailRules.ts'
import { type ClawsAccount, readClawsAccounts } from './clawsAccounts.ts'

/** The other kind is the output of a command. */
const SIGNATURE_IN_FILE = '0'

export const clawsMailParser: ProfileReader = {
  async parseProfile(profilePath) {
    const result = emptyScan()
    // A file that gives no text is treated as empty, so its step simply finds nothing.
    const settings = (file: string) => readText(join(profilePath, file)) ?? ''
    // Filled by the first step and read by the signature and rule steps, so the order below
    // matters.
    let accounts: ClawsAccount[] = []
    scanStep(result, 'accounts', () => {
      accounts = readClawsAccounts(settings('accountrc'))
      return accounts.map(({ account }) => account)
    })
    scanStep(result, 'signatures', () => readSignatures(profilePath, accounts, result.warnings))
    scanStep(result, 'tags', () => readClawsTags(settings('tagsrc')))
    scanStep(result, 'rules', () => readClawsRules(settings('matcherrc'), accounts, result.warnings))
    return result
  },
}

/** One for each file, however many accounts name it. */
function readSignatures(
  profilePath: string,
  accounts: ClawsAccount[],
  warnings: string[],
): ParsedSignature[] {
  const signing = accounts.filter(
    ({ setting }) =>
      setting('signature_path') && (setting('signature_type') || SIGNATURE_IN_FILE) === SIGNATURE_IN_FILE,
  )
  // `~/x` becomes `./x` below the home folder, and other relative paths start there too. A tilde
  // before a name, as in `~bob/x`, is left alone. Grouping by the resolved path brings different
  // spellings of one file together.
  const files = Map.groupBy(signing, ({ setting }) =>
    resolve(homedir(), setting('signature_path').replace(/^~(?=\/|$)/, '.')),
  )
  return [...files].flatMap(([path, users], index) => {
    const { contentHtml, pictures } = signatureOfFile(path, warnings)
    // The index still counts this file, so the ids of later signatures can skip a number.
    if (!contentHtml) return []
    return {
      sourceClient: 'claws-mail',
      id: `claws-mail-signature-${index + 1}`,
      name: users.length === 1 ? users[0]!.account.email : fallbackSignatureName(index + 1),
      contentHtml,
      ...firstOutside(profilePath, [path, ...pictures]),
      associatedAccounts: users.map(({ account, setting }) => ({
        email: account.email,
        useForNew: setting('auto_signature') === '1',
      })),
    }
  })
}

function readClawsTags(tagsrc: string): ParsedTag[] {
  // Takes lines of a number, a tab and a name. Others, such as `max_id 3`, do not match.
  const tags = [...tagsrc.matchAll(/^(\d+)\t(.+)$/gm)].map(
    ([, number, name = '']): ParsedTag => ({
      sourceClient: 'claws-mail',
      id: `claws-mail-tag-${number}`,
      name: name.trim(),
      color: NO_COLOR,
      rawData: { colorUnknown: true },
    }),
  )
  // Names that differ only in case count as one tag.
  return uniqueBy(tags, ({ name }) => name.toLowerCase()).filter(({ name }) => name)
}
