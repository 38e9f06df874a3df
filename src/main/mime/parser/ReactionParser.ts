import type { MessageStructureObject } from 'imapflow'
import {
  asBuffer,
  decodeBytes,
  findBoundary,
  findHeaderBodySeparator,
  headerBlocksOf,
  parseMimeParams,
} from '../raw/MimeRaw.ts'

// A reaction answers a mail with one emoji: in a JSON part of Gmail's own type, or in a part with the
// disposition "reaction" (RFC 9078).

const GMAIL_TYPE = 'text/vnd.google.email-reaction+json'
const EMOJI_REGEX =
  /^(?:\p{Extended_Pictographic}|\u200D|\uFE0F|\u20E3|[\u{1F1E6}-\u{1F1FF}]|[\u{1F3FB}-\u{1F3FF}]|[#*0-9])+$/u
const MAX_EMOJI_LENGTH = 64
/** How far into a part's text the emoji is looked for. */
const MAX_SEARCHED_CHARS = 10_000
const MAX_DEPTH = 20

export interface Reaction {
  emoji: string
  source: 'gmail' | 'rfc9078'
}

interface Leaf {
  headers: Map<string, string>
  body: Buffer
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
  for (const { headers, body } of walkMimeParts(bytes)) {
    const value = (name: string) => parseMimeParams(headers.get(name)).value
    const text = () => decodeBytes(value('content-transfer-encoding'), body).toString()
    const emoji = value('content-type').startsWith(GMAIL_TYPE) ? gmailEmoji(text()) : null
    if (emoji) return { emoji, source: 'gmail' }
    if (value('content-disposition') === 'reaction') standard ??= extractFirstEmoji(text())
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

function* walkMimeParts(entity: Buffer, depth = 0): Generator<Leaf> {
  const headers = new Map(headerBlocksOf(entity).map(block => [block.lowerName, block.value]))
  const body = entity.subarray(findHeaderBodySeparator(entity)?.bodyStart ?? entity.length)
  const { value: type, params } = parseMimeParams(headers.get('content-type'))
  if (!type.startsWith('multipart/')) return yield { headers, body }
  if (!params.boundary || depth >= MAX_DEPTH) return
  const delimiterLength = Buffer.byteLength(params.boundary) + 2
  let delimiter = findBoundary(body, params.boundary)
  while (delimiter >= 0) {
    const start = delimiter + delimiterLength
    if (body.toString('latin1', start, start + 2) === '--') return
    delimiter = findBoundary(body, params.boundary, start)
    // The line break that ends the delimiter reads as an empty first line, which is passed over.
    yield* walkMimeParts(body.subarray(start, delimiter < 0 ? body.length : delimiter), depth + 1)
  }
}
