import type { Readable, Writable } from 'node:stream'
import { Emitter } from '../emitter.ts'
import type { BrowserEvents } from './protocol.ts'

export class BrowserGoneError extends Error {}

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
  readonly #calls = new Map<number, PromiseWithResolvers<unknown>>()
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

  /** Fails when the browser refuses the command or ends before it has answered. */
  call<T>(method: string, params: object = {}, sessionId?: string): Promise<T> {
    if (this.#isClosed) return Promise.reject(new BrowserGoneError(`${method}: the browser has ended`))
    const id = ++this.#lastCall
    const call = Promise.withResolvers<unknown>()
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
    if (reply.method) return this.emit(reply.method, reply.params as never, reply.sessionId)
    const call = this.#calls.get(reply.id ?? 0)
    this.#calls.delete(reply.id ?? 0)
    if (reply.error) call?.reject(new Error(reply.error.message))
    else call?.resolve(reply.result)
  }

  #close(): void {
    this.#isClosed = true
    for (const call of this.#calls.values()) call.reject(new BrowserGoneError('The browser has ended'))
    this.#calls.clear()
  }
}
