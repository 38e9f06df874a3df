import type { ParsedAccount, ParsedSignature } from '../../importModel.ts'
import { fallbackSignatureName, plainTextSignatureToHtml } from '../../SignatureText.ts'
import { text, verbatim } from '../values.ts'
import { entries, isTrue } from './mailMateValues.ts'

const MAX_GLOB_LENGTH = 10_000

/** The first signature offered for an address becomes its default. One offered for all belongs to none. */
export function readMailMateSignatures(file: unknown, accounts: ParsedAccount[]): ParsedSignature[] {
  const addresses = accounts
    .flatMap(account => [account, ...(account.aliases ?? [])])
    .map(({ email }) => email)
  const claimed = new Set<string>()
  const byKey = new Map<string, ParsedSignature>()
  for (const { uuid, name, string, html, htmlEnabled, addressGlob } of entries(file, 'signatures')) {
    const contentHtml = (isTrue(htmlEnabled) && text(html)) || plainTextSignatureToHtml(verbatim(string))
    const position = byKey.size + 1
    const key = text(uuid) || String(position)
    if (!contentHtml || byKey.has(key)) continue
    const associatedAccounts = addresses
      .filter(email => mailMateGlobMatches(text(addressGlob), email))
      .map(email => ({ email, useForNew: !claimed.has(email.toLowerCase()) }))
    for (const { email } of associatedAccounts) claimed.add(email.toLowerCase())
    byKey.set(key, {
      sourceClient: 'mailmate',
      id: `mailmate-signature-${key}`,
      name: text(name) || fallbackSignatureName(position),
      contentHtml,
      ...(associatedAccounts.length > 0 && { associatedAccounts }),
    })
  }
  return [...byKey.values()]
}

/**
 * Knows "*", "?" and "{this, that}". It follows every position of the address that the glob can have reached,
 * because a regular expression with many stars could backtrack forever.
 */
export function mailMateGlobMatches(glob: string, address: string): boolean {
  if (glob.length > MAX_GLOB_LENGTH) return false
  const letters = [...address.toLowerCase()]
  const groups: { entered: boolean[]; left: boolean[] }[] = []
  const either = (a: boolean[], b: boolean[]) => a.map((isReached, at) => isReached || b[at] === true)
  let reached = [true, ...letters.map(() => false)]
  for (const char of glob.toLowerCase()) {
    const group = groups.at(-1)
    if (char === '{') groups.push({ entered: reached, left: [] })
    else if (group && char === '}') reached = either(reached, groups.pop()!.left)
    else if (group && char === ',') {
      group.left = either(reached, group.left)
      reached = group.entered
    } else if (char === '*') {
      const first = reached.indexOf(true)
      reached = reached.map((_, at) => first >= 0 && at >= first)
    } else if (!group || char.trim()) {
      reached = [false, ...letters.map((letter, at) => reached[at]! && (char === '?' || char === letter))]
    }
  }
  return !groups.length && reached.at(-1)!
}
