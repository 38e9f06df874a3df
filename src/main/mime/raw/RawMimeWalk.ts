import type { MessageStructureObject } from 'imapflow'
import { parameterText, subjectOf } from '../parts/headerText.ts'
import {
  allParts,
  bodyBytes,
  encodingOf,
  fieldOf,
  partContent,
  type SourcePart,
  splitSource,
} from '../parts/splitSource.ts'
import { type MimeParams, parseMimeParams } from './MimeRaw.ts'

// The parts of a message that is held as bytes, under the numbers that an IMAP server gives them, so that the
// part id of an attachment row leads to the same part in a stored copy. An embedded message is one leaf.

const EMBEDDED_HEAD_MAX_BYTES = 64 * 1024

const GENERIC_TYPES = [
  '',
  'application/octet-stream',
  'application/x-download',
  'application/download',
  'binary/octet-stream',
]
/** Encodings whose size tells the size of the file. */
const SIZED_ENCODINGS = [null, 'base64', '7bit', '8bit', 'binary']
const SIZE_TOLERANCE_BYTES = 256
const SIZE_TOLERANCE_SHARE = 0.1

export interface MimePart {
  /** '' for a multipart root. */
  partId: string
  parentPartId: string | null
  contentType: string
  multipart: boolean
  disposition: string | null
  filename: string | null
  name: string | null
  /** Without angle brackets. */
  cid: string | null
  location: string | null
  encoding: string | null
  charset: string | null
  protocol: string | null
  smimeType: string | null
  /** Before transfer decoding. */
  encodedSize: number
  isEmbeddedMessage: boolean
  /** The subject of an embedded message. */
  subject: string | null
  format: string | null
  delsp: string | null
  /** Where it stands in the message. */
  source: SourcePart
}

/** What is read of a row of `attachments`. */
export interface AttachmentRowFacts {
  part_id?: string | number | null
  cid?: string | null
  filename?: string | null
  mime_type?: string | null
  size?: number | null
}

interface ExtractedPart {
  buf: Buffer
  charset: string | null
}

/** Every entity in document order, the root first. */
export function readMimeParts(message: Uint8Array): MimePart[] {
  const parts = allParts(splitSource(message))
  const textCharset = parts.find(({ contentType }) => isDeclaredText(contentType))?.contentType.params.charset
  return parts.map(part => describePart(message, part, textCharset))
}

const isDeclaredText = ({ value, params }: MimeParams) => value.startsWith('text/') && params.charset

function describePart(message: Uint8Array, source: SourcePart, textCharset: string | undefined): MimePart {
  const { id, parent, contentType, parts } = source
  const disposition = parseMimeParams(fieldOf(source, 'content-disposition'))
  const name = parameterText(contentType, 'name', textCharset) || null
  const parameter = (key: string) => contentType.params[key]?.trim().toLowerCase() || null
  const encoding = encodingOf(source) || null
  const isEmbeddedMessage = contentType.value === 'message/rfc822'
  const body = bodyBytes(message, source)
  const location = fieldOf(source, 'content-location')?.trim() || null
  return {
    partId: id,
    parentPartId: parent?.id ?? null,
    contentType: contentType.value,
    multipart: parts.length > 0 || contentType.value.startsWith('multipart/'),
    disposition: disposition.value || null,
    filename: parameterText(disposition, 'filename', textCharset) || name,
    name,
    cid: pictureIdOf({ type: contentType.value, id: fieldOf(source, 'content-id'), location }),
    location,
    encoding,
    charset: parameter('charset'),
    protocol: parameter('protocol'),
    smimeType: parameter('smime-type'),
    format: parameter('format'),
    delsp: parameter('delsp'),
    encodedSize: parts.length > 0 ? 0 : body.length,
    isEmbeddedMessage,
    subject:
      (isEmbeddedMessage && subjectOf(body.subarray(0, EMBEDDED_HEAD_MAX_BYTES), encoding, textCharset)) ||
      null,
    source,
  }
}

/** What the stored text names a part by: one without a Content-ID by its address. */
export function pictureIdOf({
  type,
  id,
  location,
}: {
  type: string
  id?: string | null | undefined
  location?: string | null | undefined
}): string | null {
  const address = type.toLowerCase().startsWith('image/') && location?.replace(/^cid:/i, '')
  return withoutBrackets(id) ?? (address || null)
}

function withoutBrackets(cid: string | null | undefined): string | null {
  return (cid ?? '').trim().replace(/^<|>$/g, '') || null
}

/** The decoded leaf of that id, or null. */
export function extractMimePartWithCharset(
  message: Uint8Array,
  partId: string,
  maxBytes = Number.POSITIVE_INFINITY,
): ExtractedPart | null {
  const part = allParts(splitSource(message)).find(({ id }) => id === partId)
  return part ? decodedLeaf(message, part, maxBytes) : null
}

