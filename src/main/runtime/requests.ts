import type { MessageName, Messages, RequestName, Requests } from '#bridge/channels.ts'
import { channels } from '#platform/channels.ts'
import type { RequestEvent, RequestHandler, Unsubscribe } from '#platform/types.ts'

type Answer<C extends RequestName> = ReturnType<Requests[C]>

/**
 * Returns a page's request; a handler that throws or rejects fails the request.
 * The types say what the app's own pages send, so check what you are about to use.
 */
type Handler<C extends RequestName> = (
  event: RequestEvent,
  ...args: Parameters<Requests[C]>
) => Answer<C> | Promise<Answer<C>>

export type MessageListener<C extends MessageName> = (
  event: RequestEvent,
  ...args: Parameters<Messages[C]>
) => void

/** Some handlers by their channels; a module declares its own with `satisfies Handlers`. */
export type Handlers = { [C in RequestName]?: Handler<C> }

/** What a folder's `subsystem.ts` tells the app. It compiles only with a handler for each of `OwnRequests`. */
export interface Subsystem<OwnRequests> {
  requests: { [C in keyof OwnRequests]: C extends RequestName ? Handler<C> : never }
  messages?: { [C in MessageName]?: MessageListener<C> }
  /** Runs once as the app loads, before the database is open: for subscribing to other folders. */
  join?(): void
  /** The wall clock was set back: every wait that is stored as a moment would last longer by the step. */
  onClockStepBack?(stepMs: number): void
}

export function handleRequests(handlers: Handlers): void {
  for (const [channel, handler] of Object.entries(handlers))
    channels.handle(channel, handler as RequestHandler)
}

/** Receives a page's fire-and-forget messages until the returned function is called. */
export function onMessage<C extends MessageName>(channel: C, listener: MessageListener<C>): Unsubscribe {
  return channels.on(channel, listener as RequestHandler)
}
