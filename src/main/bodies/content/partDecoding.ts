import { decodeWithCharset, normalizeCharsetLabel } from './CharsetLabels.ts'

const RAW_MIME_MIN_CHARS = 50
const RAW_MIME_SCAN_CHARS = 1_000

const warnedLabels = new Set<string>()

/** An "=" that begins neither a soft line break nor a byte stays as it is. */
export function decodeQuotedPrintable(bytes: Buffer): Buffer {
  const decoded = bytes
    .toString('latin1')
    .replace(/=(?:\r\n|\n\r?|([0-9a-f]{2}))/gi, (_, hex?: string) =>
      hex ? String.fromCharCode(Number.parseInt(hex, 16)) : '',
    )
  return Buffer.from(decoded, 'latin1')
}

/** `encoding` is in lower case; an unknown one leaves the bytes as they are. */
export function decodeTransferEncoding(bytes: Buffer, encoding?: string | null): Buffer {
  if (encoding === 'quoted-printable') return decodeQuotedPrintable(bytes)
  if (encoding !== 'base64') return bytes
  // Some senders pad every line, and the decoder would stop at the first padding.
  const runs = bytes.toString('latin1').split(/=+/)
  return Buffer.concat(runs.map(run => Buffer.from(run, 'base64')))
}

/** The text of one fetched part. Never throws: a charset that cannot be used reads as UTF-8. */
export function decodeBodyPart(
  bytes: Buffer | null | undefined,
  charset?: string | null,
  encoding?: string | null,
): string {
  if (!bytes?.length) return ''
  const decoded = decodeTransferEncoding(bytes, encoding)
  if (!charset) return decoded.toString('utf8')
  const label = normalizeCharsetLabel(charset)
  const fallback = 'falling back to utf-8 (further occurrences suppressed)'
  try {
    const text = decodeWithCharset(decoded, charset)
    if (text !== null) return text
    warnOnce(label, `[Charset] Unknown charset "${charset}" — ${fallback}`)
  } catch (error) {
    warnOnce(`error:${label}`, `[Charset] Decode failed for "${charset}" — ${fallback}:`, error)
  }
  return decoded.toString('utf8')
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
