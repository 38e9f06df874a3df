/**
 * What a bridge script has: the connection to the main process, and the way to hand
 * named objects to the page. It runs in a script world that the page cannot reach.
 * Import it only from there: without its binding it throws.
 */
import { decode, encode, HeldTexts, Unread } from '../browser/wire.ts'
import { inPieces } from './posting.ts'
import { turn } from './turn.ts'
import { type JoinedWorlds, joinWorlds } from './worlds.ts'

type Listener = (...payload: never[]) => void

/** What the main process puts into this world before the bridge script runs. */
interface BridgeGlobals {
  shellStart: { processArguments: string[]; platform: string }
  /** Hands one text to the main process. */
  shellPost(text: string): void
  /** The main process calls it with an answer or an event; `key` is the number of the call or the channel. */
  shellReceive(kind: 'answer' | 'failure' | 'event', key: never, text: string): void
  /** Brings a piece of a long text ahead of what it belongs to. */
  shellHold(kind: 'answer' | 'failure' | 'event', held: number, piece: string): void
  /** Files whose paths the main process is looking up. */
  shellFiles: Map<number, File>
}

const globals = globalThis as unknown as BridgeGlobals

export const { processArguments, platform } = globals.shellStart

const postText = inPieces(piece => globals.shellPost(piece))
const calls = new Map<number, PromiseWithResolvers<Unread>>()
const listeners = new Map<string, Set<Listener>>()
let lastCall = 0
let worlds: JoinedWorlds | null = null
/** Long texts of events and failures. Those of answers are held where answers are read. */
const heldTexts = new HeldTexts()
/** Events and the answers behind them, in their order; the first is being taken. */
const arrived: (() => void)[] = []
/** After this long it is the turn of keys and clicks. */
const TAKING_MS = 8

globals.shellFiles = new Map()
globals.shellReceive = (kind, key, text) => {
  const take = () => (kind === 'event' ? tell(key, text) : settle(kind, key, text))
  if (kind !== 'event' && arrived.length === 0) take()
  else if (arrived.push(take) === 1) void takeArrived()
}
globals.shellHold = (kind, held, piece) => {
  if (kind === 'answer') worlds?.hold(held, piece)
  else heldTexts.add(held, piece)
}

async function takeArrived(): Promise<void> {
  await turn()
  for (let started = performance.now(); arrived.length > 0; arrived.shift()) {
    try {
      arrived[0]!()
    } catch (error) {
      console.error('What arrived could not be read:', error)
    }
    // What the page draws for it counts too.
    await null
    if (performance.now() - started < TAKING_MS) continue
    await turn()
    started = performance.now()
  }
}

function tell(channel: string, text: string): void {
  const payload = decode(text, heldTexts.take) as never[]
  for (const listener of [...(listeners.get(channel) ?? [])]) deliver(channel, listener, payload)
}

function settle(kind: 'answer' | 'failure', key: number, text: string): void {
  const call = calls.get(key)
  calls.delete(key)
  if (kind === 'failure') call?.reject(new Error(decode(text, heldTexts.take) as string))
  else call?.resolve(new Unread(text))
}

function deliver(channel: string, listener: Listener, payload: never[]): void {
  try {
    listener(...payload)
  } catch (error) {
    console.error(`A listener of "${channel}" failed:`, error)
  }
}

function post(value: unknown[]): void {
  const longTexts: Iterable<string>[] = []
  const text = encode(value, long => longTexts.push(long) - 1)
  postText(text, longTexts)
}

function call(kind: 'request' | 'path', channel: string, args: unknown[]): Promise<Unread> {
  const id = ++lastCall
  const promise = Promise.withResolvers<Unread>()
  calls.set(id, promise)
  post([kind, id, channel, args])
  return promise.promise
}

/** Puts the object on the page's global object under this name, before the page's scripts run. */
export function expose(name: string, object: object): void {
  if (!worlds) {
    const port = new EventTarget()
    worlds = joinWorlds(port, 'bridge')
    window.dispatchEvent(new MouseEvent('pendravell-bridge', { relatedTarget: port }))
  }
  worlds.expose(name, object)
}

/** Asks the main process; fails with the message of what its handler threw. Only the page can read the answer. */
export function invoke(channel: string, ...args: unknown[]): Promise<unknown> {
  return call('request', channel, args)
}

export function send(channel: string, ...args: unknown[]): void {
  post(['message', 0, channel, args])
}

export function on(channel: string, listener: Listener): () => void {
  const ofChannel = listeners.get(channel) ?? new Set()
  listeners.set(channel, ofChannel)
  ofChannel.add(listener)
  return () => void ofChannel.delete(listener)
}

/** Where a file that the user dropped or picked lies; the empty text for a file made by a page. */
export async function pathOfFile(file: File): Promise<string> {
  const id = lastCall + 1
  globals.shellFiles.set(id, file)
  try {
    return decode((await call('path', '', [])).text) as string
  } finally {
    globals.shellFiles.delete(id)
  }
}
