/**
 * How values travel between a page's bridge and the main process: as JSON, with
 * what JSON lacks (bytes, dates, maps, sets, undefined in lists) marked by a key that no
 * real record has.
 */
const MARK = '\0type'
const MARK_IN_JSON = '\\u0000type'

/** More in one go holds either end, or the browser between them, for a moment that a person notices. */
const PIECE_LENGTH = 60_000

type Marked = { [MARK]: 'undefined' | 'date' | 'map' | 'set' | 'bytes' | 'text' | 'json'; value?: unknown }

/** Takes a long text, which travels ahead in pieces, and returns the number that stands for it. */
type Hold = (pieces: Iterable<string>) => number
/** Returns what was held under the number. */
type Take = (held: number) => string

export function encode(value: unknown, hold?: Hold): string {
  const text = JSON.stringify(value === undefined ? { [MARK]: 'undefined' } : mark(value, hold))
  return hold && text.length > PIECE_LENGTH
    ? JSON.stringify({ [MARK]: 'json', value: hold(piecesOf(text)) } satisfies Marked)
    : text
}

export function decode(text: string, take?: Take): unknown {
  const value: unknown = JSON.parse(text)
  return text.includes(MARK_IN_JSON) ? unmark(value, take) : value
}

export const isLong = (value: unknown): value is string =>
  typeof value === 'string' && value.length > PIECE_LENGTH

export function* piecesOf(text: string): Generator<string> {
  for (let at = 0; at < text.length; ) {
    let end = at + PIECE_LENGTH
    // Half a character would not arrive.
    while (/[\ud800-\udbff]/.test(text.charAt(end - 1))) end++
    yield text.slice(at, end)
    at = end
  }
}

/** Each piece stands for whole groups of three bytes, so that they join without a seam. */
export function* base64PiecesOf(bytes: Uint8Array): Generator<string> {
  const length = (PIECE_LENGTH / 4) * 3
  for (let at = 0; at < bytes.length; at += length) yield base64Of(bytes.subarray(at, at + length))
}

/** Puts together the pieces of long texts until what they belong to is read. */
export class HeldTexts {
  readonly #texts = new Map<number, string>()

  add(held: number, piece: string): void {
    this.#texts.set(held, (this.#texts.get(held) ?? '') + piece)
  }

  readonly take: Take = held => {
    const text = this.#texts.get(held)!
    this.#texts.delete(held)
    return text
  }
}

/**
 * A text that is given out in pieces, and only once: a page's, which the bridge passes on, or one that the main process
 * makes out of bytes while it leaves.
 */
export class PiecedText {
  #pieces: Iterable<string> | null

  constructor(pieces: Iterable<string>) {
    this.#pieces = pieces
  }

  take(): Iterable<string> {
    const pieces = this.#pieces
    this.#pieces = null
    if (!pieces) throw new Error('A long text can only be sent once')
    return pieces
  }

  toJSON(): never {
    throw new Error('A text in pieces can only be read where it arrives')
  }
}

/** A value that the bridge passes on to the page as it came, since reading and copying it there costs as much again. */
export class Unread {
  readonly text: string

  constructor(text: string) {
    this.text = text
  }

  toJSON(): never {
    throw new Error('Only the page can read an answer')
  }
}

/** Returns the very same value when JSON can carry it, so large plain values are never copied. */
function mark(value: unknown, hold?: Hold): unknown {
  if (hold && isLong(value)) return { [MARK]: 'text', value: hold(piecesOf(value)) } satisfies Marked
  if (hold && value instanceof PiecedText)
    return { [MARK]: 'text', value: hold(value.take()) } satisfies Marked
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return markList(value, hold)
  if (value instanceof Date) return { [MARK]: 'date', value: value.getTime() }
  if (value instanceof Map) return { [MARK]: 'map', value: mark([...value], hold) }
  if (value instanceof Set) return { [MARK]: 'set', value: mark([...value], hold) }
  if (value instanceof ArrayBuffer) return markBytes(new Uint8Array(value), hold)
  if (ArrayBuffer.isView(value)) {
    return markBytes(new Uint8Array(value.buffer, value.byteOffset, value.byteLength), hold)
  }
  let copy: Record<string, unknown> | null = null
  for (const [key, item] of Object.entries(value)) {
    const marked = mark(item, hold)
    if (marked === item) continue
    copy ??= { ...value }
    copy[key] = marked
  }
  return copy ?? value
}

function markList(list: unknown[], hold?: Hold): unknown[] {
  let copy: unknown[] | null = null
  for (let i = 0; i < list.length; i++) {
    const marked = list[i] === undefined ? { [MARK]: 'undefined' } : mark(list[i], hold)
    if (marked === list[i]) continue
    copy ??= [...list]
    copy[i] = marked
  }
  return copy ?? list
}

function unmark(value: unknown, take?: Take): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (MARK in value) return restore(value as Marked, take)
  for (const [key, item] of Object.entries(value)) {
    ;(value as Record<string, unknown>)[key] = unmark(item, take)
  }
  return value
}

function restore({ [MARK]: type, value }: Marked, take?: Take): unknown {
  switch (type) {
    case 'undefined':
      return undefined
    case 'date':
      return new Date((value as number | null) ?? Number.NaN)
    case 'map':
      return new Map(unmark(value, take) as [unknown, unknown][])
    case 'set':
      return new Set(unmark(value, take) as unknown[])
    case 'bytes':
      return readBytes(unmark(value, take) as string)
    case 'text':
      return take?.(value as number)
    case 'json':
      return take && decode(take(value as number), take)
  }
}

function markBytes(bytes: Uint8Array, hold?: Hold): Marked {
  if (!hold || bytes.length <= PIECE_LENGTH) return { [MARK]: 'bytes', value: base64Of(bytes) }
  return { [MARK]: 'bytes', value: mark(new PiecedText(base64PiecesOf(bytes)), hold) }
}

// Both ends run this module; each has one of the two ways.
function base64Of(bytes: Uint8Array): string {
  return globalThis.Buffer
    ? Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
    : (bytes as Uint8Array & { toBase64(): string }).toBase64()
}

function readBytes(text: string): Uint8Array {
  if (globalThis.Buffer) return new Uint8Array(Buffer.from(text, 'base64'))
  return (Uint8Array as typeof Uint8Array & { fromBase64(text: string): Uint8Array }).fromBase64(text)
}
