import { isMainThread, parentPort } from 'node:worker_threads'
import { errorMessage } from '#main/foundation/failures.ts'
import { asBuffer } from '../raw/MimeRaw.ts'
import type { AnswerToThread, ThreadQuestion } from './parserMessages.ts'

// The main thread alone has the database and the keys in it. A parser thread asks it for what its message needs, and
// has the answer in memory only.

const SHARED_FROM_BYTES = 64 * 1024

const answers = new Map<string, (...args: never[]) => unknown>()
const open = new Map<number, PromiseWithResolvers<unknown>>()
let asked = 0

/** The same function, which runs on the main thread, whoever calls it. */
export function onMainThread<Args extends unknown[], Result>(
  name: string,
  answer: (...args: Args) => Promise<Result> | Result,
): (...args: Args) => Promise<Result> {
  if (isMainThread) {
    answers.set(name, answer)
    return async (...args) => answer(...args)
  }
  return (...args) => {
    const id = ++asked
    const waiting = Promise.withResolvers<unknown>()
    open.set(id, waiting)
    parentPort!.postMessage({ question: name, id, args } satisfies ThreadQuestion)
    return waiting.promise as Promise<Result>
  }
}

export async function answerThread({ question, id, args }: ThreadQuestion): Promise<AnswerToThread> {
  try {
    return { answerTo: id, result: await answers.get(question)!(...(withBuffers(args) as never[])) }
  } catch (error) {
    return { answerTo: id, error: errorMessage(error) }
  }
}

export function takeAnswer({ answerTo, result, error }: AnswerToThread): void {
  const waiting = open.get(answerTo)
  open.delete(answerTo)
  if (error === undefined) waiting?.resolve(withBuffers(result))
  else waiting?.reject(new Error(error))
}

/** A clone has plain arrays in place of its buffers. */
export const withBuffers = (clone: unknown) => mapBytes(clone, asBuffer)

/** Puts long content where both threads see it, so that the main one need not copy it. */
export const withSharedBytes = (result: unknown) =>
  mapBytes(result, bytes => {
    if (bytes.length < SHARED_FROM_BYTES || bytes.buffer instanceof SharedArrayBuffer) return bytes
    const shared = new Uint8Array(new SharedArrayBuffer(bytes.length))
    shared.set(bytes)
    return shared
  })

/**
 * A body stands several times in what a parser thread finds out, and the main one is held up by each text that is copied
 * to it. Only an object is copied once, however often it is named.
 */
export function withEachTextOnce(result: unknown): unknown {
  const copied = new Map<string, unknown>()
  return mapLeaves(result, leaf => {
    if (typeof leaf !== 'string' || leaf.length < SHARED_FROM_BYTES) return leaf
    if (!copied.has(leaf)) copied.set(leaf, Object(leaf))
    return copied.get(leaf)
  })
}

export const withTexts = (clone: unknown) =>
  mapLeaves(clone, leaf => (leaf instanceof String ? leaf.valueOf() : leaf))

const mapBytes = (value: unknown, change: (bytes: Uint8Array) => Uint8Array) =>
  mapLeaves(value, leaf => (leaf instanceof Uint8Array ? change(leaf) : leaf))

function mapLeaves(value: unknown, change: (leaf: unknown) => unknown): unknown {
  if (Array.isArray(value)) return value.map(item => mapLeaves(item, change))
  if (value === null || typeof value !== 'object' || Object.getPrototypeOf(value) !== Object.prototype)
    return change(value)
  return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, mapLeaves(item, change)]))
}
