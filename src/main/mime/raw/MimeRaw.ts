// Tools for code that works on a message's own bytes: signatures, encrypted containers, previews, redirects.
// Header text is read as Latin-1, so that offsets in the text are offsets in the bytes and every byte survives.
// Nothing here throws on malformed input.

const CR = 0x0d
const LF = 0x0a
const EQUALS = 0x3d
const SPACE = 0x20
const TAB = 0x09
const UUENCODED = /^x?uu/
const BASE64_LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'

export interface HeaderBlock {
  /** As the source spells it. */
  name: string
  lowerName: string
  /** The field's lines with their folding, joined by CRLF. */
  raw: string
  /** Unfolded and trimmed, not decoded. */
  value: string
}

export interface MimeParams {
  /** The media type or disposition, in lower case. */
  value: string
  params: Record<string, string>
}

/** The same bytes as a Buffer, without a copy. */
export function asBuffer(bytes: Uint8Array): Buffer {
  return Buffer.isBuffer(bytes) ? bytes : Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
}

/** Takes the header section alone: an empty line does not end it. */
export function splitHeaderBlocks(section: string): HeaderBlock[] {
  const fields: string[][] = []
  let open: string[] | null = null
  for (const line of section.split(/\r?\n/)) {
    if (open && (line[0] === ' ' || line[0] === '\t')) {
      open.push(line)
    } else {
      open = line === '' ? null : [line]
      if (open) fields.push(open)
    }
  }
  return fields.flatMap(lines => {
    const raw = lines.join('\r\n')
    const colon = raw.indexOf(':')
    if (colon < 1) return []
    const name = raw.slice(0, colon).trim()
    const value = raw.slice(colon + 1).replace(/\r\n[ \t]+/g, ' ')
    return [{ name, lowerName: name.toLowerCase(), raw, value: value.trim() }]
  })
}

/**
 * The first occurrence of a parameter wins, and comments before a name count for nothing. RFC 2231 sections stay
 * separate keys, and nothing is decoded: a backslash may also be half of a Japanese character.
 */
