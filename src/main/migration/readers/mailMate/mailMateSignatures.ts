/*
 * Reads the signatures and ties each to the accounts and aliases whose address matches its glob.
 * The accounts must have been read before, since their addresses are what the globs are tested
 * against. Signatures are taken in file order, and that order decides which one becomes the
 * default for an address.
 */
import { matchesGlob } from 'node:path'
import type { ParsedAccount, ParsedSignature } from '../../importModel.ts'
import { fallbackSignatureName, plainTextSignatureToHtml } from '../../SignatureText.ts'
import { text, verbatim } from '../values.ts'
import { entries, isTrue } from './mailMateValues.ts'

/** The first signature offered for an address becomes its default. One offered for all belongs to none. */
export function readMailMateSignatures(file: unknown, accounts: ParsedAccount[]): ParsedSignature[] {
  const addresses = accounts
    .flatMap(account => [account, ...(account.aliases ?? [])])
    .map(({ email }) => email)
  const claimed = new Set<string>()
  const byKey = new Map<string, ParsedSignature>()
  for (const { uuid, name, string, html, htmlEnabled, addressGlob } of entries(file, 'signatures')) {
    // The HTML counts only when it is enabled and not empty; otherwise the plain text is
    // converted.
    const contentHtml = (isTrue(htmlEnabled) && text(html)) || plainTextSignatureToHtml(verbatim(string))
    const position = byKey.size + 1
    const key = text(uuid) || String(position)
    // An empty signature is skipped before it can claim an address, and so is a repeated key.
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

/** Knows "*", "?" and "{this, that}". */
export function mailMateGlobMatches(glob: string, address: string): boolean {
  // Node.js takes the braces around a single address for a part of it.
  const pattern = glob.replace(/\s/g, '').replace(/\{([^{},]*)\}/g, '$1')
  // Both sides are lowered, so capitals in the glob or address make no difference.
  return matchesGlob(address.toLowerCase(), pattern.toLowerCase())
}
