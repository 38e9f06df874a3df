import { parseMimeParams } from '#main/mime/raw/MimeRaw.ts'
import { parseHeadersBuffer } from './headerValues.ts'
import { mailPreview } from './MailPreviewText.ts'
import { decodeBodyPart } from './partDecoding.ts'

const MAX_SOURCE_SCAN_BYTES = 64 * 1024
const MAX_MIME_DEPTH = 8

type TextsByType = Map<string, string>

/** The preview of a message that is not parsed yet, or cannot be, from its first bytes; '' when they hold no text. */
export function previewFromSource(raw: Buffer | string | null | undefined): string {
  if (!raw) return ''
  const bytes = typeof raw === 'string' ? Buffer.from(raw.slice(0, MAX_SOURCE_SCAN_BYTES)) : raw
  try {
    const found: TextsByType = new Map()
    collectTextParts(bytes.toString('latin1', 0, MAX_SOURCE_SCAN_BYTES), 0, found)
    return mailPreview({ html: found.get('text/html'), text: found.get('text/plain') })
  } catch (error) {
    console.error('previewFromSource error:', error)
    return ''
  }
}

/** `part` has one character for each byte. */
function collectTextParts(part: string, depth: number, found: TextsByType): void {
  const separator = /^\r?\n|\r?\n\r?\n/.exec(part)
  if (!separator) return
  const headers = parseHeadersBuffer(Buffer.from(part.slice(0, separator.index), 'latin1'))
  const body = part.slice(separator.index + separator[0].length)
  const header = (name: string, absent = '') =>
    parseMimeParams(headers.find(({ key }) => key.toLowerCase() === name)?.value ?? absent)

  const { value: type, params } = header('content-type', 'text/plain')
  if (type.startsWith('multipart/')) {
    if (!params.boundary || depth >= MAX_MIME_DEPTH) return
    for (const child of multipartParts(body, params.boundary)) collectTextParts(child, depth + 1, found)
  } else if (type === 'text/html' || type === 'text/plain') {
    if (found.has(type) || header('content-disposition').value === 'attachment') return
    const encoding = header('content-transfer-encoding').value
    found.set(type, decodeBodyPart(Buffer.from(body, 'latin1'), params.charset, encoding))
  }
}

/** A last part that was cut off counts as far as it was read. */
function multipartParts(body: string, boundary: string): string[] {
  const parts: string[] = []
  for (const piece of `\n${body}`.split(`\n--${boundary}`).slice(1)) {
    if (piece.startsWith('--')) break
    if (/^(?:\s|$)/.test(piece)) parts.push(piece.replace(/^[ \t]*\r?\n?/, ''))
    // The line of a longer boundary that begins like this one.
    else if (parts.length > 0) parts[parts.length - 1] += `\n--${boundary}${piece}`
  }
  return parts
}
