import { pipeline, Readable } from 'node:stream'
import type { MessageStructureObject } from 'imapflow'
import type { SplitterChunk, SplitterNode } from 'mailsplit'
import { decodeEncodedWords } from './EncodedWords.ts'
import { MAX_MIME_PARTS } from './limits.ts'
import { asBuffer, decodeBytes, headerBlocksOf, parseMimeParams } from './MimeRaw.ts'
import { extractHeaderField } from './RawMessageHeaders.ts'

// The parts of a message that is held as bytes, under the numbers that an IMAP server gives them, so that the
// part id of an attachment row leads to the same part in a stored copy. An embedded message is one leaf.

const EMBEDDED_HEAD_MAX_BYTES = 64 * 1024
const READ_BYTES = 64 * 1024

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

type MessageBytes = Uint8Array | Readable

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
  encoding: string | null
  charset: string | null
  protocol: string | null
  /** Before transfer decoding. */
  encodedSize: number
  isEmbeddedMessage: boolean
  /** The subject of an embedded message. */
  subject: string | null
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
  contentTypeHeader: string | null
}

type WalkStep = { node: SplitterNode; partId: string; parentPartId: string | null } | { body: Buffer }

/** Leaving the loop early closes an input stream. */
async function* walk(message: MessageBytes): AsyncGenerator<WalkStep> {
  const { default: mailsplit } = await import('mailsplit')
  const splitter = new mailsplit.Splitter({ ignoreEmbedded: true, maxChildNodes: MAX_MIME_PARTS })
  const input = message instanceof Uint8Array ? Readable.from(slicesOf(asBuffer(message))) : message
  // An error of either stream ends the loop below.
  pipeline(input, splitter, () => {})
  const numbered = new Map<SplitterNode, { partId: string; children: number }>()
  for await (const chunk of splitter as AsyncIterable<SplitterChunk>) {
    if (chunk.type === 'body') yield { body: chunk.value }
    if (chunk.type !== 'node') continue
    const parent = chunk.parentNode ? numbered.get(chunk.parentNode) : undefined
    let partId = chunk.multipart ? '' : '1'
    if (parent) partId = `${parent.partId}${parent.partId && '.'}${++parent.children}`
    numbered.set(chunk, { partId, children: 0 })
    yield { node: chunk, partId, parentPartId: parent?.partId ?? null }
  }
}

function* slicesOf(bytes: Buffer): Generator<Buffer> {
  for (let start = 0; start < bytes.length; start += READ_BYTES)
    yield bytes.subarray(start, start + READ_BYTES)
}

/** Every entity in document order, the root first. Throws when the message cannot be read. */
export async function readMimeParts(message: MessageBytes): Promise<MimePart[]> {
  const parts: MimePart[] = []
  const embeddedHeads = new Map<MimePart, Buffer[]>()
  for await (const step of walk(message)) {
    const current = parts.at(-1)
    if ('node' in step) {
      const part = describePart(step.node, step.partId, step.parentPartId)
      parts.push(part)
      if (part.isEmbeddedMessage) embeddedHeads.set(part, [])
    } else if (current) {
      if (current.encodedSize < EMBEDDED_HEAD_MAX_BYTES) embeddedHeads.get(current)?.push(step.body)
      current.encodedSize += step.body.length
    }
  }
  for (const [part, chunks] of embeddedHeads) {
    const head = decodeBytes(part.encoding, Buffer.concat(chunks).subarray(0, EMBEDDED_HEAD_MAX_BYTES))
    part.subject = headerText(extractHeaderField(head, 'subject'))
  }
  return parts
}

function describePart(node: SplitterNode, partId: string, parentPartId: string | null): MimePart {
  const fields = headerBlocksOf(node.getHeaders())
  const field = (name: string) => fields.find(block => block.lowerName === name)?.value
  const { value, params } = parseMimeParams(field('content-type'))
  // Without the header the splitter guesses a type from the file name; a server does not.
  const contentType = (value && node.contentType) || 'text/plain'
  return {
    partId,
    parentPartId,
    contentType,
    multipart: Boolean(node.multipart),
    disposition: node.disposition || null,
    filename: node.filename || null,
    name: headerText(params.name),
    cid: withoutBrackets(field('content-id')),
    encoding: node.encoding || null,
    charset: node.charset || null,
    protocol: params.protocol?.toLowerCase() ?? null,
    encodedSize: 0,
    isEmbeddedMessage: contentType === 'message/rfc822',
    subject: null,
  }
}

function headerText(latin1: string | null | undefined): string | null {
  return decodeEncodedWords(Buffer.from(latin1 ?? '', 'latin1').toString()).trim() || null
}

function withoutBrackets(cid: string | null | undefined): string | null {
  return (cid ?? '').trim().replace(/^<|>$/g, '') || null
}

/** The decoded leaf of that id, or null. With `maxBytes` the rest of the message is not read. */
export async function extractMimePartWithContentType(
  message: MessageBytes,
  partId: string,
  maxBytes?: number,
): Promise<ExtractedPart | null> {
  const steps = walk(message)
  try {
    for (let next = await steps.next(); !next.done; next = await steps.next()) {
      const step = next.value
      if (!('node' in step) || step.node.multipart || step.partId !== partId) continue
      return {
        buf: await decodeBody(
          step.node,
          steps,
          maxBytes && maxBytes > 0 ? maxBytes : Number.POSITIVE_INFINITY,
        ),
        charset: (step.node.charset || '').trim().toLowerCase() || null,
        contentTypeHeader: extractHeaderField(step.node.getHeaders(), 'content-type') || null,
      }
    }
    return null
  } finally {
    await steps.return(undefined)
  }
}

async function decodeBody(
  node: SplitterNode,
  steps: AsyncIterable<WalkStep>,
  limit: number,
): Promise<Buffer> {
  async function* body() {
    for await (const step of steps) {
      if ('node' in step) return
      yield step.body
    }
  }
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of pipeline(Readable.from(body()), node.getDecoder(), () => {})) {
    chunks.push(chunk)
    length += chunk.length
    if (length >= limit) break
  }
  return Buffer.concat(chunks, Math.min(length, limit))
}

export async function extractMimePartWithCharset(
  message: MessageBytes,
  partId: string,
  maxBytes?: number,
): Promise<Pick<ExtractedPart, 'buf' | 'charset'> | null> {
  const part = await extractMimePartWithContentType(message, partId, maxBytes)
  return part && { buf: part.buf, charset: part.charset }
}

export async function extractMimePart(
  message: MessageBytes,
  partId: string,
  maxBytes?: number,
): Promise<Buffer | null> {
  return (await extractMimePartWithContentType(message, partId, maxBytes))?.buf ?? null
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
  const { partId, name, charset, protocol, disposition, filename, cid, encoding, subject } = part
  return {
    ...(partId && { part: partId }),
    type: part.contentType,
    parameters: { ...(name && { name }), ...(charset && { charset }), ...(protocol && { protocol }) },
    ...(disposition && { disposition }),
    ...(filename && { dispositionParameters: { filename } }),
    ...(cid && { id: `<${cid}>` }),
    ...(encoding && { encoding }),
    size: part.encodedSize,
    ...(subject && { envelope: { subject } }),
    ...(part.multipart && { childNodes: [] }),
  }
}