export function parseMimeParams(header: string | null | undefined): MimeParams {
  const text = header ?? ''
  const params = new Map<string, string>()
  // Some senders leave out the semicolon behind a quoted value.
  const start = /(?:;|(?<=")(?=\s))(?:\s|\([^()]*\))*([^\s=;()]+)(?:\s|\([^()]*\))*=\s*/g
  const token = /[^;\s]*/y
  for (let match = start.exec(text); match; match = start.exec(text)) {
    const from = start.lastIndex
    const close = text[from] === '"' ? closingQuote(text, from) : -1
    token.lastIndex = from
    const name = match[1]!.toLowerCase()
    const bare = close < 0 ? token.exec(text)![0] : ''
    const value = close < 0 ? bare : text.slice(from + 1, close).replace(/\\(["\\])/g, '$1')
    start.lastIndex = close < 0 ? token.lastIndex : close + 1
    if (!params.has(name)) params.set(name, bare && FILE_NAMES.includes(name) ? bareName(text, from) : value)
  }
  return {
    value: text
      .split(';', 1)[0]!
      .replace(/\([^()]*\)/g, '')
      .trim()
      .toLowerCase(),
    params: Object.fromEntries(params),
  }
}

const FILE_NAMES = ['name', 'filename']

/** Some senders leave out the quotes around a name with blanks, or write single ones. */
function bareName(text: string, from: number): string {
  const end = text.indexOf(';', from)
  const [name] = text.slice(from, end < 0 ? undefined : end).split(/\s(?=[\w*-]+=)/, 1)
  return name!.trim().replace(/^'(.*)'$/s, '$1')
}

const MEDIA_TYPE = /^[^\s/;,]+\/[^\s/;,]+/

/** False for a type that a server could not read, and gives as "/" or "text/". */
export function isMediaType(type: string): boolean {
  return MEDIA_TYPE.test(type)
}

/** A Content-Type as its sender meant it: some leave out the subtype, or the semicolon behind it. */
export function parseContentType(header: string | null | undefined): MimeParams {
  const { value, params } = parseMimeParams(
    header?.replace(/^\s*"([^"]*)"/, '$1').replace(/^(\s*[^\s/;,]+\/[^\s/;,]+)[\s,]+(?=[\w*-]+=)/, '$1; '),
  )
  const isFile = /^(?:application|image|audio|video)\b/.test(value)
  const [, turnedAround] = /^(html|plain)(?:\/text)?$/.exec(value) ?? []
  const type = turnedAround ? `text/${turnedAround}` : MEDIA_TYPE.exec(value)?.[0]
  return { value: type ?? (isFile ? 'application/octet-stream' : 'text/plain'), params }
}

function closingQuote(text: string, opening: number): number {
  for (let index = opening + 1; index < text.length; index++) {
    if (text[index] === '"') return index
    if (text[index] === '\\') index++
  }
  return -1
}

/** Finds the first empty line, whichever line ends stand on its two sides. */
export function findHeaderBodySeparator(bytes: Uint8Array): { headerEnd: number; bodyStart: number } | null {
  for (let lf = bytes.indexOf(LF); lf >= 0; lf = bytes.indexOf(LF, lf + 1)) {
    const second = bytes[lf + 1] === CR ? lf + 2 : lf + 1
    if (bytes[second] === LF) return { headerEnd: bytes[lf - 1] === CR ? lf - 1 : lf, bodyStart: second + 1 }
  }
  return null
}

/** Some scripts sign or encrypt a bare text, which would pass for a header. */
export function asEntity(bytes: Buffer): Buffer {
  const beginsWithHeader = /^(?:[!-9;-~]+[ \t]*:|\r?\n)/.test(bytes.toString('latin1', 0, 1_000))
  return beginsWithHeader ? bytes : Buffer.concat([Buffer.from('\r\n'), bytes])
}

/** The fields of a message's header, or of a part's. */
export function headerBlocksOf(bytes: Uint8Array): HeaderBlock[] {
  const headerEnd = findHeaderBodySeparator(bytes)?.headerEnd ?? bytes.length
  return splitHeaderBlocks(asBuffer(bytes).toString('latin1', 0, headerEnd))
}

/** Undoes the transfer encoding that a part's header section names. */
export function decodeTransferEncoding(headerSection: string, body: Uint8Array): Buffer {
  const field = splitHeaderBlocks(headerSection).find(
    block => block.lowerName === 'content-transfer-encoding',
  )
  return decodeBytes(parseMimeParams(field?.value).value, body)
}

/** `encoding` in lower case; the bytes come back unchanged for one that only says how many bits they have. */
export function decodeBytes(encoding: string | null, body: Uint8Array, { isText = false } = {}): Buffer {
  const bytes = asBuffer(body)
  // Some scripts write "base-64", or "quoted printable".
  const name = encoding?.replace(/[^a-z0-9]+/g, '') ?? ''
  if (name === 'quotedprintable') return decodeQuotedPrintable(bytes)
  if (UUENCODED.test(name)) return decodeUuencoded(bytes.toString('latin1'))
  if (name !== 'base64') return bytes
  const latin1 = bytes.toString('latin1')
  const footer = footerOf(latin1)
  const content = decodeBase64(latin1.slice(0, latin1.length - footer.length))
  return isText && footer ? Buffer.concat([content, Buffer.from(footer, 'latin1')]) : content
}

/** Some lists and virus scanners write their footer as it stands below what is encoded. In a file it would be damage. */
function footerOf(latin1: string): string {
  const gap = /\r?\n[ \t]*\r?\n/.exec(latin1)
  const rest = gap ? latin1.slice(gap.index) : ''
  return /\w[ \t]+\w/.test(rest) ? rest : ''
}

function decodeBase64(latin1: string): Buffer {
  // The decoder takes these for the letters of another alphabet.
  const text = /[-_]/.test(latin1) ? latin1.replace(/[-_]+/g, '') : latin1
  // Some senders pad every line, and the decoder would stop at the first padding.
  const padding = text.indexOf('=')
  if (padding < 0 || /^[=\s]*$/.test(text.slice(padding, padding + 100))) return Buffer.from(text, 'base64')
  const bytes = Buffer.alloc(text.length)
  let length = 0
  for (let start = 0, end: number; start < text.length; start = end + 1) {
    end = text.indexOf('=', start)
    if (end < 0) end = text.length
    length += bytes.write(text.slice(start, end), length, 'base64')
  }
  return bytes.subarray(0, length)
}

/** As old programs do: each line between "begin" and "end" starts with the number of its bytes. */
function decodeUuencoded(latin1: string): Buffer {
  const lines = latin1.split(/\r?\n/)
  const start = lines.findIndex(line => line.startsWith('begin ')) + 1
  const end = lines.indexOf('end', start)
  const decoded = lines.slice(start, end < 0 ? undefined : end).map(line => {
    const base64 = line.slice(1).replace(/[ -`]/g, char => BASE64_LETTERS[(char.charCodeAt(0) - 32) % 64]!)
    return Buffer.from(base64, 'base64').subarray(0, (line.charCodeAt(0) - 32) % 64)
  })
  return Buffer.concat(decoded)
}

/** An "=" that begins neither a soft line break nor a byte stays as it is. */
export function decodeQuotedPrintable(encoded: Buffer): Buffer {
  const bytes = withoutSoftBreaks(encoded)
  let length = 0
  for (let index = 0; index < bytes.length; index++) {
    const byte = bytes[index]!
    const escaped =
      byte === EQUALS ? hexDigit(bytes[index + 1]) * 16 + hexDigit(bytes[index + 2]) : Number.NaN
    if (Number.isNaN(escaped)) {
      bytes[length++] = byte
    } else {
      bytes[length++] = escaped
      index += 2
    }
  }
  return bytes.subarray(0, length)
}

/** Byte by byte: as a text, millions of short lines take ten times their size. */
function withoutSoftBreaks(encoded: Buffer): Buffer {
  const bytes = Buffer.from(encoded)
  let length = 0
  for (let index = 0; index < encoded.length; index++) {
    const end = encoded[index] === EQUALS ? endOfBlankLine(encoded, index + 1) : null
    if (end === null) bytes[length++] = encoded[index]!
    else index = end
  }
  return bytes.subarray(0, length)
}

/** Where its line break ends; null when the line goes on with more than blanks. */
function endOfBlankLine(bytes: Buffer, start: number): number | null {
  let end = start
  while (bytes[end] === SPACE || bytes[end] === TAB) end++
  if (bytes[end] === CR) end++
  return bytes[end] === LF ? end : null
}

const HEX_DIGITS = Array.from({ length: 256 }, (_, byte) => Number.parseInt(String.fromCharCode(byte), 16))

const hexDigit = (byte = 0): number => HEX_DIGITS[byte]!

/** The fields that describe the entity, which a signature covers together with the body. */
export function entityHeaderBlocks(blocks: readonly HeaderBlock[]): HeaderBlock[] {
  return blocks.filter(isEntityField)
}

function isEntityField(block: HeaderBlock): boolean {
  return block.lowerName.startsWith('content-')
}

/** The header of a signed or encrypted wrapper around a message with these fields; no CRLF at its end. */
export function outerCryptoHeader(blocks: readonly HeaderBlock[], contentType: string): string {
  const version = blocks.findLast(block => block.lowerName === 'mime-version')?.value || '1.0'
  const kept = blocks.filter(
    block => !isEntityField(block) && !['mime-version', 'bcc'].includes(block.lowerName),
  )
  const lines = [...kept.map(block => block.raw), `MIME-Version: ${version}`, `Content-Type: ${contentType}`]
  return lines.join('\r\n')
}
