import { decodeBodyPart } from '#main/bodies/content/partDecoding.ts'
import { plainTextToHtml, unflowText } from '#main/bodies/shared/PlainTextToHtml.ts'
import { type MessagePart, shownBytesOf } from './partRoles.ts'

// The text of a message, put together from all its text parts in their order.

export interface MailContent {
  /** Null when no part with something to see is HTML. */
  html: string | null
  /** The plain parts alone. */
  text: string | null
}

/** Of all text parts together. */
const MAX_SHOWN_BYTES = 2 * 1024 * 1024
/** A text is cut at the end of a line, unless that is further away. */
const MAX_LINE_CHARS = 1_000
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
  const read = (part: MessagePart): MailContent => {
    if (part.role === 'text') {
      const whole = bytes.get(part.id) ?? new Uint8Array()
      const shown = whole.subarray(0, Math.min(room, shownBytesOf(part.type)))
      room -= shown.length
      return contentOfText(part, shown, shown.length < whole.length)
    }
    const contents = part.parts.map(read)
    return part.type === 'multipart/alternative' ? bestOf(contents) : joined(contents)
  }
  return read(root)
}

function contentOfText({ type, node }: MessagePart, bytes: Uint8Array, isCut: boolean): MailContent {
  const parameter = (name: string) => node.parameters?.[name]?.trim().toLowerCase()
  const decoded = decodeBodyPart(bytes, parameter('charset'), node.encoding?.trim().toLowerCase())
  if (type === 'text/html') {
    const html = isCut ? `${withoutOpenTag(decoded)}<p>[…]</p>` : decoded
    return { html: isBlankHtml(html) ? null : html, text: null }
  }
  let text = decoded.replaceAll('\r\n', '\n')
  if (isCut) text = `${text.slice(0, Math.max(text.lastIndexOf('\n'), text.length - MAX_LINE_CHARS))}\n[…]`
  if (type === 'text/enriched' || type === 'text/richtext') text = textOfEnriched(text)
  else if (parameter('format') === 'flowed') text = unflowText(text, parameter('delsp') === 'yes')
  return { html: null, text: text || null }
}

function withoutOpenTag(html: string): string {
  const tag = html.lastIndexOf('<')
  return tag > html.lastIndexOf('>') ? html.slice(0, tag) : html
}

/** The forms of one text: the richest that has something to see, and beside it the plain one. */
function bestOf(forms: readonly MailContent[]): MailContent {
  return {
    html: forms.findLast(({ html }) => html !== null)?.html ?? null,
    text: forms.find(({ text }) => text?.trim())?.text ?? null,
  }
}

function joined(contents: readonly MailContent[]): MailContent {
  const texts = contents.flatMap(({ text }) => text ?? [])
  const text = texts.length > 0 ? texts.join('\n') : null
  if (contents.every(({ html }) => html === null)) return { html: null, text }
  const pieces = contents.flatMap(
    ({ html, text }) => html ?? (plainTextToHtml(text, { flowed: false }) || []),
  )
  return { html: pieces.join('<br/>\n'), text }
}

export function isBlankHtml(html: string): boolean {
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
