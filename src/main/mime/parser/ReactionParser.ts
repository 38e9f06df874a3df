import type { MessageStructureObject } from 'imapflow'
import { allParts, fieldOf, partContent, splitSource } from '../parts/splitSource.ts'
import { asBuffer, parseMimeParams } from '../raw/MimeRaw.ts'

// A reaction answers a mail with one emoji: in a JSON part of Gmail's own type, or in a part with the
// disposition "reaction" (RFC 9078).

const GMAIL_TYPE = 'text/vnd.google.email-reaction+json'
const EMOJI_REGEX =
  /^(?:\p{Extended_Pictographic}|\u200D|\uFE0F|\u20E3|[\u{1F1E6}-\u{1F1FF}]|[\u{1F3FB}-\u{1F3FF}]|[#*0-9])+$/u
const MAX_EMOJI_LENGTH = 64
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
  if (!inReplyTo) return null
  const bytes = typeof source === 'string' ? Buffer.from(source) : asBuffer(source)
  if (!bytes.includes(GMAIL_TYPE) && !/content-disposition:\s*reaction/i.test(bytes.toString('latin1')))
    return null

  let standard: string | null = null
  for (const part of allParts(splitSource(bytes))) {
    const type = part.contentType.value
    const isStandard = parseMimeParams(fieldOf(part, 'content-disposition')).value === 'reaction'
    if (part.parts.length > 0 || !(isStandard || type.startsWith(GMAIL_TYPE))) continue
    const text = partContent(bytes, part).toString()
    const emoji = type.startsWith(GMAIL_TYPE) ? gmailEmoji(text) : null
    if (emoji) return { emoji, source: 'gmail' }
    if (isStandard) standard ??= extractFirstEmoji(text)
  }
  return standard ? { emoji: standard, source: 'rfc9078' } : null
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
