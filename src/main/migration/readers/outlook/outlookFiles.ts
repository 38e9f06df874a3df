// The signature and category files of Outlook for macOS. Their text is UTF-16LE.
import { parse } from 'node:path'
import type { ParsedSignature, ParsedTag } from '../../importModel.ts'

/**
 * Offsets count bytes, not characters.
 */
const SIGNATURE_HTML_FROM = 96
const SIGNATURE_NAME_AT = 102
const MAX_NAME_LENGTH = 99
const MIN_HTML_LENGTH = 10

const MIN_CATEGORY_BYTES = 128
const RED_GREEN_BLUE_AT = [112, 114, 116]
const CATEGORY_NAME_AT = 118

export function parseOlk15Signature(fileName: string, bytes: Buffer): ParsedSignature | undefined {
  const htmlAt = startOfHtml(bytes)
  if (htmlAt === undefined) return undefined
  const contentHtml = cleanHtmlSignature(bytes.toString('utf16le', htmlAt))
  if (contentHtml.length < MIN_HTML_LENGTH) return undefined
  // When the markup starts before byte 102, the range is empty and the signature gets the stock
  // name. Otherwise the first line between the two offsets is the name.
  const beforeHtml = bytes.toString('utf16le', SIGNATURE_NAME_AT, htmlAt).replaceAll('\0', '').trim()
  const name = beforeHtml.split(/[\r\n]/, 1)[0]!.trim()
  const isUsable = name !== '' && name.length <= MAX_NAME_LENGTH && !name.startsWith('<')
  return {
    sourceClient: 'outlook',
    id: `outlook-sig-${parse(fileName).name}`,
    name: isUsable ? name : 'Outlook Signature',
    contentHtml,
  }
}

function startOfHtml(bytes: Buffer): number | undefined {
  const htmlTag = ['<html>', '<HTML>']
    .map(tag => bytes.indexOf(Buffer.from(tag, 'utf16le')))
    .find(at => at >= 0)
  // Used when no html tag is found. The index counts UTF-16 units of two bytes, hence the
  // doubling: a "<" at index 3 lies at byte 96 + 6 = 102.
  const firstTag = bytes.toString('utf16le', SIGNATURE_HTML_FROM).indexOf('<')
  return htmlTag ?? (firstTag < 0 ? undefined : SIGNATURE_HTML_FROM + firstTag * 2)
}

export function parseHtmlSignature(fileName: string, bytes: Buffer): ParsedSignature {
  return {
    sourceClient: 'outlook',
    id: `outlook-sig-html-${fileName}`,
    name: parse(fileName).name,
    contentHtml: cleanHtmlSignature(String(bytes)),
  }
}

/** The content of the body, where there is one. No pattern runs past a "<", which keeps the work linear. */
function cleanHtmlSignature(document: string): string {
  const html = document.replaceAll('\0', '').replace(/<\?xml[^<>]*\?>|<!DOCTYPE[^<>]*>/gi, '')
  const opening = /<body[^<>]*>/i.exec(html)
  const afterOpening = opening ? html.slice(opening.index + opening[0].length) : ''
  // Searched for after the opening tag alone. If either tag is missing the result is -1, and the
  // whole document is kept instead of a part.
  const closingAt = afterOpening.search(/<\/body>/i)
  return (closingAt < 0 ? html : afterOpening.slice(0, closingAt)).trim()
}

export function parseOlk15Category(fileName: string, bytes: Buffer): ParsedTag | undefined {
  if (bytes.length < MIN_CATEGORY_BYTES) return undefined
  // The name must be closed by a NUL or \x01. Text that runs to the end of the file without one
  // counts as cut off and gives no category.
  const name = /^([^\0\x01]*)[\0\x01]/.exec(bytes.toString('utf16le', CATEGORY_NAME_AT))?.[1]?.trim()
  if (!name) return undefined
  // Takes one byte per channel, skipping the byte between, and writes each as two hex digits: 0a,
  // ff, 00 become '0aff00'.
  const color = RED_GREEN_BLUE_AT.map(at => bytes.toString('hex', at, at + 1)).join('')
  return { sourceClient: 'outlook', id: `outlook-cat-${parse(fileName).name}`, name, color }
}
