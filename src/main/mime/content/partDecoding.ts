import {
  decodeUndeclared,
  decodeWithCharset,
  normalizeCharsetLabel,
  UTF8_LABELS,
} from '#main/foundation/charsets.ts'
import { likelyCharset } from '#main/foundation/likelyCharset.ts'
import { decodeBytes } from '../raw/MimeRaw.ts'

const RAW_MIME_MIN_CHARS = 50
const RAW_MIME_SCAN_CHARS = 1_000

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
    const text = decodeWithCharset(bytes, charset)
    if (text !== null) return text
    warnOnce(label, `[Charset] Unknown charset "${charset}" — ${fallback}`)
  } catch (error) {
    warnOnce(`error:${label}`, `[Charset] Decode failed for "${charset}" — ${fallback}:`, error)
  }
  return decodeUndeclared(bytes, null, likelyCharset)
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
