import { canonicalizeCrlf } from '#main/foundation/lineEnds.ts'
import { isUnlabelledSignature } from '#main/mime/parts/partRoles.ts'
import {
  entityBytes,
  fieldOf,
  partContent,
  type SourcePart,
  splitSource,
} from '#main/mime/parts/splitSource.ts'
import { asBuffer, parseMimeParams } from '#main/mime/raw/MimeRaw.ts'

// A detached signature vouches for the first part of a multipart/signed, yet its verdict stands over the whole
// mail. So the signed bytes are handed out only when nothing else could be shown: no reader, the server that lists
// the mail's files included, can find another cut. Whoever stores the verdict stores the text of these bytes.

const PGP_SIGNATURE_PART_TYPES = ['application/pgp-signature']
export const SMIME_SIGNATURE_PART_TYPES = ['application/pkcs7-signature', 'application/x-pkcs7-signature']

const CONTENT_TYPE_MAX_LENGTH = 4096
const [TAB, LF, CR, SPACE] = [0x09, 0x0a, 0x0d, 0x20]
const CUT_OFF_SEQUENCES = ['', 'open', 'open open', 'open close']
/**
 * No comments, no escapes and no sections, which readers take in different ways. Each parameter fits in one way only, or
 * a few dozen of them would hold the app forever.
 */
const PLAIN_CONTENT_TYPE =
  /^multipart\/signed(?:\s*;\s*(?:[\w.-]+\s*=\s*(?:"[^"\\]*"|[^\s"\\;()=]+)|boundary=[^\s"\\;()=]*=[^\s"\\;()]*))+\s*;?$/i

/** Some readers also begin a line, and so a field, behind a lone CR and other control characters. */
const ANY_TYPE_FIELD = /(?<![\t -~])content-type[^\S\r\n]*:/gi

interface SplitFailure {
  ok: false
  /** "unsigned-content": the message carries, or could show, more than was signed. */
  problem: 'malformed' | 'unsigned-content'
  detail: string
}

interface DetachedSigned {
  ok: true
  signedBytes: Buffer
  /** Without its transfer encoding. */
  signature: Buffer
}

const malformed = (detail: string): SplitFailure => ({ ok: false, problem: 'malformed', detail })
const unsigned = (detail: string): SplitFailure => ({ ok: false, problem: 'unsigned-content', detail })

/** `signatureTypes` are the types that the second part may have. */
export function readDetachedSigned(
  message: Uint8Array,
  signatureTypes: readonly string[],
): DetachedSigned | SplitFailure {
  const raw = asBuffer(message)
  const root = splitSource(raw)
  const boundary = soleBoundary(root, raw.toString('latin1', root.start, root.bodyStart))
  if (typeof boundary !== 'string') return boundary
  const sequence = firstDelimiterLines(raw, root.bodyStart, boundary).join(' ')
  if (CUT_OFF_SEQUENCES.includes(sequence))
    return malformed('multipart/signed expects two parts and a closing delimiter')
  const [signed, signature] = root.parts
  if (sequence !== 'open open close' || root.parts.length !== 2 || !signed || !signature)
    return unsigned('multipart/signed with more than its two parts')
  if (hasOtherLinesOfServer(raw, root, signed, boundary))
    return unsigned('delimiters that a server can read in another way')
  const { value: type, params } = signature.contentType
  const { filename } = parseMimeParams(fieldOf(signature, 'content-disposition')).params
  const isSignature =
    signatureTypes.includes(type) || isUnlabelledSignature(type, filename || params.name || '')
  if (!isSignature || typesOf(signature).length !== 1) return unsigned('the second part is not the signature')
  return { ok: true, signedBytes: entityBytes(raw, signed), signature: partContent(raw, signature) }
}

function typesOf({ fields }: SourcePart): string[] {
  return fields.flatMap(({ lowerName, value }) => (lowerName === 'content-type' ? value : []))
}

