import type { MessageName, Messages, RequestName, Requests } from '#bridge/channels.ts'
import { channels } from '#platform/channels.ts'
import type { RequestEvent, RequestHandler, Unsubscribe } from '#platform/types.ts'

type Answer<C extends RequestName> = ReturnType<Requests[C]>

/**
 * Answers a page's request; a handler that throws or rejects fails the request.
 * The types say what the app's own pages send, so check what you are about to use.
 */
export function handleRequest<C extends RequestName>(
  channel: C,
  handler: (event: RequestEvent, ...args: Parameters<Requests[C]>) => Answer<C> | Promise<Answer<C>>,
): void {
  channels.handle(channel, handler as RequestHandler)
}

/** Receives a page's fire-and-forget messages until the returned function is called. */
export function onMessage<C extends MessageName>(
  channel: C,
  listener: (event: RequestEvent, ...args: Parameters<Messages[C]>) => void,
): Unsubscribe {
  return channels.on(channel, listener as RequestHandler)
}
