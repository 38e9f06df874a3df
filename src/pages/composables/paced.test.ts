/*
 * Drives `paced` with mocked timers and a hand-set clock. The work hands out promises that the
 * test settles itself, so the number of runs can be read between any two steps.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as settled } from 'node:timers/promises'
import { effectScope } from 'vue'
import { paced } from './paced.ts'

test('calls during long work come together in one more run, which waits the longer the longer the work took', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  let now = 0
  t.mock.method(performance, 'now', () => now)
  const runs: PromiseWithResolvers<void>[] = []
  const scope = effectScope()
  const work = () => {
    runs.push(Promise.withResolvers())
    return runs.at(-1)!.promise
  }
  // `paced` calls `onScopeDispose`, which needs an active scope; outside a component this one
  // takes its place.
  const refresh = scope.run(() => paced(work, 150))!
  const pass = async (ms: number) => {
    t.mock.timers.tick(ms)
    // Only `setTimeout` is mocked, so this real `setImmediate` still lets promise callbacks run.
    await settled()
    return runs.length
  }

  refresh()
  refresh()
  refresh()
  assert.equal(await pass(5000), 1)
  now = 100
  runs[0]!.resolve()
  await settled()
  assert.equal(await pass(999), 1)
  assert.equal(await pass(1), 2)

  runs[1]!.resolve()
  await settled()
  refresh()
  assert.equal(await pass(150), 3)

  refresh()
  scope.stop()
  runs[2]!.resolve()
  await settled()
  assert.equal(await pass(5000), 3)
})
