import { existsSync, realpathSync } from 'node:fs'
import { basename, extname, sep } from 'node:path'
import { t } from '#main/i18n/mainI18n.ts'
import { escapeHtml } from '#main/mime/shared/PlainTextToHtml.ts'

const PASSWORD_STORE = /^(logins(-backup)?\.json|key\d*\.db|signons.*|passwordstorerc|.*\.(kwl|keyring))$/i

/** Empty for a text of white space only. */
export function plainTextSignatureToHtml(text: string): string {
  const lines = text.replace(/\r\n?/g, '\n').trimEnd()
  return lines && `<p>${escapeHtml(lines).replaceAll('\n', '<br>')}</p>`
}

/** By the name alone: a text signature may hold an address in angle brackets. */
export function signatureFileKind(filePath: string): 'html' | 'image' | 'text' {
  const extension = extname(filePath).toLowerCase()
  if (/^\.html?$/.test(extension)) return 'html'
  return /^\.(png|jpe?g|gif|bmp|webp|svg|ico|tiff?)$/.test(extension) ? 'image' : 'text'
}

/** A signature file may lie anywhere, but what it holds is sent to others: it must never be a store of secrets. */
export function isPasswordStore(filePath: string): boolean {
  return existsSync(filePath) && PASSWORD_STORE.test(basename(realpathSync(filePath)))
}

/** The path to show when a signature file lies outside the profile that names it, also through a link. */
export function fileOutside(profilePath: string, filePath: string): { outsideFile?: string } {
  const target = realpathSync(filePath)
  return target.startsWith(realpathSync(profilePath) + sep) ? {} : { outsideFile: target }
}

export function fallbackSignatureName(n: number | string): string {
  return t('migrationImport.signatureFallbackName', { n: String(n).trim() || '1' })
}
