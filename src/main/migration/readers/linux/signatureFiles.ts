import {
  isPasswordStore,
  plainTextSignatureToHtml,
  signatureFileKind,
  withPicturesInside,
} from '../../SignatureText.ts'
import { orWarning, readText } from '../profileFiles.ts'

export const MAX_SIGNATURE_TEXT_BYTES = 1024 * 1024

interface SignatureContent {
  /** Empty for a blank signature. */
  contentHtml: string
  /** Those whose pictures are in it now. */
  pictures: string[]
}

/** HTML out of a file names its pictures from there. */
export function signatureContent(content: string, isHtml: boolean, file?: string): SignatureContent {
  if (!isHtml) return { contentHtml: plainTextSignatureToHtml(content), pictures: [] }
  const { html, files } = withPicturesInside(content.trim(), file)
  return { contentHtml: html, pictures: files }
}

/** For a file that the user chose as a signature. Blank for a picture and a password store. */
export function signatureOfFile(path: string, warnings: string[]): SignatureContent {
  const kind = signatureFileKind(path)
  const isText = kind !== 'image' && !isPasswordStore(path)
  const content = isText && orWarning(warnings, path, () => readText(path, MAX_SIGNATURE_TEXT_BYTES))
  return signatureContent(content || '', kind === 'html', path)
}

export function defaultFor(accounts: { email: string }[]) {
  return (
    accounts.length > 0 && { associatedAccounts: accounts.map(({ email }) => ({ email, useForNew: true })) }
  )
}
