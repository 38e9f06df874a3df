/*
 * Joins the app, which registers through `channels`, with the pages, whose calls come in through
 * `answerRequest` and `receiveMessage`. Both ask the guard before they look up who is registered.
 * A request has one handler, and its failure goes back to the page; a message can have several
 * listeners, and a refused one is dropped without a word.
 */
import type { Channels, RequestEvent, RequestHandler } from './types.ts'

type Guard = Parameters<Channels['setGuard']>[0]

const handlers = new Map<string, RequestHandler>()
const listeners = new Map<string, Set<RequestHandler>>()
// Nobody is let in before the app has said who may.
let guard: Guard = () => 'The app takes no calls yet'
let isClosed = false

export const channels: Channels = {
  handle(channel, handler) {
    if (handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already`)
    handlers.set(channel, handler)
  },
  removeHandler(channel) {
    handlers.delete(channel)
  },
  on(channel, listener) {
    const ofChannel = listeners.get(channel) ?? new Set()
    listeners.set(channel, ofChannel)
    // The same function added twice is kept once, and either unsubscribe then removes it.
    ofChannel.add(listener)
    return () => void ofChannel.delete(listener)
  },
  setGuard(newGuard) {
    guard = newGuard
  },
  close() {
    isClosed = true
  },
}

/** Answers what a page has asked; fails with the text that the page gets to see. */
export async function answerRequest(event: RequestEvent, channel: string, args: unknown[]): Promise<unknown> {
  // Never settles, so after closing a page gets neither an answer nor an error.
  if (isClosed) return new Promise(() => {})
  const refusal = guard(event, channel, 'request')
  if (refusal !== null) throw new Error(refusal)
  const handler = handlers.get(channel)
  if (!handler) throw new Error(`No handler for "${channel}"`)
  try {
    return await handler(event, ...(args as never[]))
  } catch (error) {
    console.error(`The request "${channel}" failed:`, error)
    throw error
  }
}

export function receiveMessage(event: RequestEvent, channel: string, args: unknown[]): void {
  if (isClosed || guard(event, channel, 'message') !== null) return
  // Goes through a copy, so that listeners added or removed meanwhile do not change this round.
  for (const listener of [...(listeners.get(channel) ?? [])]) {
    try {
      listener(event, ...(args as never[]))
    } catch (error) {
      console.error(`A listener of the message "${channel}" failed:`, error)
    }
  }
}
