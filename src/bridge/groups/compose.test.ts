/*
 * Checks that the payload a compose page opens with reaches its callback exactly once, whether it
 * comes before or after the page registers. An event emitter stands in for the main process, so
 * the test itself sets the order of the two steps.
 */
import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { test } from 'node:test'
import { createCalls } from '../calls.ts'
import { composeBridge } from './compose.ts'

for (const isEarly of [true, false]) {
  test(`a compose page gets its payload once when that comes ${isEarly ? 'before' : 'after'} it asks`, async () => {
    const main = new EventEmitter()
    const { calls } = createCalls({
      invoke: async () => {},
      send() {},
      on(channel, listener) {
        main.on(channel, listener)
        return () => main.off(channel, listener)
      },
    })
    const { windowAPI } = composeBridge(calls)
    const received: unknown[] = []
    const push = () => main.emit('init-compose-mail-data', { type: 'new' })
    if (isEarly) push()
    windowAPI.onInitData(payload => received.push(payload))
    if (!isEarly) push()
    // Lets callbacks that are already queued as microtasks run first, so a payload handed over
    // that way is counted too.
    await Promise.resolve()
    assert.deepEqual(received, [{ type: 'new' }])
  })
}
