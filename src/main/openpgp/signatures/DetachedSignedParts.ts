import type { SplitterChunk, SplitterNode } from 'mailsplit'
import { errorMessage } from '#main/foundation/failures.ts'
import { MAX_MIME_PARTS } from '#main/mime/raw/limits.ts'
import {
  asBuffer,
  canonicalizeCrlf,
  decodeTransferEncoding,
  findHeaderBodySeparator,
  parseMimeParams,
  splitHeaderBlocks,
} from '#main/mime/raw/MimeRaw.ts'

// A detached signature vouches for the first part of a multipart/signed, yet its verdict stands over the whole
// mail. So the signed bytes are handed out only when nothing else could be shown: the structure leaves no choice,
// and the splitter under the display's parser cuts the message in the same places.

const PGP_SIGNATURE_PART_TYPES = ['application/pgp-signature']
export const SMIME_SIGNATURE_PART_TYPES = ['application/pkcs7-signature', 'application/x-pkcs7-signature']

const CONTENT_TYPE_MAX_LENGTH = 4096
const [TAB, LF, CR, SPACE] = [0x09, 0x0a, 0x0d, 0x20]
const CUT_OFF_SEQUENCES = ['', 'open', 'open open', 'open close']

interface SplitFailure {
  ok: false
  /** "unsigned-content": the message carries, or could show, more than was signed. */
  problem: 'malformed' | 'unsigned-content'
  detail: string
}

interface DetachedSigned {
  ok: true
  signedBytes: Buffer
  /** Where the two parts begin in the message. */
  partStarts: [number, number]
  /** As Latin-1. */
  signatureHeaders: string
  /** Still in its transfer encoding. */
  signatureBody: Buffer
}

interface DelimiterLine {
  at: number
  kind: 'open' | 'close' | 'other'
  /** Behind the line's break. */
  next: number
}

const malformed = (detail: string): SplitFailure => ({ ok: false, problem: 'malformed', detail })
const unsigned = (detail: string): SplitFailure => ({ ok: false, problem: 'unsigned-content', detail })

/** `signatureTypes` are the types that the second part may have. Never rejects. */
export async function readDetachedSigned(
  message: Uint8Array,
  signatureTypes: readonly string[],
): Promise<DetachedSigned | SplitFailure> {
  const raw = asBuffer(message)
  const split = splitDetachedSigned(raw, signatureTypes)
  if (!split.ok) return split
  const disagreement = await displayDisagreement(raw, split.partStarts, signatureTypes).catch(
    error => `the message cannot be read: ${errorMessage(error)}`,
  )
  return disagreement ? unsigned(disagreement) : split
}

function splitDetachedSigned(raw: Buffer, signatureTypes: readonly string[]): DetachedSigned | SplitFailure {
  const separator = findHeaderBodySeparator(raw)
  if (!separator) return malformed('multipart/signed without a body')
  const boundary = soleBoundary(raw.toString('latin1', 0, separator.headerEnd))
  if (typeof boundary !== 'string') return boundary

  const lines = firstDelimiterLines(raw, separator.bodyStart, boundary)
  const sequence = lines.map(({ kind }) => kind).join(' ')
  if (CUT_OFF_SEQUENCES.includes(sequence))
    return malformed('multipart/signed expects two parts and a closing delimiter')
  if (sequence !== 'open open close') return unsigned('multipart/signed with more than its two parts')

  const [first, second, closing] = lines as [DelimiterLine, DelimiterLine, DelimiterLine]
  const signature = partBetween(raw, second, closing)
  const { headerEnd, bodyStart } = findHeaderBodySeparator(signature) ?? {
    headerEnd: signature.length,
    bodyStart: signature.length,
  }
  const signatureHeaders = signature.toString('latin1', 0, headerEnd)
  const types = /^\r?\n/.test(signatureHeaders) ? [] : contentTypesOf(signatureHeaders)
  if (types.length !== 1 || !signatureTypes.includes(parseMimeParams(types[0]).value))
    return unsigned('the second part is not the signature')
  return {
    ok: true,
    signedBytes: partBetween(raw, first, second),
    partStarts: [first.next, second.next],
    signatureHeaders,
    signatureBody: signature.subarray(bodyStart),
  }
}

function contentTypesOf(header: string): string[] {
  return splitHeaderBlocks(header).flatMap(({ lowerName, value }) =>
    lowerName === 'content-type' ? value : [],
  )
}

