import type { MessageStructureObject } from 'imapflow'
import type { AddressObject, HeaderLines, SimpleParserOptions } from 'mailparser'
import type { AddressEntry, ParsedAddresses } from '#main/foundation/addresses/addressHeaders.ts'
import { textCharsetOf } from '#main/foundation/charsets.ts'
import { decodeEncodedWords } from '#main/foundation/encodedWords.ts'
import { canonicalizeCrlf } from '#main/foundation/lineEnds.ts'
import { embedCidImages } from '../EmbeddedCidImages.ts'
import { readableContentOf, textPartsOf } from '../parts/mailContent.ts'
import {
  hasMoreThanSignatures,
  isReportType,
  leavesOf,
  partsOfStructure,
  reportedType,
} from '../parts/partRoles.ts'
import { bodyBytes, partContent } from '../parts/splitSource.ts'
import { boundedHeader } from '../raw/boundedHeader.ts'
import { asBuffer, findHeaderBodySeparator } from '../raw/MimeRaw.ts'
import { type MimePart, readMimeParts, toImapflowBodyStructure } from '../raw/RawMimeWalk.ts'
import { headerInUtf8 } from '../raw/readableHeader.ts'
import type { ShownBody } from '../shownBody.ts'
import { detectReaction, type Reaction } from './ReactionParser.ts'

export interface HeaderLine {
  key: string
  value: string
}

export interface ParsedAttachment {
  filename: string
  contentType: string
  size: number
  /** The IMAP section, as the parser counts. */
  partId?: string
  /** A parse in the worker pool keeps it only for report parts, keys and winmail.dat. */
  content?: Buffer | null
  /** "attachment" also for a part without the header. */
  contentDisposition: string
  /** What the part's own header says; this is the one to store. */
  rawDisposition?: string | null
  /** Without angle brackets. */
  cid?: string | null
  /** Taken out of a winmail.dat. */
  isTNEFChild?: boolean
  containerPartId?: string | null
}

/** Belongs to whoever asked for the parse: expanding a winmail.dat changes `attachments` in place. */
export interface ParsedMessage {
  /** With its `cid:` pictures embedded. */
  html?: string | null
  text?: string | null
  /** Worked out already, by a parser thread. */
  shown?: ShownBody
  /** Only when the text held a cleartext-signed block, whose armor is taken off. */
  pgpInlineSigned?: { partial: boolean; attachments: boolean; signedText: string }
  /** All parts that are neither text nor another form of it: signatures and reports too. */
  attachments: ParsedAttachment[]
  structure?: MessageStructureObject | undefined
  /** One entry for each occurrence, unfolded. */
  headers: HeaderLine[]
  reaction?: Reaction | null
  bcc?: ParsedAddresses[]
  subject?: string
  /** See `MessageEnvelope`. */
  subjectAsUtf8?: string | undefined
  from?: AddressEntry[]
  to?: AddressEntry[]
  cc?: AddressEntry[]
  replyTo?: AddressEntry[]
  date?: Date
  /** These three with their angle brackets. */
  messageId?: string
  inReplyTo?: string
  references?: string[]
}

/** For those who read the body from the source, perhaps in another thread. */
export const withoutBody = (parsed: ParsedMessage): ParsedMessage => ({
  ...parsed,
  html: null,
  shown: undefined,
})

/** The parser reads the header alone, which is bounded already. */
const HEADER_OPTIONS: SimpleParserOptions = {
  keepCidLinks: true,
  skipHtmlToText: true,
  skipTextLinks: true,
  maxHeadSize: Number.POSITIVE_INFINITY,
}
/** Of one field. */
const MAX_ADDRESSES = 3_000

