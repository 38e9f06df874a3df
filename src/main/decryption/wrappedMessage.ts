import { decodeBodyPart } from '#main/mime/content/partDecoding.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { wrappedEnvelope } from '#main/mime/parts/cryptoStructure.ts'
import {
  bodyBytes,
  encodingOf,
  entityBytes,
  type SourcePart,
  splitSource,
} from '#main/mime/parts/splitSource.ts'
import { plainTextToHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { PART_MARK } from '#main/mime/shared/partMark.ts'
import { mailBodySearchText } from '#main/mime/text/mailSearchText.ts'

interface WrappedMessage {
  /** The encrypted part as a message of its own. */
  entity: Buffer
  /** What was added below it. */
  note: string
}

/** Null for a message that is encrypted as a whole, or not at all. */
export function unwrapMessage(source: Buffer, { structure }: ParsedMessage): WrappedMessage | null {
  if (!wrappedEnvelope(structure)) return null
  const [envelope, ...notes] = splitSource(source).parts
  return envelope
    ? { entity: entityBytes(source, envelope), note: notes.map(part => noteOf(source, part)).join('\n') }
    : null
}

function noteOf(source: Buffer, part: SourcePart): string {
  const { value: type, params } = part.contentType
  const text = decodeBodyPart(bodyBytes(source, part), params.charset, encodingOf(part))
  return type === 'text/html' ? mailBodySearchText(text) : text
}

interface Shown {
  html: string | null
  text: string | null
}

export const textAsShown = (text: string): Shown => ({ html: plainTextToHtml(text, { flowed: false }), text })

export function withBelow(shown: Shown, below: Shown): Shown {
  return {
    html: [shown.html, below.html].filter(Boolean).join(PART_MARK) || null,
    text: [shown.text, below.text].filter(Boolean).join('\n') || null,
  }
}

/** The note was never encrypted: as bare text it can take nothing out of the content above it. */
export const withNote = (shown: Shown, note: string) => withBelow(shown, textAsShown(note))
