import type { MessageStructureObject } from 'imapflow'
import { allParts, fieldOf, partContent, type SourcePart, splitSource } from '../parts/splitSource.ts'
import { asBuffer, parseMimeParams } from '../raw/MimeRaw.ts'

// A reaction answers a mail with one emoji: in a JSON part of Gmail's own type, or in a part with the
// disposition "reaction" (RFC 9078).

const GMAIL_TYPE = 'text/vnd.google.email-reaction+json'
const EMOJI_REGEX =
  /^(?:\p{Extended_Pictographic}|\u200D|\uFE0F|\u20E3|[\u{1F1E6}-\u{1F1FF}]|[\u{1F3FB}-\u{1F3FF}]|[#*0-9])+$/u
const MAX_EMOJI_LENGTH = 64
/** Of the same reaction in words, such as "Bob reacted", with a link of his mail program. */
const MAX_WORDS_LENGTH = 500
/** The same for words that stand beside the emoji, and not in place of it. */
const MAX_LABEL_LENGTH = 60
/** A reaction says nothing else. */
const MAX_BYTES = 200_000
/** How far into a part's text the emoji is looked for. */
const MAX_SEARCHED_CHARS = 10_000

export interface Reaction {
  emoji: string
  source: 'gmail' | 'rfc9078'
}

let segmenter: Intl.Segmenter | undefined

export function isReactionPart(
  contentType: string | null | undefined,
  disposition: string | null | undefined,
): boolean {
  return (contentType ?? '').toLowerCase().startsWith(GMAIL_TYPE) || disposition?.toLowerCase() === 'reaction'
}

/** Tells without the body whether fetching the source to look for a reaction is worth it. */
export function bodyStructureHasReactionMarker(
  structure: MessageStructureObject | null | undefined,
): boolean {
  if (!structure) return false
  return (
    isReactionPart(structure.type, structure.disposition) ||
    (structure.childNodes ?? []).some(bodyStructureHasReactionMarker)
  )
}

/** Null for a message without `inReplyTo` too: there is nothing it could react to. Gmail's form wins. */
export function detectReaction(
  source: Uint8Array | string,
  inReplyTo: string | null | undefined,
): Reaction | null {
  if (!inReplyTo || source.length > MAX_BYTES) return null
  const bytes = typeof source === 'string' ? Buffer.from(source) : asBuffer(source)
  if (!bytes.includes(GMAIL_TYPE) && !/content-disposition:\s*reaction/i.test(bytes.toString('latin1')))
    return null

  const parts = allParts(splitSource(bytes))
  const found = (part: SourcePart, emoji: string, source: Reaction['source']) =>
    parts.some(other => saysMore(bytes, other, part, emoji)) ? null : { emoji, source }
  let standard: { part: SourcePart; emoji: string } | undefined
  for (const part of parts) {
    const type = part.contentType.value
    const isStandard = parseMimeParams(fieldOf(part, 'content-disposition')).value === 'reaction'
    if (part.parts.length > 0 || !(isStandard || type.startsWith(GMAIL_TYPE))) continue
    const text = partContent(bytes, part).toString()
    const emoji = type.startsWith(GMAIL_TYPE) ? gmailEmoji(text) : null
    if (emoji) return found(part, emoji, 'gmail')
    const ofStandard = isStandard && extractFirstEmoji(text)
    if (ofStandard) standard ??= { part, emoji: ofStandard }
  }
  return standard ? found(standard.part, standard.emoji, 'rfc9078') : null
}

/** Lists and conversations leave reactions out, so a mail with a text or a file of its own must be none. */
function saysMore(bytes: Buffer, part: SourcePart, reaction: SourcePart, emoji: string): boolean {
  const { value: type } = part.contentType
  const disposition = parseMimeParams(fieldOf(part, 'content-disposition')).value
  if (part.parts.length > 0 || type.startsWith(GMAIL_TYPE) || disposition === 'reaction') return false
  if (disposition === 'attachment') return !type.endsWith('-signature')
  if (!/^text\/(plain|html)$/.test(type)) return false
  const content = partContent(bytes, part).toString()
  if (content.length > MAX_SEARCHED_CHARS) return true
  const text = content
    .replace(/<style.*?<\/style>|<[^>]*>/gis, '')
    // The footer of a mailing list.
    .replace(/^(?:_{10,}|-- )$[\s\S]*/m, '')
    .trim()
  const { parent } = reaction
  if (parent?.contentType.value === 'multipart/alternative' && parent === part.parent)
    return text.length > MAX_WORDS_LENGTH
  return text.length > MAX_LABEL_LENGTH || (text !== '' && !text.includes(emoji))
}

function gmailEmoji(json: string): string | null {
  try {
    const { emoji, version = 1 } = JSON.parse(json.trim()) as { emoji?: unknown; version?: unknown }
    return typeof emoji === 'string' && version === 1 ? extractFirstEmoji(emoji) : null
  } catch {
    return null
  }
}

function extractFirstEmoji(text: string): string | null {
  segmenter ??= new Intl.Segmenter('en', { granularity: 'grapheme' })
  for (const { segment } of segmenter.segment(text.trim().slice(0, MAX_SEARCHED_CHARS))) {
    if (segment.length <= MAX_EMOJI_LENGTH && EMOJI_REGEX.test(segment)) return segment
  }
  return null
}
