import { PIECE_LENGTH, TextCollector, type TextPiece, takeTextsOut } from '#main/foundation/textPieces.ts'
import type { Request } from './tasks.ts'

/**
 * Copying a batch of some megabytes to a worker would stop the main thread for longer
 * than a frame, so its entries go ahead of it in parts, and long texts in pieces.
 */
export type Message =
  Request | { type: 'part'; id: number; entries: unknown[] } | ({ type: 'piece'; id: number } & TextPiece)

const PART_BYTES = 512 * 1024
/** What a value costs at least. */
const VALUE_BYTES = 16

/** The messages that carry a request: its parts and pieces, if any, and then the request with the last entries. */
export function* messagesFor(request: Request): Generator<Message, void> {
  const { id } = request
  let textsSent = 0
  function* withTextsAhead(value: unknown): Generator<Message, unknown> {
    if (sizeOf(value) <= PIECE_LENGTH) return value
    const pieces = takeTextsOut(value, textsSent)
    for (;;) {
      const { value: piece, done } = pieces.next()
      if (done) return piece
      const sent = piece as TextPiece
      textsSent = sent.text + 1
      yield { type: 'piece', id, ...sent }
    }
  }

  const list = listOf(request)
  if (!list) {
    yield (yield* withTextsAhead(request)) as Request
    return
  }
  let entries: unknown[] = []
  let bytes = 0
  for (const [index, entry] of list.entries()) {
    entries.push(yield* withTextsAhead(entry))
    bytes += sizeOf(entries.at(-1))
    if (bytes < PART_BYTES || index === list.length - 1) continue
    yield { type: 'part', id, entries }
    entries = []
    bytes = 0
  }
  yield withList(request, entries)
}

/** Puts requests together again; returns null for what goes ahead of one. */
export function createMessageReader(): (message: Message) => Request | null {
  let early = { id: 0, entries: [] as unknown[], texts: new TextCollector() }
  return message => {
    if (early.id !== message.id) early = { id: message.id, entries: [], texts: new TextCollector() }
    const { entries, texts } = early
    if (message.type === 'piece') {
      texts.add(message)
      return null
    }
    if (message.type === 'part') {
      early.entries = entries.concat(message.entries)
      return null
    }
    const whole = entries.length === 0 ? message : withList(message, entries.concat(listOf(message)))
    return texts.putBack(whole) as Request
  }
}

function listOf(request: Request): unknown[] | null {
  if (request.type === 'batch') return request.statements
  return request.type === 'prepared-batch' ? request.paramsList : null
}

function withList(request: Request, list: unknown[]): Request {
  const name = request.type === 'batch' ? 'statements' : 'paramsList'
  return { ...request, [name]: list } as Request
}

function sizeOf(value: unknown): number {
  if (typeof value === 'string') return VALUE_BYTES + value.length
  if (value instanceof Uint8Array) return VALUE_BYTES + value.byteLength
  if (typeof value !== 'object' || value === null) return VALUE_BYTES
  return Object.values(value).reduce((sum: number, member) => sum + sizeOf(member), VALUE_BYTES)
}