/** Parses on the calling thread: outside the parser's own, ask `parseMessage`. Throws when it cannot. */
export async function parseWithSimpleParser(source: Uint8Array | string): Promise<ParsedMessage> {
  const bytes = withLineFeeds(typeof source === 'string' ? Buffer.from(source) : asBuffer(source))
  const { simpleParser } = await import('mailparser')
  const parts = readMimeParts(bytes)
  const header = boundedHeader(bytes.subarray(0, parts[0]!.source.bodyStart))
  const structure = toImapflowBodyStructure(parts)!
  const readable = headerInUtf8(header, textCharsetOf(structure))
  const mail = await simpleParser(readable ?? header, HEADER_OPTIONS)
  const asEarlier = readable ? (await simpleParser(header, HEADER_OPTIONS)).subject : mail.subject
  if (mail.subject) mail.subject = decodeEncodedWords(mail.subject)
  const root = partsOfStructure(structure)
  const byId = new Map(parts.map(part => [part.partId, part]))
  const attachments = leavesOf(root)
    .filter(({ role, type }) => !['text', 'variant', 'reaction'].includes(role) || isReportType(type))
    .map(({ id }) => attachmentEntry(bytes, byId.get(id)!))
  const { html, text, signed } = readableContentOf(
    root,
    new Map(textPartsOf(root).map(({ id }) => [id, bodyBytes(bytes, byId.get(id)!.source)])),
  )
  const headers = headersFromMailparser(mail)
  return {
    html: embedCidImages(html, attachments),
    text,
    ...(signed && {
      pgpInlineSigned: { ...signed, attachments: hasMoreThanSignatures(root, attachments) },
    }),
    attachments,
    structure,
    headers,
    reaction: detectReaction(bytes, mail.inReplyTo),
    bcc: mail.bcc && [mail.bcc].flat().map(({ value }) => ({ value: value ?? [] })),
    subject: mail.subject,
    ...(mail.subject !== asEarlier && { subjectAsUtf8: asEarlier }),
    from: addressEntries(mail.from),
    to: addressEntries(mail.to),
    cc: addressEntries(mail.cc),
    replyTo: addressEntries(mail.replyTo),
    date: dateOf(headers),
    messageId: mail.messageId,
    inReplyTo: mail.inReplyTo,
    references: mail.references === undefined ? undefined : [mail.references].flat(),
  }
}

/** Some very old programs end their lines with a CR alone, and the whole mail would pass for its header. */
function withLineFeeds(bytes: Buffer): Buffer {
  return bytes.includes('\r\r') && !findHeaderBodySeparator(bytes) ? canonicalizeCrlf(bytes) : bytes
}

/** Built from the raw lines, since the parser's own table merges and renames headers. Keys are in lower case. */
function headersFromMailparser(mail: { headerLines?: HeaderLines; subject?: string }): HeaderLine[] {
  return (mail.headerLines || [])
    .filter(({ key }) => key !== '')
    .map(({ key, line }) => ({ key, value: (key === 'subject' && mail.subject) || rawValueOf(line) }))
}

/** The parser also appends lines that begin with other white space; those are no part of the field. */
function rawValueOf(line: string): string {
  const [field = ''] = line.split(/\r?\n(?![ \t])/, 1)
  const value = field.slice(field.indexOf(':') + 1).replace(/\r?\n[ \t]+/g, ' ')
  return (/[\u0100-\uFFFF]/.test(value) ? value : Buffer.from(value, 'latin1').toString()).trim()
}

function attachmentEntry(message: Buffer, part: MimePart): ParsedAttachment {
  const content = partContent(message, part.source)
  return {
    filename: part.filename ?? '',
    contentType: reportedType(part.contentType, part.filename),
    size: content.length,
    partId: part.partId,
    content,
    contentDisposition: part.disposition ?? 'attachment',
    rawDisposition: part.disposition,
    cid: part.cid,
  }
}

function addressEntries(header: AddressObject | AddressObject[] | undefined): AddressEntry[] | undefined {
  if (!header) return undefined
  // As a server lists them: the name of a group, then its members.
  return [header]
    .flat()
    .flatMap(({ value }) => value.flatMap(entry => [entry, ...(entry.group ?? [])]))
    .slice(0, MAX_ADDRESSES)
    .map(({ address, name }) => ({ address: address ?? '', name: decodeEncodedWords(name ?? '') }))
}

/** The parser would give the current time for a date it cannot read. */
function dateOf(headers: HeaderLine[]): Date | undefined {
  const time = Date.parse(headers.find(({ key }) => key === 'date')?.value ?? '')
  return Number.isNaN(time) ? undefined : new Date(time)
}
