import { isPasswordStore, plainTextSignatureToHtml, signatureFileKind } from '../../SignatureText.ts'
import { orWarning, readText } from '../profileFiles.ts'

export const MAX_SIGNATURE_TEXT_BYTES = 1024 * 1024

/** Empty for a blank signature. */
export const signatureHtml = (content: string, isHtml: boolean) =>
  isHtml ? content.trim() : plainTextSignatureToHtml(content)

/** The HTML of a file that the user chose as a signature. Empty for a picture, a password store and a file without text. */
export function signatureFileHtml(path: string, warnings: string[]): string {
  const kind = signatureFileKind(path)
  if (kind === 'image' || isPasswordStore(path)) return ''
  return signatureHtml(
    orWarning(warnings, path, () => readText(path, MAX_SIGNATURE_TEXT_BYTES)) ?? '',
    kind === 'html',
  )
}

export function defaultFor(accounts: { email: string }[]) {
  return (
    accounts.length > 0 && { associatedAccounts: accounts.map(({ email }) => ({ email, useForNew: true })) }
  )
}
