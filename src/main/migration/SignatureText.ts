import { extname } from 'node:path'
import { escapeHtml } from '#main/bodies/shared/PlainTextToHtml.ts'
import { t } from '#main/i18n/mainI18n.ts'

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

export function fallbackSignatureName(n: number | string): string {
  return t('migrationImport.signatureFallbackName', { n: String(n).trim() || '1' })
}
