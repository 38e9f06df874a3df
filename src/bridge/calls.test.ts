import assert from 'node:assert/strict'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { createCalls, type GenericChannel } from './calls.ts'
import type { Listener } from './subscriptions.ts'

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
        listeners = listeners.filter(other => other !== entry)
      }
    },
  }
  const created = createCalls(transport)
  created.calls.allow('store-get', 'show-toast', 'app-settings-updated')
  generic = created.generic
})

afterEach(() => mock.restoreAll())

function push(channel: string, ...payload: unknown[]): void {
  for (const [name, listener] of listeners) if (name === channel) listener(...payload)
}

test('the generic object passes exactly the channels on its list', async () => {
  const errors = mock.method(console, 'error', () => {})
  mock.method(console, 'trace', () => {})
  await generic.invoke('store-get', 'appSettings')

  const use = generic as unknown as Record<string, (channel: unknown) => void>
  for (const [method, channel] of [
    ['invoke', 'security:get-database-key'],
    ['invoke', 'Store-get'],
    ['send', 'store-get:'],
    ['on', ''],
    ['once', 42],
  ] as const) {
    assert.throws(() => use[method]!(channel), { message: `Unauthorized IPC channel: ${channel}` })
  }
  assert.deepEqual(sent, [['store-get', 'appSettings']])
  assert.deepEqual(listeners, [])
  assert.match(errors.mock.calls[0]!.arguments[0], /Channel: "security:get-database-key"/)
  assert.equal(errors.mock.calls.at(-1)!.arguments[0], '[Security Error] Invalid IPC channel name: number')
})

test('callbacks of a channel share one listener, in their order', () => {
  const calls: string[] = []
  mock.method(console, 'error', () => calls.push('error'))
  const first = generic.on('app-settings-updated', () => {
    calls.push('first')
    second()
    throw new Error('broken')
  })
  const second = generic.on('app-settings-updated', () => calls.push('second'))
  assert.equal(listeners.length, 1)

  push('app-settings-updated', {})
  assert.deepEqual(calls, ['first', 'error', 'second'])
  push('app-settings-updated', {})
  assert.deepEqual(calls.slice(3), ['first', 'error'])

  first()
  assert.equal(listeners.length, 0)
  generic.on('app-settings-updated', () => {})
  first()
  assert.equal(listeners.length, 1)
})

test('once delivers one event, also to a callback that throws', () => {
  const errors = mock.method(console, 'error', () => {})
  let calls = 0
  generic.once('show-toast', () => {
    calls++
    throw new Error('broken')
  })
  push('show-toast')
  push('show-toast')
  assert.equal(calls, 1)
  assert.equal(errors.mock.callCount(), 1)
  assert.equal(listeners.length, 0)
})

test('once with the same callback again moves it', () => {
  const warnings = mock.method(console, 'warn', () => {})
  let calls = 0
  const callback = () => {
    calls++
  }
  generic.once('show-toast', callback)
  const cancel = generic.once('app-settings-updated', callback)
  assert.equal(warnings.mock.callCount(), 1)
  push('show-toast')
  assert.equal(calls, 0)
  cancel()
  push('app-settings-updated', {})
  assert.equal(calls, 0)
})
