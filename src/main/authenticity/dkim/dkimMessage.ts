import { MAX_HEADER_BYTES } from '#main/mime/raw/boundedHeader.ts'
import { findHeaderBodySeparator } from '#main/mime/raw/MimeRaw.ts'

// A message as DKIM (RFC 6376) sees it. Its bytes are held one to a character, so that the hashes get them back
// unchanged whatever the character set; for the same reason only space and tab count as white space here.

interface HeaderField {
  /** In lower case. */
  name: string
  /** The whole field with its folding, without the last line break. */
  raw: string
}

export interface DkimMessage {
  fields: HeaderField[]
  body: string
}

export interface DkimSignature {
  algorithm: string
  signature: Buffer
  bodyHash: Buffer
  relaxedHeader: boolean
  relaxedBody: boolean
  domain: string
  selector: string
  signedHeaders: string[]
  bodyLength: number | undefined
  expiration: number | undefined
  rawHeader: string
}

const CRLF = '\r\n'

/** Those of a mail that went through many lists; a stranger can write a hundred thousand. */
const MAX_SIGNATURES = 100
/** With the names of all fields that it covers. */
const MAX_SIGNATURE_LENGTH = 64 * 1024

/** A header that no honest program writes so long has no fields here, and so no signature. */
export function readDkimMessage(source: Buffer): DkimMessage {
  const headerEnd = findHeaderBodySeparator(source)?.headerEnd ?? source.length
  if (headerEnd > MAX_HEADER_BYTES) return { fields: [], body: '' }
  const text = source.toString('latin1').replace(/(?<!\r)\n/g, CRLF)
  const end = text.indexOf(CRLF + CRLF)
  const fields = (end < 0 ? text : text.slice(0, end))
    .split(/\r\n(?![ \t])/)
    .filter(raw => raw.includes(':'))
    .map(raw => ({ name: fieldName(raw), raw }))
  return { fields, body: end < 0 ? '' : text.slice(end + 4) }
}

const fieldName = (raw: string) =>
  raw
    .slice(0, raw.indexOf(':'))
    .replace(/(?<![ \t])[ \t]+$/, '')
    .toLowerCase()
const fieldValue = (raw: string) => raw.slice(raw.indexOf(':') + 1)

/** The values of a field, unfolded. Whoever trusts a signed field must read it here, as the check did. */
export function dkimFieldValues({ fields }: DkimMessage, name: string): string[] {
  return fields
    .filter(field => field.name === name)
    .map(({ raw }) => Buffer.from(fieldValue(raw).replaceAll(CRLF, ''), 'latin1').toString('utf8').trim())
}

/** The tags of a signature or a key record; of two with one name the later counts. */
export function parseDkimTagList(text: string): Map<string, string> {
  const pieces = text
    .replace(/\r?\n[ \t]*/g, '')
    .split(';')
    .filter(piece => piece.includes('='))
  return new Map(
    pieces.map(piece => {
      const at = piece.indexOf('=')
      return [piece.slice(0, at).trim().toLowerCase(), piece.slice(at + 1).trim()]
    }),
  )
}

/** The usable signatures, topmost first. */
export function parseDkimSignatures({ fields }: DkimMessage): DkimSignature[] {
  return fields
    .filter(({ name, raw }) => name === 'dkim-signature' && raw.length <= MAX_SIGNATURE_LENGTH)
    .slice(0, MAX_SIGNATURES)
    .flatMap(({ raw }) => parseSignature(raw) ?? [])
}

function parseSignature(rawHeader: string): DkimSignature | undefined {
  const tags = parseDkimTagList(fieldValue(rawHeader))
  const tag = (name: string) => tags.get(name) ?? ''
  const number = (name: string) => (/^[+-]?\d/.test(tag(name)) ? Number.parseInt(tag(name), 10) : undefined)
  const [header, body] = tag('c')
    .split('/')
    .map(word => word.trim())
  const parsed = {
    algorithm: tag('a'),
    signature: Buffer.from(tag('b'), 'base64'),
    bodyHash: Buffer.from(tag('bh'), 'base64'),
    relaxedHeader: header === 'relaxed',
    relaxedBody: body === 'relaxed',
    domain: tag('d').toLowerCase(),
    selector: tag('s').toLowerCase(),
    signedHeaders: tag('h')
      .split(':')
      .map(name => name.trim().toLowerCase())
      .filter(Boolean),
    bodyLength: number('l'),
    expiration: number('x'),
    rawHeader,
  }
  const required = [
    parsed.algorithm,
    parsed.domain,
    parsed.selector,
    parsed.signature,
    parsed.bodyHash,
    parsed.signedHeaders,
  ]
  return tag('v') === '1' && required.every(value => value.length > 0) ? parsed : undefined
}

/** Undefined when the body goes on behind the signed length: anybody may have written that part. */
export function signedBody(
  { body }: DkimMessage,
  { relaxedBody, bodyLength = -1 }: DkimSignature,
): Buffer | undefined {
  const text = relaxedBody ? body.replace(/[ \t]{2,}|\t/g, ' ').replace(/ (?=\r\n|$)/g, '') : body
  let end = text.length
  while (text.endsWith(CRLF, end)) end -= 2
  const canonical = end === 0 && relaxedBody ? '' : text.slice(0, end) + CRLF
  const isCovered = bodyLength < 0 || bodyLength >= canonical.length
  return isCovered ? Buffer.from(canonical, 'latin1') : undefined
}

/** The signed fields, each name taken from the bottom up, then the signature's own field without its value. */
export function signedHeader({ fields }: DkimMessage, signature: DkimSignature): Buffer {
  const unused = Map.groupBy(fields, ({ name }) => name)
  const signed = signature.signedHeaders.flatMap(name => unused.get(name)?.pop()?.raw ?? [])
  signed.push(signature.rawHeader.replace(/((?:^[^:]*:|;)\s*b\s*=)[^;]*/g, '$1'))
  return Buffer.from((signature.relaxedHeader ? signed.map(relaxField) : signed).join(CRLF), 'latin1')
}

function relaxField(raw: string): string {
  const value = fieldValue(raw)
    .replaceAll(CRLF, '')
    .replace(/[ \t]+/g, ' ')
    .replace(/^ | $/g, '')
  return `${fieldName(raw)}:${value}`
}

/** Only tells that a chain exists. */
export function hasArcChain({ fields }: DkimMessage): boolean {
  return fields.some(
    ({ name, raw }) =>
      (name === 'arc-seal' || name === 'arc-authentication-results') && /\bi\s*=\s*0*[1-9]/i.test(raw),
  )
}
