import { boundedHeader } from '../raw/boundedHeader.ts'
import { MAX_MIME_DEPTH, MAX_MIME_PARTS } from '../raw/limits.ts'
import {
  asBuffer,
  decodeBytes,
  type HeaderBlock,
  type MimeParams,
  parseContentType,
  parseMimeParams,
  splitHeaderBlocks,
} from '../raw/MimeRaw.ts'
import { parameterText } from './headerText.ts'

// The one place where the bytes of a message are cut into its parts. What is shown, listed, decrypted and checked all
// comes from this cut, so no two of them can see different parts. One pass, whatever the message is made of.

const [LF, CR, SPACE, TAB] = [0x0a, 0x0d, 0x20, 0x09]
const NEXT_DELIMITER = Buffer.from('\n--')
/** RFC 2046 allows 70 characters; a longer line than this is text. */
const MAX_DELIMITER_BYTES = 1000
const FIRST_DELIMITER = /^--([^\r\n]{1,200}?)[ \t]*\r?\ncontent-[\w-]+:/im
const MAX_PREAMBLE_BYTES = 64 * 1024

export interface SourcePart {
  /** The IMAP section. A multipart root has ''. */
  id: string
  parent: SourcePart | null
  fields: HeaderBlock[]
  contentType: MimeParams
  /** Offsets in the message: of the header, of the body, and behind it. */
  start: number
  bodyStart: number
  end: number
  /** None for an embedded message, which is one file. */
  parts: SourcePart[]
}

interface OpenMultipart {
  part: SourcePart
  boundary: string
  /** Where an outer multipart with the same boundary stands in the list. */
  hidden: number | undefined
}

export function splitSource(message: Uint8Array): SourcePart {
  const bytes = asBuffer(message)
  const open: OpenMultipart[] = []
  const places = new Map<string, number>()
  let count = 0

  /** The innermost multipart whose delimiter begins here. */
  function delimiterAt(at: number): { place: number; closes: boolean; next: number } | null {
    let next = bytes.indexOf(LF, at)
    if (next < 0) next = bytes.length
    if (next - at > MAX_DELIMITER_BYTES) return null
    let end = next
    while (end > at && [CR, SPACE, TAB].includes(bytes[end - 1]!)) end--
    const line = bytes.toString('latin1', at + 2, end)
    const opening = places.get(line)
    const closing = line.endsWith('--') ? places.get(line.slice(0, -2)) : undefined
    if (opening === undefined && closing === undefined) return null
    return { place: (opening ?? closing)!, closes: opening === undefined, next: next + 1 }
  }

  function readPart(start: number, parent: SourcePart | null): SourcePart {
    const { headerEnd, bodyStart } = headerOf(bytes, start, at => delimiterAt(at) !== null)
    const fields = splitHeaderBlocks(boundedHeader(bytes.subarray(start, headerEnd)).toString('latin1'))
    const part: SourcePart = {
      id: parent ? `${parent.id}${parent.id && '.'}${parent.parts.length + 1}` : '',
      parent,
      fields,
      contentType: contentTypeOf(fields, parent),
      start,
      bodyStart,
      end: bytes.length,
      parts: [],
    }
    parent?.parts.push(part)
    count++
    const { value, params } = part.contentType
    const declared = (params.boundary ?? '').trimEnd()
    const boundary = !parent && value.startsWith('multipart/') ? usedBoundary(bodyStart, declared) : declared
    if (!value.startsWith('multipart/') || !boundary) {
      if (value.startsWith('multipart/')) readAsText(part)
    } else if (open.length < MAX_MIME_DEPTH) {
      open.push({ part, boundary, hidden: places.get(boundary) })
      places.set(boundary, open.length - 1)
    }
    return part
  }

  /** Some scripts declare another boundary than they write, or break the line before it so that it belongs to no field. */
  function usedBoundary(bodyStart: number, declared: string): string {
    if (declared && bytes.includes(`--${declared}`, bodyStart, 'latin1')) return declared
    const start = bytes.toString('latin1', bodyStart, bodyStart + MAX_PREAMBLE_BYTES)
    return FIRST_DELIMITER.exec(start)?.[1] ?? declared
  }

  function close(): SourcePart {
    const { part, boundary, hidden } = open.pop()!
    if (hidden === undefined) places.delete(boundary)
    else places.set(boundary, hidden)
    return part
  }

  /** Ends the multiparts from that place on whose closing delimiter is missing. */
  function endFrom(place: number, end: number): void {
    while (open.length > place) {
      const part = close()
      part.end = Math.max(part.bodyStart, end)
      if (part.parts.length === 0) readAsText(part)
    }
  }

  const root = readPart(0, null)
  /** The part that goes on to the next delimiter: a leaf, or a multipart behind its closing delimiter. */
  let unended: SourcePart | null = null
  let at = delimiterFrom(bytes, root.bodyStart)
  while (at >= 0 && open.length > 0 && count < MAX_MIME_PARTS) {
    const delimiter = delimiterAt(at)
    if (delimiter) {
      const end = withoutLineBreak(bytes, at)
      if (unended) unended.end = Math.max(unended.bodyStart, end)
      endFrom(delimiter.place + 1, end)
      if (delimiter.closes) {
        unended = close()
      } else {
        const part = readPart(Math.min(delimiter.next, bytes.length), open[delimiter.place]!.part)
        unended = open.at(-1)?.part === part ? null : part
        at = delimiterFrom(bytes, part.bodyStart)
        continue
      }
    }
    at = bytes.indexOf(NEXT_DELIMITER, at)
    if (at >= 0) at++
  }
  endFrom(0, bytes.length)
  if (root.parts.length === 0) root.id = '1'
  return root
}