function soleBoundary(root: SourcePart, header: string): string | SplitFailure {
  const [type] = typesOf(root)
  if (type === undefined) return malformed('no Content-Type')
  if (header.match(ANY_TYPE_FIELD)?.length !== 1) return unsigned('more than one Content-Type header')
  if (type.length > CONTENT_TYPE_MAX_LENGTH) return malformed('Content-Type too long')
  const { value, params } = parseMimeParams(type)
  if (value !== 'multipart/signed') return malformed('not multipart/signed')
  if (!params.boundary) return malformed('multipart/signed without boundary parameter')
  const names = Array.from(type.matchAll(/;\s*([\w.-]+)\s*=/g), ([, name]) => name!.toLowerCase())
  if (!PLAIN_CONTENT_TYPE.test(type) || new Set(names).size < names.length)
    return unsigned('a Content-Type that can be read in more than one way')
  const { boundary } = params
  // A blank may be a line's folding, which readers undo in different ways, and some of them decode words.
  const isPlain = !boundary.includes(' ') || header.includes(`"${boundary}"`)
  return isPlain && /^(?!.*=\?)[ -~]*[!-~]$/.test(boundary)
    ? boundary
    : malformed('boundary is not a valid one')
}

/**
 * Without quotes, some servers end a boundary before its "=", and take each line that begins with the rest for a delimiter.
 * They could list files that nobody signed. Within the signed part all is signed.
 */
function hasOtherLinesOfServer(raw: Buffer, root: SourcePart, signed: SourcePart, boundary: string): boolean {
  const [beginning] = boundary.split('=', 1)
  if (!beginning || beginning === boundary || typesOf(root)[0]!.includes(`"${boundary}"`)) return false
  const outside = `${raw.toString('latin1', root.bodyStart, signed.start)}${raw.toString('latin1', signed.end)}`
  const isDelimiter = (line: string) => line.startsWith(`--${beginning}`)
  return outside.split(/[\r\n]+/).filter(isDelimiter).length > 3
}

/** A fourth line is one too many, so the search ends there. */
function firstDelimiterLines(raw: Buffer, bodyStart: number, boundary: string): string[] {
  const needle = Buffer.from(`--${boundary}`, 'latin1')
  const lines: string[] = []
  for (
    let at = raw.indexOf(needle, bodyStart);
    at >= 0 && lines.length < 4;
    at = raw.indexOf(needle, at + 1)
  ) {
    if (raw[at - 1] === LF || raw[at - 1] === CR) lines.push(kindOfLine(raw, at + needle.length))
  }
  return lines
}

function kindOfLine(raw: Buffer, behindBoundary: number): 'open' | 'close' | 'other' {
  let end = behindBoundary
  const closes = raw.toString('latin1', end, end + 2) === '--'
  if (closes) end += 2
  while (raw[end] === SPACE || raw[end] === TAB) end++
  if (end === raw.length) return closes ? 'close' : 'other'
  if (raw[end] === CR) end++
  if (raw[end] !== LF) return 'other'
  return closes ? 'close' : 'open'
}

/** The signed bytes come with CRLF line ends, as they were signed, also from a message that is stored with LF. */
export function extractPgpMimeSignedParts(
  raw: Uint8Array,
): { ok: true; signedBytes: Buffer; armoredSignature: string } | SplitFailure {
  const split = readDetachedSigned(raw, PGP_SIGNATURE_PART_TYPES)
  if (!split.ok) return split
  const armoredSignature = split.signature.toString('latin1').trim()
  if (!armoredSignature.includes('-----BEGIN PGP SIGNATURE-----')) return malformed('no armored signature')
  return { ok: true, signedBytes: canonicalizeCrlf(split.signedBytes), armoredSignature }
}

export function isPgpSignatureAttachment(file: {
  mime_type?: string | null
  contentType?: string | null
}): boolean {
  return PGP_SIGNATURE_PART_TYPES.includes(parseMimeParams(file.mime_type ?? file.contentType).value)
}
