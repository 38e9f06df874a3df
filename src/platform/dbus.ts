import type { EventEmitter } from 'node:events'
import { existsSync } from 'node:fs'
import type { Socket } from 'node:net'
import type { Message, MessageBus } from '@jellybrick/dbus-next'
import type { Unsubscribe } from './types.ts'

interface BusCall {
  destination: string
  path: string
  interface: string
  member: string
  /** Types of the arguments, such as "su". */
  signature?: string
  body?: unknown[]
}

export interface BusSignal {
  interface: string
  member: string
  /** Only those whose first argument is this text. */
  arg0?: string
}

/** A value together with its type, where a service takes values of any type. */
export class Typed {
  readonly signature: string
  readonly value: unknown

  constructor(signature: string, value: unknown) {
    this.signature = signature
    this.value = value
  }
}

/**
 * One of the two message buses of a Linux desktop. It connects when it is first used, and
 * reconnects after the connection was lost; the caller must then subscribe to its signals again.
 */
class DesktopBus {
  readonly #kind: 'session' | 'system'
  #connected: Promise<Connection> | null = null

  constructor(kind: 'session' | 'system') {
    this.#kind = kind
  }

  /** Returns what the service returned; fails with its error, or when there is no bus. */
  async call(call: BusCall): Promise<unknown[]> {
    const connection = await this.#connect()
    return connection.call(call)
  }

  async onSignal(signal: BusSignal, listener: (body: unknown[], path: string) => void): Promise<Unsubscribe> {
    const connection = await this.#connect()
    const rule = Object.entries({ type: 'signal', ...signal })
      .map(([key, value]) => `${key}='${value}'`)
      .join(',')
    const take = (message: Message) => {
      const isMeant =
        message.interface === signal.interface &&
        message.member === signal.member &&
        (signal.arg0 === undefined || message.body[0] === signal.arg0)
      // A signal can come in one breath with the answer that tells what it is about.
      if (isMeant) setImmediate(listener, message.body, message.path)
    }
    connection.bus.on('message', take)
    await connection.call({ ...BUS_ITSELF, member: 'AddMatch', signature: 's', body: [rule] })
    return () => {
      connection.bus.off('message', take)
      connection.call({ ...BUS_ITSELF, member: 'RemoveMatch', signature: 's', body: [rule] }).catch(() => {})
    }
  }

  /** Also when another process takes the service over at once, and knows nothing of what this one was asked. */
  onServiceLost(service: string, listener: () => void): Promise<Unsubscribe> {
    const signal = { interface: BUS_ITSELF.interface, member: 'NameOwnerChanged', arg0: service }
    return this.onSignal(signal, ([, before]) => {
      if (before) listener()
    })
  }

  async emit(signal: Omit<BusCall, 'destination'>): Promise<void> {
    const { bus, newSignal } = await this.#connect()
    bus.send(newSignal(signal))
  }

  #connect(): Promise<Connection> {
    if (!this.#connected) {
      const connected = connect(this.#kind, () => {
        if (this.#connected === connected) this.#connected = null
      })
      this.#connected = connected
    }
    return this.#connected
  }
}

/** Whether there is a session bus at all; what lives on it is another question. */
export function hasSessionBus(): boolean {
  if (process.platform !== 'linux') return false
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder } = process.env
  return Boolean(address) || (Boolean(folder) && existsSync(`${folder}/bus`))
}

export const sessionBus = new DesktopBus('session')
export const systemBus = new DesktopBus('system')

const BUS_ITSELF = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}

interface Connection {
  bus: MessageBus
  newSignal(signal: Omit<BusCall, 'destination'>): Message
  call(call: BusCall): Promise<unknown[]>
}

async function connect(kind: 'session' | 'system', onLost: () => void): Promise<Connection> {
  // Loading it takes longer than everything else that the app's start may wait for.
  const dbus = await import('@jellybrick/dbus-next')
  const bus = kind === 'session' ? dbus.sessionBus() : dbus.systemBus()
  const { promise: lost, reject } = Promise.withResolvers<never>()
  lost.catch(onLost)
  ;(bus as EventEmitter).on('error', reject)
  await Promise.race([lost, new Promise<void>(resolve => bus.once('connect', () => resolve()))])

  // Waiting for signals keeps no process alive, waiting for an answer does.
  const { stream } = (bus as unknown as { _connection: { stream: Socket } })._connection
  stream.once('close', () => reject(new Error(`The ${kind} bus has closed the connection`)))
  stream.unref()
  let pending = 0

  const withVariants = (value: unknown): unknown => {
    if (value instanceof Typed) return new dbus.Variant(value.signature, withVariants(value.value))
    if (Array.isArray(value)) return value.map(withVariants)
    if (value?.constructor !== Object) return value
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withVariants(member)]))
  }
  const createMessage = ({ body = [], ...call }: Omit<BusCall, 'destination'> & { type?: number }) =>
    new dbus.Message({ ...call, body: body.map(withVariants) })

  return {
    bus,
    newSignal: signal => createMessage({ ...signal, type: dbus.MessageType.SIGNAL }),
    async call(call) {
      if (pending++ === 0) stream.ref()
      try {
        const answer = await Promise.race([lost, bus.call(createMessage(call))])
        return answer?.body ?? []
      } finally {
        if (--pending === 0) stream.unref()
      }
    },
  }
}
