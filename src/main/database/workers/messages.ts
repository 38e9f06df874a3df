import type { Request } from './tasks.ts'

/**
 * Copying a batch of some megabytes to a worker would stop the main thread for longer
 * than a frame, so its entries go ahead of it in parts.
 */
export type Message = Request | { type: 'part'; id: number; entries: unknown[] }

const PART_BYTES = 512 * 1024
/** What a value costs at least. */
const VALUE_BYTES = 16

/** The messages that carry a request: its parts, if any, and then the request with the last entries. */
export function* messagesFor(request: Request): Generator<Message, void> {
  const list = listOf(request) ?? []
  let start = 0
  let bytes = 0
  for (const [index, entry] of list.entries()) {
    bytes += sizeOf(entry)
    if (bytes < PART_BYTES) continue
    yield { type: 'part', id: request.id, entries: list.slice(start, index + 1) }
    start = index + 1
    bytes = 0
  }
  yield start === 0 ? request : withList(request, list.slice(start))
}

/** Puts requests together again; returns null for a part. */
export function createMessageReader(): (message: Message) => Request | null {
  let early: { id: number; entries: unknown[] } | null = null
  return message => {
    const before = early?.id === message.id ? early.entries : []
    if (message.type === 'part') {
      early = { id: message.id, entries: before.concat(message.entries) }
      return null
    }
    early = null
    return before.length === 0 ? message : withList(message, before.concat(listOf(message)))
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
