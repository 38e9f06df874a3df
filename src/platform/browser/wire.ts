/**
 * How values travel between a page's bridge and the main process: as JSON, with
 * what JSON lacks (bytes, dates, maps, sets, undefined in lists) marked by a key that no
 * real record has.
 */
const MARK = '\0type'
const MARK_IN_JSON = '\\u0000type'

type Marked = { [MARK]: 'undefined' | 'date' | 'map' | 'set' | 'bytes'; value?: unknown }

export function encode(value: unknown): string {
  return JSON.stringify(value === undefined ? { [MARK]: 'undefined' } : mark(value))
}

export function decode(text: string): unknown {
  const value: unknown = JSON.parse(text)
  return text.includes(MARK_IN_JSON) ? unmark(value) : value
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
function mark(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return markList(value)
  if (value instanceof Date) return { [MARK]: 'date', value: value.getTime() }
  if (value instanceof Map) return { [MARK]: 'map', value: mark([...value]) }
  if (value instanceof Set) return { [MARK]: 'set', value: mark([...value]) }
  if (value instanceof ArrayBuffer) return markBytes(new Uint8Array(value))
  if (ArrayBuffer.isView(value)) {
    return markBytes(new Uint8Array(value.buffer, value.byteOffset, value.byteLength))
  }
  let copy: Record<string, unknown> | null = null
  for (const [key, item] of Object.entries(value)) {
    const marked = mark(item)
    if (marked === item) continue
    copy ??= { ...value }
    copy[key] = marked
  }
  return copy ?? value
}

function markList(list: unknown[]): unknown[] {
  let copy: unknown[] | null = null
  for (let i = 0; i < list.length; i++) {
    const marked = list[i] === undefined ? { [MARK]: 'undefined' } : mark(list[i])
    if (marked === list[i]) continue
    copy ??= [...list]
    copy[i] = marked
  }
  return copy ?? list
}

function unmark(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (MARK in value) return restore(value as Marked)
  for (const [key, item] of Object.entries(value)) {
    ;(value as Record<string, unknown>)[key] = unmark(item)
  }
  return value
}

function restore(marked: Marked): unknown {
  switch (marked[MARK]) {
    case 'undefined':
      return undefined
    case 'date':
      return new Date((marked.value as number | null) ?? Number.NaN)
    case 'map':
      return new Map(unmark(marked.value) as [unknown, unknown][])
    case 'set':
      return new Set(unmark(marked.value) as unknown[])
    case 'bytes':
      return readBytes(marked.value as string)
  }
}

// Both ends run this module; each has one of the two ways.
function markBytes(bytes: Uint8Array): Marked {
  const value = globalThis.Buffer
    ? Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
    : (bytes as Uint8Array & { toBase64(): string }).toBase64()
  return { [MARK]: 'bytes', value }
}

function readBytes(text: string): Uint8Array {
  if (globalThis.Buffer) return new Uint8Array(Buffer.from(text, 'base64'))
  return (Uint8Array as typeof Uint8Array & { fromBase64(text: string): Uint8Array }).fromBase64(text)
}
