// Copying a text of megabytes to another thread would hold this one up. So it goes ahead of its message in pieces, with
// time for the windows between them, and a number stands in its place.

/** Characters, which may take two bytes each. */
export const PIECE_LENGTH = 256 * 1024

export interface TextPiece {
  text: number
  piece: string
}

/** The pieces of all long texts in a value, which get the numbers from `first` on; returns the value without them. */
export function* takeTextsOut(value: unknown, first = 0): Generator<TextPiece, unknown> {
  const texts: string[] = []
  const rest = withoutTexts(value, texts, first)
  for (const [index, text] of texts.entries()) {
    for (let at = 0; at < text.length; at += PIECE_LENGTH)
      yield { text: first + index, piece: text.slice(at, at + PIECE_LENGTH) }
  }
  return rest
}

function withoutTexts(value: unknown, texts: string[], first: number): unknown {
  if (typeof value === 'string' && value.length > PIECE_LENGTH)
    return { textAhead: first + texts.push(value) - 1 }
  return mapMembers(value, member => withoutTexts(member, texts, first))
}

/** In the other thread: collects pieces, and puts the texts back where they were. */
export class TextCollector {
  #texts: string[] = []

  add({ text, piece }: TextPiece): void {
    this.#texts[text] = (this.#texts[text] ?? '') + piece
  }

  /** A second call begins anew. */
  putBack(value: unknown): unknown {
    const texts = this.#texts
    this.#texts = []
    const withTexts = (part: unknown): unknown => {
      const { textAhead } = Object(part) as { textAhead?: number }
      return textAhead === undefined ? mapMembers(part, withTexts) : texts[textAhead]
    }
    return texts.length === 0 ? value : withTexts(value)
  }
}

function mapMembers(value: unknown, change: (member: unknown) => unknown): unknown {
  if (Array.isArray(value)) return value.map(change)
  if (value === null || typeof value !== 'object' || Object.getPrototypeOf(value) !== Object.prototype)
    return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, change(member)]))
}
