import { pictureData } from '#main/foundation/mails/picturesApart.ts'
import { partContentType } from '../content/EmbeddedMessageFilter.ts'
import { decodeBodyPart } from '../content/partDecoding.ts'
import { withoutCidsMarkers } from '../EmbeddedCidImages.ts'
import { pictureIdOf } from '../raw/RawMimeWalk.ts'
import { plainTextToHtml, unflowText } from '../shared/PlainTextToHtml.ts'
import { PART_MARK, withoutPartMarks } from '../shared/partMark.ts'
import { inReadingOrder } from '../text/visualHebrew.ts'
import { textWithArmor } from './armoredMessage.ts'
import { unwrapInlineSignedText, withClosedSignedBlock } from './inlineSignedText.ts'
import { leavesOf, MAX_SHOWN_BYTES, type MessagePart, shownBytesOf } from './partRoles.ts'

// The text of a message, put together from all its text parts in their order.

interface MailContent {
  /** Null when no part with something to see is HTML. */
  html: string | null
  /** The plain parts alone. */
  text: string | null
}

interface ReadableContent extends MailContent {
  /** Of a text that holds a cleartext-signed block, whose armor is taken off. */
  signed: { partial: boolean; signedText: string } | null
}

const MAX_HTML_READ_BYTES = 32 * 1024 * 1024
/** All pictures in the markup together. What is left out is in the file that the mail then lists. */
const MAX_PICTURE_CHARS = 4 * 1024 * 1024
const PICTURE_ADDRESS =
  /(\s(?:src|background)\s*=\s*)(?:"([^"]{1,2000})"|'([^']{1,2000})'|([^\s"'>]{1,2000}))/gi
