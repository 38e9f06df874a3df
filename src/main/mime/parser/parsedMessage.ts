import type { AddressObject, Attachment, HeaderLines, SimpleParserOptions } from 'mailparser'
import type { AddressEntry, ParsedAddresses } from '#main/foundation/addresses/addressHeaders.ts'
import { unwrapInlineSignedText } from '../crypto/inlineSignedText.ts'
import { embedCidImages } from '../EmbeddedCidImages.ts'
import { normalizeDisposition } from '../InlineAttachmentRule.ts'
import { MAX_MIME_PARTS } from '../raw/limits.ts'
import {
  asBuffer,
  findBoundary,
  findHeaderBodySeparator,
  parseMimeParams,
  topLevelContentType,
} from '../raw/MimeRaw.ts'
import { detectReaction, isReactionPart, type Reaction } from './ReactionParser.ts'

export interface HeaderLine {
  key: string
  value: string
}

export interface ParsedAttachment {
  filename: string
  contentType: string
  size: number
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
  /** Only when the text held a cleartext-signed block; `text` is then without its armor and `html` absent. */
  pgpInlineSigned?: { partial: boolean; attachments: boolean; signedText: string }
  attachments: ParsedAttachment[]
  /** One entry for each occurrence, unfolded. */
  headers: HeaderLine[]
  reaction?: Reaction | null
  bcc?: ParsedAddresses[]
  subject?: string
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

const PARSER_OPTIONS: SimpleParserOptions & { maxChildNodes: number } = {
  keepCidLinks: true,
  // The app makes its own previews and links, in less than half the time.
  skipHtmlToText: true,
  skipTextLinks: true,
  maxChildNodes: MAX_MIME_PARTS,
}

/** Parses on the calling thread, which the parser holds for most of the time. Throws when it cannot. */
export async function parseWithSimpleParser(source: Uint8Array | string): Promise<ParsedMessage> {
  const bytes = typeof source === 'string' ? Buffer.from(source) : asBuffer(source)
  const { simpleParser } = await import('mailparser')
  const mail = await simpleParser(bytes, PARSER_OPTIONS)
  const attachments = mail.attachments
    .filter(part => !isReactionPart(part.contentType, part.contentDisposition))
    .map(attachmentEntry)
  const headers = headersFromMailparser(mail)
  const text = mail.text || (mail.html || mail.attachments.length > 0 ? null : textOfBrokenMultipart(bytes))
  const signed = unwrapInlineSignedText(text)
  return {
    html: signed ? null : embedCidImages(mail.html || null, mail.attachments),
    text: signed?.text ?? text,
    ...(signed && {
      pgpInlineSigned: {
        partial: signed.partial,
        attachments: attachments.length > 0,
        signedText: signed.signedText,
      },
    }),
    attachments,
    headers,
    reaction: detectReaction(bytes, mail.inReplyTo),
    bcc: mail.bcc && [mail.bcc].flat().map(({ value }) => ({ value: value ?? [] })),
    subject: mail.subject,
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

/** The import's parse: subject and names have their white space collapsed, so that they compare. */
export async function parseEmailWithPostalMime(source: Uint8Array | string): Promise<ParsedMessage> {
  const parsed = await parseWithSimpleParser(source)
  const collapse = (text: string) => text.replace(/\s+/g, ' ').trim()
  const collapseNames = (entries?: AddressEntry[]) =>
    entries?.map(({ address, name }) => ({ address, name: collapse(name) }))
  return {
    ...parsed,
    subject: parsed.subject && collapse(parsed.subject),
    from: collapseNames(parsed.from?.slice(0, 1)),
    to: collapseNames(parsed.to),
    cc: collapseNames(parsed.cc),
  }
}

/** Built from the raw lines, since the parser's own table merges and renames headers. Keys are in lower case. */
function headersFromMailparser(mail: { headerLines?: HeaderLines; subject?: string }): HeaderLine[] {
  return (mail.headerLines || [])
    .filter(({ key }) => key !== '')
    .map(({ key, line }) => ({ key, value: (key === 'subject' && mail.subject) || rawValueOf(line) }))
}

function rawValueOf(line: string): string {
  const value = line.slice(line.indexOf(':') + 1).replace(/\r?\n[ \t]+/g, ' ')
  return (/[\u0100-\uFFFF]/.test(value) ? value : Buffer.from(value, 'latin1').toString()).trim()
}

function attachmentEntry(part: Attachment): ParsedAttachment {
  return {
    filename: part.filename ?? '',
    contentType: part.contentType || '',
    size: part.size ?? part.content.length,
    content: part.content,
    contentDisposition: part.contentDisposition ?? 'attachment',
    rawDisposition: normalizeDisposition(part.headers.get('content-disposition')),
    cid: part.cid || null,
  }
}

function addressEntries(header: AddressObject | AddressObject[] | undefined): AddressEntry[] | undefined {
  if (!header || Array.isArray(header)) return undefined
  return header.value.map(({ address, name }) => ({ address: address ?? '', name: name ?? '' }))
}

/** The parser would give the current time for a date it cannot read. */
function dateOf(headers: HeaderLine[]): Date | undefined {
  const time = Date.parse(headers.find(({ key }) => key === 'date')?.value ?? '')
  return Number.isNaN(time) ? undefined : new Date(time)
}

/** A multipart message whose boundary never appears has no parts. Its body is still worth reading. */
function textOfBrokenMultipart(source: Buffer): string | null {
  const { value, params } = parseMimeParams(topLevelContentType(source))
  if (!value.startsWith('multipart/')) return null
  if (params.boundary && findBoundary(source, params.boundary) >= 0) return null
  return source.toString('utf8', findHeaderBodySeparator(source)?.bodyStart ?? source.length).trim() || null
}
