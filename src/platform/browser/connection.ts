import type { Readable, Writable } from 'node:stream'
import { Emitter } from '../emitter.ts'
import type { BrowserEvents } from './protocol.ts'

/** What was asked can't be answered any more: the page is closed or the browser has ended. */
export class GoneError extends Error {}

interface Call extends PromiseWithResolvers<unknown> {
  sessionId: string | undefined
}

interface Reply {
  id?: number
  result?: unknown
  error?: { message: string }
  method?: keyof BrowserEvents
  params?: never
  sessionId?: string
}

/** The pipe to the browser: JSON messages, each ended by a zero byte. */
export class BrowserConnection extends Emitter<BrowserEvents> {
  readonly #input: Writable
  readonly #calls = new Map<number, Call>()
  #lastCall = 0
  #partial: Buffer[] = []
  #isClosed = false

  constructor(input: Writable, output: Readable) {
    super()
    this.#input = input
    output.on('data', (chunk: Buffer) => this.#read(chunk))
    output.on('close', () => this.#close())
    // A broken pipe means that the browser has ended; 'close' follows.
    output.on('error', () => {})
    input.on('error', () => {})
  }

  /** Nothing can be asked any more; the browser's process may still be on its way out. */
  get isClosed(): boolean {
    return this.#isClosed
  }

  /** Fails when the browser refuses the command, or when the page or the browser ends before the answer. */
  call<T>(method: string, params: object = {}, sessionId?: string): Promise<T> {
    if (this.#isClosed) return Promise.reject(new GoneError(`${method}: the browser has ended`))
    const id = ++this.#lastCall
    const call = { ...Promise.withResolvers<unknown>(), sessionId }
    this.#calls.set(id, call)
    this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    return call.promise as Promise<T>
  }

  /** For commands that don't matter any more once their page is gone. */
  tell(method: string, params: object = {}, sessionId?: string): void {
    this.call(method, params, sessionId).catch(() => {})
  }

  #read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end)
      const message = this.#partial.length ? Buffer.concat([...this.#partial, last]) : last
      this.#partial = []
      this.#take(JSON.parse(message.toString()) as Reply)
      start = end + 1
    }
    if (start < chunk.length) this.#partial.push(chunk.subarray(start))
  }

  #take(reply: Reply): void {
    if (reply.method) {
      // The browser leaves the open questions to a closed page unanswered.
      if (reply.method === 'Target.detachedFromTarget')
        this.#abandon((reply.params as unknown as { sessionId: string }).sessionId)
      return this.emit(reply.method, reply.params as never, reply.sessionId)
    }
    const call = this.#calls.get(reply.id ?? 0)
    this.#calls.delete(reply.id ?? 0)
    if (reply.error) call?.reject(new Error(reply.error.message))
    else call?.resolve(reply.result)
  }

  #close(): void {
    this.#isClosed = true
    this.#abandon()
  }

  /** Without a session: every call. */
  #abandon(sessionId?: string): void {
    for (const [id, call] of this.#calls) {
      if (sessionId !== undefined && call.sessionId !== sessionId) continue
      this.#calls.delete(id)
      call.reject(new GoneError('The page is gone'))
    }
  }
}