function soleBoundary(header: string): string | SplitFailure {
  const [type, ...others] = contentTypesOf(header)
  if (type === undefined) return malformed('no Content-Type')
  if (others.length > 0) return unsigned('more than one Content-Type header')
  if (type.length > CONTENT_TYPE_MAX_LENGTH) return malformed('Content-Type too long')
  const { value, params } = parseMimeParams(type)
  if (value !== 'multipart/signed') return malformed('not multipart/signed')

  // Readers disagree on which of two boundaries counts, and on the forms of RFC 2231.
  const names = Array.from(type.matchAll(/;\s*([^\s=;]+)\s*=\s*(?:"(?:[^"\\]|\\.)*"|[^;\s]*)/g), ([, name]) =>
    name!.toLowerCase(),
  )
  if (
    names.some(name => name.startsWith('boundary*')) ||
    names.indexOf('boundary') !== names.lastIndexOf('boundary')
  )
    return unsigned('more than one boundary parameter')
  if (!params.boundary) return malformed('multipart/signed without boundary parameter')
  return /^[ -~]*[!-~]$/.test(params.boundary) ? params.boundary : malformed('boundary is not a valid one')
}

/** A fourth line is one too many, so the search ends there. */
function firstDelimiterLines(raw: Buffer, bodyStart: number, boundary: string): DelimiterLine[] {
  const needle = Buffer.from(`--${boundary}`, 'latin1')
  const lines: DelimiterLine[] = []
  for (
    let at = raw.indexOf(needle, bodyStart);
    at >= 0 && lines.length < 4;
    at = raw.indexOf(needle, at + 1)
  ) {
    if (raw[at - 1] === LF || raw[at - 1] === CR) lines.push(delimiterLineAt(raw, at, needle.length))
  }
  return lines
}

function delimiterLineAt(raw: Buffer, at: number, needleLength: number): DelimiterLine {
  let end = at + needleLength
  const closes = raw.toString('latin1', end, end + 2) === '--'
  if (closes) end += 2
  while (raw[end] === SPACE || raw[end] === TAB) end++
  if (end === raw.length) return { at, kind: closes ? 'close' : 'other', next: end }
  if (raw[end] === CR) end++
  if (raw[end] !== LF) return { at, kind: 'other', next: end }
  return { at, kind: closes ? 'close' : 'open', next: end + 1 }
}

/** The line break before a delimiter belongs to the delimiter. */
function partBetween(raw: Buffer, opening: DelimiterLine, following: DelimiterLine): Buffer {
  let end = following.at
  if (raw[end - 1] === LF) end--
  if (raw[end - 1] === CR) end--
  return raw.subarray(opening.next, end)
}

/** The splitter passes every byte on, so counting them tells where it sees each part begin. */
async function displayDisagreement(
  raw: Buffer,
  partStarts: readonly number[],
  signatureTypes: readonly string[],
): Promise<string | null> {
  const { default: mailsplit } = await import('mailsplit')
  const splitter = new mailsplit.Splitter({ maxChildNodes: MAX_MIME_PARTS })
  splitter.end(raw)
  let root: SplitterNode | undefined
  let position = 0
  const children: { type: string; start: number }[] = []
  for await (const chunk of splitter as AsyncIterable<SplitterChunk>) {
    if (chunk.type === 'node') {
      root ??= chunk
      if (chunk.parentNode === root) children.push({ type: chunk.contentType || '', start: position })
    }
    position += (chunk.type === 'node' ? chunk.getHeaders() : chunk.value).length
  }
  if (root?.contentType !== 'multipart/signed')
    return 'the message is read as another type than multipart/signed'
  if (children.length !== 2) return `the message is read with ${children.length} parts`
  if (!signatureTypes.includes(children[1]!.type)) return 'the second part is not read as the signature'
  const isCutAlike = children.every(({ start }, index) => start === partStarts[index])
  return isCutAlike ? null : 'the first part is read differently from the signed bytes'
}

/** The signed bytes come with CRLF line ends, as they were signed, also from a message that is stored with LF. */
export async function extractPgpMimeSignedParts(
  raw: Uint8Array,
): Promise<{ ok: true; signedBytes: Buffer; armoredSignature: string } | SplitFailure> {
  const split = await readDetachedSigned(raw, PGP_SIGNATURE_PART_TYPES)
  if (!split.ok) return split
  const armoredSignature = decodeTransferEncoding(split.signatureHeaders, split.signatureBody)
    .toString('latin1')
    .trim()
  if (!armoredSignature.includes('-----BEGIN PGP SIGNATURE-----')) return malformed('no armored signature')
  return { ok: true, signedBytes: canonicalizeCrlf(split.signedBytes), armoredSignature }
}

export function isPgpSignatureAttachment(file: {
  mime_type?: string | null
  contentType?: string | null
}): boolean {
  return PGP_SIGNATURE_PART_TYPES.includes(parseMimeParams(file.mime_type ?? file.contentType).value)
}
