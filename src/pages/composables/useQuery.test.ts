/*
 * Takes one query through its life with its loads settled by hand: two that overlap, one that an
 * event starts and that fails, then the end of the scope. The fake `channelAPI.on` collects the
 * listeners, so the test can fire them itself.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as settled } from 'node:timers/promises'
import { effectScope, ref } from 'vue'
import { useQuery } from './useQuery.ts'

test('the latest answer wins, the old content stays meanwhile, and nothing is asked after the end', async t => {
  t.mock.method(console, 'error', () => {})
  const listeners = new Set<() => void>()
  const on = (_: string, listener: () => void) => {
    listeners.add(listener)
    return () => listeners.delete(listener)
  }
  Object.assign(globalThis, { window: { channelAPI: { on } } })
  const folder = ref('Inbox')
  const loads: (PromiseWithResolvers<string> & { folder: string })[] = []
  const load = () => {
    loads.push({ ...Promise.withResolvers<string>(), folder: folder.value })
    return loads.at(-1)!.promise
  }
  const scope = effectScope()
  const query = scope.run(() => useQuery(load, { staleOn: ['refresh-all-mail-data-from-db'] }))!

  folder.value = 'Sent'
  await settled()
  // Settled newest first: when 'inbox mail' comes, `latest` is already the second load, so the
  // first is dropped.
  loads[1]!.resolve('sent mail')
  loads[0]!.resolve('inbox mail')
  await settled()
  assert.equal(query.data.value, 'sent mail')

  for (const listener of listeners) listener()
  assert.deepEqual([query.data.value, query.isLoading.value], ['sent mail', true])
  loads[2]!.reject('offline')
  await settled()
  assert.deepEqual([query.data.value, query.error.value], ['sent mail', 'offline'])

  scope.stop()
  folder.value = 'Trash'
  await settled()
  // The second 'Sent' is the event's load; 'Trash' is missing since the watcher stopped with the
  // scope.
  assert.deepEqual([loads.map(({ folder }) => folder), listeners.size], [['Inbox', 'Sent', 'Sent'], 0])
})
