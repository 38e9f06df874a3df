import { decodeBodyPart } from '#main/mime/content/partDecoding.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { envelopeWithin, wrappedEnvelope, wrappedSigned } from '#main/mime/parts/cryptoStructure.ts'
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
  /** The encrypted or signed part as a message of its own. */
  entity: Buffer
  /** What others added below it, the earliest first. */
  note: string
}

/** Null for a message that is encrypted as a whole, or not at all. */
export function unwrapMessage(source: Buffer, { structure }: ParsedMessage): WrappedMessage | null {
  let content = envelopeWithin(structure)
  if (!content) return null
  let part = splitSource(source)
  let node: typeof content | undefined = structure
  const notes: string[] = []
  for (; content && part.parts[0]; content = envelopeWithin(node)) {
    const [inner, ...others] = part.parts
    if (wrappedEnvelope(node)) notes.unshift(...others.map(other => noteOf(source, other)))
    part = inner!
    node = content
  }
  return { entity: entityBytes(source, part), note: notes.join('\n') }
}

/** Null unless the message is a signed one to which others have added below. */
export function unwrapSigned(source: Buffer, { structure }: ParsedMessage): WrappedMessage | null {
  const [signed, ...others] = wrappedSigned(structure) ? splitSource(source).parts : []
  if (!signed) return null
  return {
    entity: entityBytes(source, signed),
    note: others.map(other => noteOf(source, other)).join('\n'),
  }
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

export const textAsShown = (text: string): Shown => ({ html: plainTextToHtml(text), text })

export function withBelow(shown: Shown, below: Shown): Shown {
  return {
    html: [shown.html, below.html].filter(Boolean).join(PART_MARK) || null,
    text: [shown.text, below.text].filter(Boolean).join('\n') || null,
  }
}

/** The note was never encrypted: as bare text it can take nothing out of the content above it. */
export const withNote = (shown: Shown, note: string) => withBelow(shown, textAsShown(note))
