import { isUtf8 } from 'node:buffer'
import { decodeBytes } from '../raw/MimeRaw.ts'
import { decodeWithCharset, normalizeCharsetLabel, UTF8_LABELS } from './CharsetLabels.ts'

const RAW_MIME_MIN_CHARS = 50
const RAW_MIME_SCAN_CHARS = 1_000
const META_SCAN_BYTES = 4_096
/** In the head of an HTML text, in either form. */
const META_CHARSET = /<meta\b[^>]{0,200}\bcharset\s*=\s*["']?\s*([\w.:-]+)/i

const warnedLabels = new Set<string>()

/** The text of one part, transfer-encoded as it was sent; `encoding` is in lower case. Never throws. */
export function decodeBodyPart(
  bytes: Uint8Array | null | undefined,
  charset?: string | null,
  encoding?: string | null,
): string {
  return bytes?.length ? decodeText(decodeBytes(encoding ?? null, bytes), charset) : ''
}

/** A charset that is unknown or not declared is taken from the text itself. */
function decodeText(bytes: Buffer, charset: string | null | undefined): string {
  const label = normalizeCharsetLabel(charset)
  if (!charset || UTF8_LABELS.has(label)) return decodeUndeclared(bytes)
  const fallback = 'reading it as undeclared (further occurrences suppressed)'
  try {
    const text = decodeWithCharset(bytes, charset)
    if (text !== null) return text
    warnOnce(label, `[Charset] Unknown charset "${charset}" — ${fallback}`)
  } catch (error) {
    warnOnce(`error:${label}`, `[Charset] Decode failed for "${charset}" — ${fallback}:`, error)
  }
  return decodeUndeclared(bytes)
}

/**
 * As UTF-8, unless the text says otherwise about itself or most of what is not ASCII would be lost. Senders that
 * declare nothing, or UTF-8 by mistake, mostly write windows-1252. `likely` is the charset of what stands around it.
 */
export function decodeUndeclared(bytes: Buffer, likely?: string | null): string {
  if (bytes.includes('\x1b$'))
    return (
      decodeWithCharset(bytes, bytes.includes('\x1b$)C') ? 'iso-2022-kr' : 'iso-2022-jp') ?? bytes.toString()
    )
  if (isUtf8(bytes)) return bytes.toString()
  const asAround = likely && decodeWithCharset(bytes, likely)
  if (asAround && !asAround.includes('\ufffd')) return asAround
  const own = META_CHARSET.exec(bytes.toString('latin1', 0, META_SCAN_BYTES))?.[1]
  if (own && !UTF8_LABELS.has(normalizeCharsetLabel(own))) {
    const text = decodeWithCharset(bytes, own)
    if (text !== null) return text
  }
  const text = bytes.toString()
  let [lost, read] = [0, 0]
  for (const [char] of text.matchAll(/[^\0-\x7f]/gu)) char === '\ufffd' ? lost++ : read++
  return lost > read ? (decodeWithCharset(bytes, 'windows-1252') ?? text) : text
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