/** The same for a part that is known already. */
export function decodedLeaf(
  message: Uint8Array,
  part: SourcePart,
  maxBytes = Number.POSITIVE_INFINITY,
): ExtractedPart | null {
  if (part.parts.length > 0 || part.contentType.value.startsWith('multipart/')) return null
  return {
    buf: partContent(message, part).subarray(0, maxBytes || undefined),
    charset: part.contentType.params.charset?.trim().toLowerCase() || null,
  }
}

export function extractMimePart(message: Uint8Array, partId: string): Buffer | null {
  return extractMimePartWithCharset(message, partId)?.buf ?? null
}

export function firstLeafOfType(parts: readonly MimePart[], type: string): string | null {
  return parts.find(part => !part.multipart && part.contentType === type.toLowerCase())?.partId ?? null
}

/** False only on a contradiction: a row's name went through decoding and cleaning of its own. */
function partFitsRow(part: MimePart, row: AttachmentRowFacts): boolean {
  const differ = (a: string | null, b: string | null) => Boolean(a && b) && a !== b
  const specific = (type: string) => (GENERIC_TYPES.includes(type) ? null : type)
  if (part.multipart || differ(part.cid, withoutBrackets(row.cid))) return false
  if (differ(specific(part.contentType), specific(parseMimeParams(row.mime_type).value))) return false
  if (differ(extensionOf(nameOf(part)), extensionOf(row.filename ?? ''))) return false
  const size = row.size ?? 0
  if (!SIZED_ENCODINGS.includes(part.encoding) || size <= 0 || part.encodedSize <= 0) return true
  return sizeDistance(part, size) <= Math.max(SIZE_TOLERANCE_BYTES, size * SIZE_TOLERANCE_SHARE)
}

/**
 * The id of the part that holds a row's file, or null rather than a neighbour's. The row's own part id counts
 * only while that part fits: on a malformed message a server and the splitter may number differently.
 * `position` is the row's place among the mail's attachments, the last resort.
 */
export function matchAttachmentPart(
  parts: readonly MimePart[],
  row: AttachmentRowFacts,
  position?: number,
): string | null {
  const leaves = parts.filter(part => !part.multipart)
  const fitting = (part: MimePart | undefined) => (part && partFitsRow(part, row) ? part : undefined)
  const cid = withoutBrackets(row.cid)
  const match =
    fitting(leaves.find(part => part.partId === String(row.part_id))) ??
    leaves.find(part => cid !== null && part.cid === cid) ??
    matchByName(leaves, row) ??
    fitting(leaves.filter(isAttachmentLike)[position ?? -1])
  return match?.partId ?? null
}

function matchByName(leaves: MimePart[], { filename, size }: AttachmentRowFacts): MimePart | undefined {
  if (!filename) return undefined
  const key = nameKey(filename)
  let named = leaves.filter(part => nameOf(part) === filename)
  if (named.length === 0 && key !== '') named = leaves.filter(part => nameKey(nameOf(part)) === key)
  return size && size > 0 ? named.sort((a, b) => sizeDistance(a, size) - sizeDistance(b, size))[0] : named[0]
}

function isAttachmentLike(part: MimePart): boolean {
  if (part.isEmbeddedMessage || part.disposition === 'attachment' || nameOf(part) !== '') return true
  return part.cid !== null && !part.contentType.startsWith('text/')
}

function nameOf(part: MimePart): string {
  return part.filename ?? part.name ?? ''
}

function nameKey(name: string): string {
  return name
    .normalize('NFC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '')
}

function extensionOf(name: string): string | null {
  return /\.[a-z0-9]{1,8}$/.exec(name.trim().toLowerCase())?.[0] ?? null
}

/** Rows hold the encoded size or the decoded one, depending on who wrote them. */
function sizeDistance(part: MimePart, size: number): number {
  return Math.min(Math.abs(part.encodedSize - size), Math.abs(part.encodedSize * 0.75 - size))
}

/** The parts as the IMAP client reports a BODYSTRUCTURE. */
export function toImapflowBodyStructure(parts: readonly MimePart[]): MessageStructureObject | undefined {
  const nodes = new Map<string, MessageStructureObject>()
  let root: MessageStructureObject | undefined
  for (const part of parts) {
    const node = structureNodeOf(part)
    nodes.set(part.partId, node)
    if (part.parentPartId === null) root = node
    else nodes.get(part.parentPartId)?.childNodes?.push(node)
  }
  return root
}

function structureNodeOf(part: MimePart): MessageStructureObject {
  const { partId, name, charset, protocol, format, delsp, disposition, filename, encoding, subject } = part
  const { cid, location } = part
  const parameters = { name, charset, protocol, format, delsp, 'smime-type': part.smimeType }
  return {
    ...(partId && { part: partId }),
    type: part.contentType,
    parameters: Object.fromEntries(
      Object.entries(parameters).filter((entry): entry is [string, string] => Boolean(entry[1])),
    ),
    ...(disposition && { disposition }),
    ...(filename && { dispositionParameters: { filename } }),
    ...(cid && { id: `<${cid}>` }),
    ...(location && { location }),
    ...(encoding && { encoding }),
    size: part.encodedSize,
    ...(subject && { envelope: { subject } }),
    ...(part.multipart && { childNodes: [] }),
  }
}
