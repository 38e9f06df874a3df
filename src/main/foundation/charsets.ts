import { isAscii, isUtf8 } from 'node:buffer'
import iconv from 'iconv-lite'

/** Read as windows-1252, as browsers do: senders who declare Latin-1 use its extra characters. */
const LATIN1_LABELS = new Set([
  'iso88591',
  'latin1',
  'l1',
  'csisolatin1',
  'isoir100',
  'cp819',
  'ibm819',
  '28591',
  'cp28591',
])
/** What programs declare out of habit, whatever they write. */
const HABITUAL_LABELS = new Set([...LATIN1_LABELS, 'windows1252', 'cp1252', 'iso885915', 'latin9'])
/** In a text of Latin-1, a capital with a sign behind it can pass for one letter of a rare script, as in "CAFÉ®". */
const SURELY_UTF8 = /[\u00a0-\u017f]|[\u0180-\u07ff]{2}|[\u0800-\ufffc\u{10000}-\u{10ffff}]/u
/** In UTF-8, with one character for each byte. */
const LAST_CHARACTER = /[\xc2-\xf4][\x80-\xbf]*$/
export const UTF8_LABELS = new Set(['utf8', 'usascii', 'ascii', 'ansix341968', 'iso646us', 'us'])
const ISO_2022_JP_FAMILY = /^(?:jis$|(?:cs)?iso2022jp|cp5022[012]$)/
/** The converter knows these too, and would turn the text into digits. */
const NO_CHARSETS = new Set(['base64', 'hex', 'xuserdefined'])

export function normalizeCharsetLabel(label: string | null | undefined): string {
  return (label ?? '').toLowerCase().replace(/[^a-z0-9]/g, '')
}

const META_SCAN_BYTES = 4_096
/** In the head of an HTML text, in either form. */
const META_CHARSET = /<meta\b[^>]{0,200}\bcharset\s*=\s*["']?\s*([\w.:-]+)/i

/** The last one that no decoder knew. Finding that out takes long, and a mail can have thousands of names in it. */
let unknownCharset = ''

/** Null for a label that no decoder knows. Malformed input becomes U+FFFD. */
export function decodeWithCharset(bytes: Buffer, charset: string): string | null {
  if (charset === unknownCharset) return null
  const text = decodeKnown(bytes, charset)
  if (text === null) unknownCharset = charset
  return text
}

function decodeKnown(bytes: Buffer, charset: string): string | null {
  const normalized = normalizeCharsetLabel(charset)
  if (UTF8_LABELS.has(normalized)) return bytes.toString('utf8')
  if (NO_CHARSETS.has(normalized)) return null
  if (isUtf8Under(normalized, bytes)) return bytes.toString()
  // It has seven bits: some scripts forget to convert their text. One that was converted may have a footer of eight.
  if (ISO_2022_JP_FAMILY.test(normalized) && !isAscii(bytes) && !bytes.includes('\x1b$'))
    return isUtf8(bytes) ? bytes.toString() : iconv.decode(bytes, 'shift_jis')
  if (normalized === 'iso2022kr') return iconv.decode(fromIso2022Kr(bytes), 'euc-kr')
  if (normalized === 'hzgb2312' || normalized === 'hz') return iconv.decode(fromHz(bytes), 'gb2312')
  const label = LATIN1_LABELS.has(normalized) ? 'windows-1252' : charset.trim()
  return iconv.encodingExists(label) ? iconv.decode(bytes, label) : decodeWithTextDecoder(bytes, charset)
}

/** Whether a text is in UTF-8 though its label says Latin-1. */
export const isUtf8Under = (charset: string, bytes: Buffer) =>
  HABITUAL_LABELS.has(normalizeCharsetLabel(charset)) && isSurelyUtf8(bytes)

/** Of a text that says that it is in another charset. Its end may be cut off within a character. */
export function isSurelyUtf8(bytes: Buffer): boolean {
  const [last = ''] = LAST_CHARACTER.exec(bytes.subarray(-3).toString('latin1')) ?? []
  const isMeant = isUtf8(bytes) || isUtf8(bytes.subarray(0, bytes.length - last.length))
  return isMeant && SURELY_UTF8.test(bytes.toString())
}

export const readAsWindows1252 = (bytes: Buffer) => iconv.decode(bytes, 'windows-1252')

/** Takes back that reading of a text in UTF-8. */
export function rereadAsUtf8(text: string): string {
  if (!/[\u00c2-\u00f4]/.test(text)) return text
  const bytes = iconv.encode(text, 'windows-1252')
  return isUtf8Under('windows1252', bytes) && readAsWindows1252(bytes) === text ? bytes.toString() : text
}

/**
 * As UTF-8, unless the text says otherwise about itself or most of what is not ASCII would be lost. Senders that
 * declare nothing, or UTF-8 by mistake, mostly write windows-1252. `likely` is the charset of what stands around it, and
 * `guess` may know better for a longer text.
 */
export function decodeUndeclared(
  bytes: Buffer,
  likely?: string | null,
  guess?: (bytes: Buffer) => string | null,
): string {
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
  return lost > read ? (decodeWithCharset(bytes, guess?.(bytes) ?? 'windows-1252') ?? text) : text
}

interface Part {
  type?: string
  parameters?: Record<string, string> | undefined
  childNodes?: readonly Part[] | undefined
}

/** What a message's text declares. Its sender's program writes raw headers and file names in it, too. */
export function textCharsetOf(structure: Part | null | undefined): string | undefined {
  const isText = structure?.type?.startsWith('text/')
  if (isText && structure!.parameters?.charset) return structure!.parameters.charset
  for (const part of structure?.childNodes ?? []) {
    const charset = textCharsetOf(part)
    if (charset) return charset
  }
}

/** Null for a label that the Encoding Standard does not define, or refuses to decode. */
function decodeWithTextDecoder(bytes: Uint8Array, charset: string): string | null {
  const label = ISO_2022_JP_FAMILY.test(normalizeCharsetLabel(charset)) ? 'iso-2022-jp' : charset.trim()
  try {
    return new TextDecoder(label).decode(bytes)
  } catch {
    return null
  }
}

// Mail that could only carry seven bits marked where its two-byte characters begin and end.

const withHighBits = (run: string) =>
  run.replace(/[!-~]/g, character => String.fromCharCode(character.charCodeAt(0) | 0x80))

function fromIso2022Kr(bytes: Buffer): Buffer {
  const text = bytes
    .toString('latin1')
    .replaceAll('\x1b$)C', '')
    .replace(/\x0e([^\x0f]*)\x0f?/g, (_, run: string) => withHighBits(run))
  return Buffer.from(text, 'latin1')
}

function fromHz(bytes: Buffer): Buffer {
  const text = bytes
    .toString('latin1')
    .replace(/~(?:\{([^~]*)(?:~\})?|(~)|\r?\n)/g, (_, run = '', tilde = '') => withHighBits(run) + tilde)
  return Buffer.from(text, 'latin1')
}