/** The header ends at the first empty line, or where a delimiter cuts it off. */
function headerOf(bytes: Buffer, start: number, isDelimiter: (at: number) => boolean) {
  let line = start
  while (line < bytes.length) {
    const lf = bytes.indexOf(LF, line)
    const next = lf < 0 ? bytes.length : lf + 1
    if (lf === line || (bytes[line] === CR && lf === line + 1)) return { headerEnd: line, bodyStart: next }
    if (bytes[line] === 0x2d && bytes[line + 1] === 0x2d && isDelimiter(line)) break
    line = next
  }
  return { headerEnd: line, bodyStart: line }
}

/** The next line from `start` on that begins like a delimiter. */
function delimiterFrom(bytes: Buffer, start: number): number {
  if (bytes[start] === 0x2d && bytes[start + 1] === 0x2d && (start === 0 || bytes[start - 1] === LF))
    return start
  const found = bytes.indexOf(NEXT_DELIMITER, Math.max(0, start - 1))
  return found < 0 ? -1 : found + 1
}

/** The line break before a delimiter belongs to the delimiter. */
function withoutLineBreak(bytes: Buffer, delimiter: number): number {
  let end = delimiter
  if (bytes[end - 1] === LF) end--
  if (bytes[end - 1] === CR) end--
  return end
}

function contentTypeOf(fields: readonly HeaderBlock[], parent: SourcePart | null): MimeParams {
  const header = fields.find(({ lowerName }) => lowerName === 'content-type')?.value
  const isDigest = !header && parent?.contentType.value === 'multipart/digest'
  return isDigest ? { value: 'message/rfc822', params: {} } : withWholeParameters(parseContentType(header))
}

/** Some programs encode a boundary or charset, or cut it into sections. A server's structure has it whole. */
function withWholeParameters(type: MimeParams): MimeParams {
  for (const key of Object.keys(type.params)) {
    const [name, section] = key.split('*', 2)
    if (section !== undefined) type.params[name!] ??= parameterText(type, name!)
  }
  return type
}

/** A multipart whose boundary never appears has no parts. Its body is still worth reading. */
function readAsText(part: SourcePart): void {
  part.contentType = { value: 'text/plain', params: {} }
}

/** Every part in the order of the message, the root first. */
export function allParts(root: SourcePart): SourcePart[] {
  const parts: SourcePart[] = []
  const visit = (part: SourcePart) => {
    parts.push(part)
    part.parts.forEach(visit)
  }
  visit(root)
  return parts
}

export function fieldOf({ fields }: SourcePart, lowerName: string): string | null {
  return fields.find(field => field.lowerName === lowerName)?.value ?? null
}

export function encodingOf(part: SourcePart): string {
  return parseMimeParams(fieldOf(part, 'content-transfer-encoding')).value
}

/** As it stands in the message. */
export function bodyBytes(message: Uint8Array, { bodyStart, end }: SourcePart): Buffer {
  return asBuffer(message).subarray(bodyStart, end)
}

/** Header and body, which is what a signature covers. */
export function entityBytes(message: Uint8Array, { start, end }: SourcePart): Buffer {
  return asBuffer(message).subarray(start, end)
}

/** Without its transfer encoding. */
export function partContent(message: Uint8Array, part: SourcePart): Buffer {
  return decodeBytes(encodingOf(part), bodyBytes(message, part))
}
