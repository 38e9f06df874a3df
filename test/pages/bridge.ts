/** Stands in for the app's bridge script: the same objects, but the test answers. */
import { createAppBridge } from '#bridge/appBridge.ts'
import { decode, encode } from '#platform/browser/wire.ts'

interface Globals {
  testPlatform: string
  testPost(text: string): void
  testReceive(text: string): void
}

const globals = globalThis as unknown as Globals
/**
 * Requests still waiting for their answer, by id.
 */
const calls = new Map<number, PromiseWithResolvers<unknown>>()
const listeners = new Set<[channel: string, listener: (...payload: unknown[]) => void]>()
/**
 * Ids start at 1, because `send` uses 0 for messages that get no answer.
 */
let lastCall = 0

globals.testReceive = text => {
  const [kind, key, value] = decode(text) as ['answer' | 'failure' | 'event', unknown, unknown]
  if (kind === 'event') {
    // Goes through a copy, so a listener added during an event doesn't hear that same event.
    for (const [channel, listener] of [...listeners]) if (channel === key) listener(...(value as unknown[]))
  } else if (kind === 'failure') calls.get(key as number)?.reject(new Error(value as string))
  else calls.get(key as number)?.resolve(value)
}

// Frames run this script too, but only the top window gets the bridge.
if (window === window.top) {
  const bridge = createAppBridge({
    platform: globals.testPlatform,
    byteUnits: 'gnome',
    pathOfFile: async file => `/home/test/${file.name}`,
    send: (channel, ...args) => globals.testPost(encode([0, channel, args])),
    invoke(channel, ...args) {
      const id = ++lastCall
      calls.set(id, Promise.withResolvers())
      globals.testPost(encode([id, channel, args]))
      return calls.get(id)!.promise.finally(() => calls.delete(id))
    },
    on(channel, listener) {
      // A new pair for each call: a function registered twice is heard twice, and each returned
      // function removes just its own entry.
      const entry: [string, typeof listener] = [channel, listener]
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
  })
  Object.assign(window, bridge)
}
