/*
 * Tests `createCalls` on a transport in memory, which is made anew before each test: outgoing
 * calls land in `sent`, open subscriptions in `listeners`. A refused channel has to throw before
 * it leaves a trace in either.
 */
import assert from 'node:assert/strict'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { createCalls, type GenericChannel, type Listener } from './calls.ts'

let listeners: [channel: string, Listener][]
let sent: unknown[][]
let generic: GenericChannel

beforeEach(() => {
  listeners = []
  sent = []
  const transport = {
    invoke: async (...call: unknown[]) => sent.push(call),
    send: (...call: unknown[]) => void sent.push(call),
    on(channel: string, listener: Listener) {
      const entry: [string, Listener] = [channel, listener]
      listeners.push(entry)
      return () => {
        // Compares the entry, not the listener, so that ending one of two equal subscriptions
        // keeps the other.
        listeners = listeners.filter(other => other !== entry)
      }
    },
  }
  const created = createCalls(transport)
  // No group runs here, so these three names are the whole list.
  created.calls.allow('store-get', 'show-toast', 'app-settings-updated')
  generic = created.generic
})

afterEach(() => mock.restoreAll())

test('the generic object passes exactly the channels on its list', async () => {
  const errors = mock.method(console, 'error', () => {})
  mock.method(console, 'trace', () => {})
  await generic.invoke('store-get', 'appSettings')

  // The typed signatures would not compile with these channels, but a page's script is not bound
  // by types.
  const use = generic as unknown as Record<string, (channel: unknown) => void>
  // Names must match exactly: a capital letter or a trailing colon is enough for a refusal.
  for (const [method, channel] of [
    ['invoke', 'security:get-database-key'],
    ['invoke', 'Store-get'],
    ['send', 'store-get:'],
    ['on', 42],
  ] as const) {
    assert.throws(() => use[method]!(channel), { message: `Unauthorized IPC channel: ${channel}` })
  }
  assert.deepEqual(sent, [['store-get', 'appSettings']])
  assert.deepEqual(listeners, [])
  assert.match(errors.mock.calls[0]!.arguments[0], /Channel: "security:get-database-key"/)
  // The last case was 42: for a name that is no string, the log gets its type and not its value.
  assert.equal(errors.mock.calls.at(-1)!.arguments[0], '[Security Error] Invalid IPC channel name: number')
})
