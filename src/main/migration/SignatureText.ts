import { existsSync, realpathSync } from 'node:fs'
import { basename, extname, sep } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { imageFormatFromBytes } from '#main/attachments/pictures/ImageFormat.ts'
import { readBoundedFileSync } from '#main/foundation/boundedFile.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { escapeHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { orElse } from './detection/fileProbes.ts'
import { MAX_SIGNATURE_BYTES, orWarning, readText } from './readers/profileFiles.ts'

const PASSWORD_STORE = /^(logins(-backup)?\.json|key\d*\.db|signons.*|passwordstorerc|.*\.(kwl|keyring))$/i

const PICTURE = /(<img\s(?:[^<>]*?\s)?src\s*=\s*["'])([^<>"']+)(["'])/gi
const MAX_PICTURE_BYTES = 2 * 1024 * 1024

interface SignatureContent {
  /** Empty for a blank signature. */
  contentHtml: string
  /** The files whose pictures are in it now. */
  pictures: string[]
}

/** HTML out of a file names its pictures from there. */
export function signatureContent(content: string, isHtml: boolean, file?: string): SignatureContent {
  return isHtml
    ? withPicturesInside(content.trim(), file)
    : { contentHtml: plainTextSignatureToHtml(content), pictures: [] }
}

/** For a file that the user chose as a signature. Blank for a picture and a password store. */
export function signatureOfFile(path: string, warnings: string[]): SignatureContent {
  const kind = signatureFileKind(path)
  const isText = kind !== 'image' && !isPasswordStore(path)
  const content = isText && orWarning(warnings, path, () => readText(path, MAX_SIGNATURE_BYTES))
  return signatureContent(content || '', kind === 'html', path)
}

/** Empty for a text of white space only. */
export function plainTextSignatureToHtml(text: string): string {
  const lines = text.replace(/\r\n?/g, '\n').trimEnd()
  return lines && `<p>${escapeHtml(lines).replaceAll('\n', '<br>')}</p>`
}

/** By the name alone: a text signature may hold an address in angle brackets. */
function signatureFileKind(filePath: string): 'html' | 'image' | 'text' {
  const extension = extname(filePath).toLowerCase()
  if (/^\.html?$/.test(extension)) return 'html'
  return /^\.(png|jpe?g|gif|bmp|webp|svg|ico|tiff?)$/.test(extension) ? 'image' : 'text'
}

/** Here a signature holds its pictures in its text, and those in files elsewhere would be missing. */
function withPicturesInside(html: string, signatureFile?: string): SignatureContent {
  const pictures: string[] = []
  const contentHtml = html.replace(PICTURE, (whole, start: string, source: string, end: string) => {
    const picture = orElse(() => pictureAt(source, signatureFile), undefined)
    if (!picture) return whole
    pictures.push(picture.path)
    return start + picture.dataUrl + end
  })
  return { contentHtml, pictures }
}

function pictureAt(source: string, signatureFile?: string) {
  const url = URL.parse(source.replaceAll('&amp;', '&'), signatureFile && pathToFileURL(signatureFile).href)
  // With a host it is a file on another computer, which would be told who the user is.
  if (url?.protocol !== 'file:' || url.host) return undefined
  const path = fileURLToPath(url)
  const bytes = readBoundedFileSync(path, MAX_PICTURE_BYTES)
  const format = imageFormatFromBytes(bytes)
  return format && { path, dataUrl: `data:${format.mime};base64,${bytes.toString('base64')}` }
}

/** A signature file may lie anywhere, but what it holds is sent to others: it must never be a store of secrets. */
function isPasswordStore(filePath: string): boolean {
  return existsSync(filePath) && PASSWORD_STORE.test(basename(realpathSync(filePath)))
}

/** The path to show when a signature file lies outside the profile that names it, also through a link. */
function fileOutside(profilePath: string, filePath: string): { outsideFile?: string } {
  const target = realpathSync(filePath)
  return target.startsWith(realpathSync(profilePath) + sep) ? {} : { outsideFile: target }
}

/** The first of the files that a signature was made of to lie outside the profile. */
export function firstOutside(profilePath: string, files: string[]): { outsideFile?: string } {
  return files.map(file => fileOutside(profilePath, file)).find(({ outsideFile }) => outsideFile) ?? {}
}

export function fallbackSignatureName(n: number | string): string {
  return t('migrationImport.signatureFallbackName', { n: String(n).trim() || '1' })
}
