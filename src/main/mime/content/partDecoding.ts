import {
  decodeUndeclared,
  decodeWithCharset,
  isSurelyUtf8,
  normalizeCharsetLabel,
  readAsWindows1252,
  UTF8_LABELS,
} from '#main/foundation/charsets.ts'
import { likelyCharset } from '#main/foundation/likelyCharset.ts'
import { decodeBytes } from '../raw/MimeRaw.ts'

const RAW_MIME_MIN_CHARS = 50
const RAW_MIME_SCAN_CHARS = 1_000

/** Scripts declare the charset of their country, whatever they write. */
const OF_ONE_BYTE = /^(?:iso8859\d+|latin\d|windows125\d|cp125\d)$/
const LATIN2 = /^(?:iso88592|latin2)$/
/** Letters that only the form of Windows has there. */
const LETTERS_OF_WINDOWS = /[\x8a\x8c-\x8f\x9a\x9c-\x9f]/

const warnedLabels = new Set<string>()

/** The text of one part, transfer-encoded as it was sent; `encoding` is in lower case. Never throws. */
export function decodeBodyPart(
  bytes: Uint8Array | null | undefined,
  charset?: string | null,
  encoding?: string | null,
): string {
  if (!bytes?.length) return ''
  // With a byte order mark, the first line would not be the one that it looks like.
  return decodeText(decodeBytes(encoding ?? null, bytes, { isText: true }), charset).replace(/^\ufeff/, '')
}

/** A charset that is unknown or not declared is taken from the text itself. */
function decodeText(bytes: Buffer, charset: string | null | undefined): string {
  const label = normalizeCharsetLabel(charset)
  if (!charset || UTF8_LABELS.has(label)) return decodeUndeclared(bytes, null, likelyCharset)
  const fallback = 'reading it as undeclared (further occurrences suppressed)'
  try {
    const text = decodeDeclared(bytes, charset, label)
    if (text !== null) return text
    warnOnce(label, `[Charset] Unknown charset "${charset}" — ${fallback}`)
  } catch (error) {
    warnOnce(`error:${label}`, `[Charset] Decode failed for "${charset}" — ${fallback}:`, error)
  }
  return decodeUndeclared(bytes, null, likelyCharset)
}

function decodeDeclared(bytes: Buffer, charset: string, label: string): string | null {
  if (OF_ONE_BYTE.test(label) && isSurelyUtf8(bytes)) return bytes.toString()
  const isOfWindows = LATIN2.test(label) && LETTERS_OF_WINDOWS.test(bytes.toString('latin1'))
  const text = decodeWithCharset(bytes, isOfWindows ? 'windows-1250' : charset)
  if (!label.startsWith('iso8859')) return text
  // Nobody writes the control characters that stand there, but quotes, dashes and the euro sign of Windows.
  return text?.replace(/[\x80-\x9f]/g, sign => readAsWindows1252(Buffer.from(sign, 'latin1'))) ?? null
}

function warnOnce(key: string, ...message: unknown[]): void {
  if (warnedLabels.has(key)) return
  warnedLabels.add(key)
  console.warn(...message)
}

/** Some servers answer the fetch of a section with its whole container, boundaries and headers included. */
export function looksLikeRawMimeContent(text: string): boolean {
  if (text.length < RAW_MIME_MIN_CHARS) return false
  const start = text.slice(0, RAW_MIME_SCAN_CHARS)
  const boundary = start.search(/^--\S/m)
  return boundary >= 0 && /Content-Type:\s/.test(start.slice(boundary))
}