const BASE_ADDRESS = /<base\s[^>]{0,200}?\bhref\s*=\s*["']?([^\s"'>]{1,2000})/i
/** A short address can stand for a long id, a hundred thousand times. */
const MAX_ADDRESSES = 2_000
const MAX_ID_LENGTH = 1_000
/** A text is cut at the end of a line, unless that is further away. */
const MAX_LINE_CHARS = 1_000
/** Ends a text that is cut. */
export const CUT_MARK = '\n[…]'
/** A longer HTML text is not searched for something to see. */
const MAX_BLANK_CHARS = 200_000
/** What stands for something to see where a part has no words. */
const VISIBLE_TAG = /<(?:img|svg|video|audio|object|hr|input|button)\b/i

/** Parts that the app shows as text, in the order of the message. */
export function textPartsOf(part: MessagePart): MessagePart[] {
  return part.role === 'text' ? [part] : part.parts.flatMap(textPartsOf)
}

/**
 * `bytes` holds the text parts by section, transfer-encoded as they were sent. A part without bytes is left out, and
 * one that is too long is cut.
 */
export function contentOf(root: MessagePart, bytes: ReadonlyMap<string, Uint8Array>): MailContent {
  let room = MAX_SHOWN_BYTES
  const byAddress = picturesByAddress(root)
  const read = (part: MessagePart): MailContent => {
    if (part.role === 'text') {
      const whole = bytes.get(part.id) ?? new Uint8Array()
      const limit = Math.min(room, shownBytesOf(part.type))
      room -= Math.min(limit, whole.length)
      const isCut = limit < whole.length
      const { html, text } =
        isCut && part.type === 'text/html'
          ? contentOfLongHtml(part, whole, limit)
          : contentOfText(part, whole.subarray(0, limit), isCut)
      return { html: html && withPictureIds(html, byAddress, part.node.location), text }
    }
    const contents = part.parts.map(read)
    return part.type === 'multipart/alternative' ? bestOf(contents) : joined(contents)
  }
  const { html, text } = read(root)
  return { html, text: text ?? textWithArmor(html) }
}

/** The same with a text that is without the armor of a signature. */
export function readableContentOf(
  root: MessagePart,
  bytes: ReadonlyMap<string, Uint8Array>,
): ReadableContent {
  const { html, text } = contentOf(root, bytes)
  const block = unwrapInlineSignedText(text)
  if (!block) return { html, text, signed: null }
  const { partial, signedText } = block
  return { html, text: block.text, signed: { partial: partial || html !== null, signedText } }
}

/** The ids of the pictures that came with an address of their own. */
function picturesByAddress(root: MessagePart): Map<string, string> {
  const pictures = new Map<string, string>()
  for (const { node } of leavesOf(root)) {
    const id = node.location && pictureIdOf({ ...node, type: partContentType(node) })
    const address = withoutBlanks(node.location)
    if (id && id.length <= MAX_ID_LENGTH && !pictures.has(address)) pictures.set(address, id)
  }
  return pictures
}

/** A long address stands on several lines of the header. */
const withoutBlanks = (address = '') => address.replace(/\s+/g, '')

/** A page that was sent as a mail names its pictures as it did on the web. */
function withPictureIds(html: string, byAddress: ReadonlyMap<string, string>, page?: string): string {
  if (byAddress.size === 0) return html
  const base = BASE_ADDRESS.exec(html)?.[1] ?? page
  let count = 0
  return html.replace(PICTURE_ADDRESS, (written, start: string, ...values: (string | undefined)[]) => {
    const address = values.slice(0, 3).find(Boolean)!.replaceAll('&amp;', '&')
    const whole = base && URL.parse(address, base)?.href
    const id = byAddress.get(withoutBlanks(address)) ?? (whole && byAddress.get(whole))
    return id && count++ < MAX_ADDRESSES ? `${start}"cid:${encodeURIComponent(id)}"` : written
  })
}

const parameterOf = ({ node }: MessagePart, name: string) => node.parameters?.[name]?.trim().toLowerCase()

const decodedText = (part: MessagePart, bytes: Uint8Array) =>
  decodeBodyPart(bytes, parameterOf(part, 'charset'), part.node.encoding?.trim().toLowerCase())

/** Pictures that stand in the markup itself are long, but cost no layout: only the rest is cut. */
function contentOfLongHtml(part: MessagePart, bytes: Uint8Array, limit: number): MailContent {
  const text = decodedText(part, bytes.subarray(0, MAX_HTML_READ_BYTES)).replaceAll('\0', '')
  const pictures: string[] = []
  let room = MAX_PICTURE_CHARS
  let markup = ''
  let position = 0
  for (const { start, end } of pictureData(text)) {
    markup += `${text.slice(position, start)}\0${pictures.length}\0`
    const isShown = end - start <= room
    if (isShown) room -= end - start
    pictures.push(isShown ? text.slice(start, end) : '')
    position = end
  }
  markup += text.slice(position)
  const shown = markup.length > limit ? `${withoutOpenTag(markup.slice(0, limit))}<p>[…]</p>` : markup
  return contentOfHtml(shown.replace(/\0(\d+)\0/g, (_, index: string) => pictures[Number(index)]!))
}

function contentOfHtml(html: string): MailContent {
  return { html: isBlankHtml(html) ? null : withoutPartMarks(withoutCidsMarkers(html)), text: null }
}

function contentOfText(part: MessagePart, bytes: Uint8Array, isCut: boolean): MailContent {
  const { type } = part
  const parameter = parameterOf.bind(null, part)
  const decoded = decodedText(part, bytes)
  if (type === 'text/html') return contentOfHtml(decoded)
  let text = decoded.replaceAll('\r\n', '\n')
  if (parameter('charset') === 'iso-8859-8') text = inReadingOrder(text)
  if (isCut) {
    const end = Math.max(text.lastIndexOf('\n'), text.length - MAX_LINE_CHARS)
    text = withClosedSignedBlock(text.slice(0, end) + CUT_MARK)
  }
  if (type === 'text/enriched' || type === 'text/richtext') text = textOfEnriched(text)
  // Blanks at the ends of signed lines are not covered by the signature, and must not join the lines.
  else if (parameter('format') === 'flowed' && !unwrapInlineSignedText(text))
    text = unflowText(text, parameter('delsp') === 'yes')
  return { html: null, text: text || null }
}

function withoutOpenTag(html: string): string {
  const tag = html.lastIndexOf('<')
  return tag > html.lastIndexOf('>') ? html.slice(0, tag) : html
}

/** The forms of one text: the richest that has something to see, and beside it the plain one. */
function bestOf(forms: readonly MailContent[]): MailContent {
  const text = forms.find(({ text }) => text?.trim())?.text ?? null
  // The signature of a text covers no other form of it.
  const html = unwrapInlineSignedText(text) ? null : forms.findLast(({ html }) => html !== null)?.html
  return { html: html ?? null, text }
}

function joined(contents: readonly MailContent[]): MailContent {
  const texts = contents.flatMap(({ text }) => text ?? [])
  const text = texts.length > 0 ? texts.join('\n') : null
  if (contents.every(({ html }) => html === null)) return { html: null, text }
  const pieces = contents.flatMap(
    ({ html, text }) => html ?? (plainTextToHtml(unwrapInlineSignedText(text)?.text ?? text) || []),
  )
  return { html: pieces.join(PART_MARK), text }
}

function isBlankHtml(html: string): boolean {
  if (html.length > MAX_BLANK_CHARS || VISIBLE_TAG.test(html)) return false
  const text = html.replace(/<(style|script|title)\b.*?(?:<\/\1\s*>|$)|<!--.*?(?:-->|$)|<[^>]*>?/gis, '')
  return text.replace(/&nbsp;|&#160;|&#xa0;|&zwnj;|[\s\u200b-\u200d\ufeff]+/gi, '') === ''
}

/** RFC 1896: a line break counts as a blank, and each further one as a line break. */
function textOfEnriched(text: string): string {
  return text
    .replace(/<param>[^<]*<\/param>/gi, '')
    .replace(/<<|<\/?[a-z][a-z0-9-]{0,59}>/gi, tag => (tag === '<<' ? '<' : ''))
    .replace(/\n+/g, breaks => (breaks.length === 1 ? ' ' : breaks.slice(1)))
}
