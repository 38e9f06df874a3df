import type { EventName, Events, MessageName, Messages, RequestName, Requests } from './channels.ts'

export type Listener = (...payload: unknown[]) => void
export type Unsubscribe = () => void

/** The page's end of the connection to the main process. */
export interface Transport {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  /** What a listener throws is logged, and keeps the event from no other. */
  on(channel: string, listener: Listener): Unsubscribe
}

type Request<C extends RequestName> = (
  ...args: Parameters<Requests[C]>
) => Promise<Awaited<ReturnType<Requests[C]>>>
type Message<C extends MessageName> = (...args: Parameters<Messages[C]>) => void
type Subscription<C extends EventName> = (callback: Events[C]) => Unsubscribe

/**
 * What the API groups make their methods of. A channel that a group names here may
 * also be used through the generic object.
 */
export interface Calls {
  /** For channels that have no method: pages use them by name, through `channelAPI`. */
  allow(...channels: (RequestName | MessageName | EventName)[]): void
  /** Sends its arguments as they are and returns what the main process answers. Only the page can read that, no code here. */
  request<C extends RequestName>(channel: C): Request<C>
  /** Fire-and-forget. */
  message<C extends MessageName>(channel: C): Message<C>
  /** A callback that is subscribed twice runs twice. */
  subscription<C extends EventName>(channel: C): Subscription<C>
}

export interface GenericChannel {
  send<C extends MessageName>(channel: C, ...args: Parameters<Messages[C]>): void
  invoke<C extends RequestName>(
    channel: C,
    ...args: Parameters<Requests[C]>
  ): Promise<Awaited<ReturnType<Requests[C]>>>
  on<C extends EventName>(channel: C, callback: Events[C]): Unsubscribe
}

export function createCalls(transport: Transport): { calls: Calls; generic: GenericChannel } {
  const allowed = new Set<string>()
  const subscribe = (channel: string, callback: unknown) =>
    transport.on(channel, (...payload) => (callback as Listener)(...payload))

  const calls: Calls = {
    allow(...channels) {
      for (const channel of channels) allowed.add(channel)
    },
    request(channel) {
      allowed.add(channel)
      return (...args) => transport.invoke(channel, ...args) as never
    },
    message(channel) {
      allowed.add(channel)
      return (...args) => transport.send(channel, ...args)
    },
    subscription(channel) {
      allowed.add(channel)
      return callback => subscribe(channel, callback)
    },
  }

  const check = (channel: unknown) => {
    if (!isAllowed(channel, allowed)) throw new Error(`Unauthorized IPC channel: ${channel}`)
  }

  const generic: GenericChannel = {
    send(channel, ...args) {
      check(channel)
      transport.send(channel, ...args)
    },
    invoke(channel, ...args) {
      check(channel)
      return transport.invoke(channel, ...args) as never
    },
    on(channel, callback) {
      check(channel)
      return subscribe(channel, callback)
    },
  }

  return { calls, generic }
}

function isAllowed(channel: unknown, allowed: ReadonlySet<string>): boolean {
  if (typeof channel !== 'string' || !channel) {
    console.error(`[Security Error] Invalid IPC channel name: ${typeof channel}`)
    return false
  }
  if (allowed.has(channel)) return true
  console.error(REFUSAL.replace('{channel}', () => channel))
  console.trace('[IPC Channel Stack Trace]')
  return false
}

const REFUSAL = `
╔══════════════════════════════════════════════════════════════════╗

  🚨 SECURITY ERROR: Unauthorized IPC Channel Access

  Channel: "{channel}"
  This channel is not in the IPC whitelist.

  Action Required:
  1. Verify this is a legitimate channel used by the application
  2. If it is, name it in its folder's file below src/bridge/groups
  3. If this is an attack attempt, investigate immediately

  Location: Check the stack trace below for the source

╚══════════════════════════════════════════════════════════════════╝`
