/*
 * Runs fetchMessagesInBatches against a fake client whose answer waits for a promise and whose
 * byte counter the test moves by hand. Mocked timers let minutes of waiting pass at once.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ImapFlow } from 'imapflow'
import { fetchMessagesInBatches } from './fetchInBatches.ts'

test('a large mail gets the time that it needs on a slow line, and a silent server does not', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  let arrival = Promise.withResolvers<void>()
  let received = 0
  const client = {
    usable: true,
    stats: () => ({ sent: 0, received }),
    async *fetch() {
      await arrival.promise
      yield { uid: 7 }
    },
  } as unknown as ImapFlow
  const arrived: number[] = []
  const fetch = (isPatient: boolean) =>
    fetchMessagesInBatches(client, [7], {}, ({ uid }) => arrived.push(uid), {
      ...{ batchSize: 1, isPatient, rethrowErrors: true },
    })

  const [patient, usual] = [fetch(true), assert.rejects(fetch(false), /timeout/)]
  for (let minutes = 0; minutes < 10; minutes++) {
    // More than the 64 KiB of progress that a patient fetch needs in each 90 seconds. The other
    // fetch ignores the counter and gives up at its first time-out.
    received += 10 * 2 ** 20
    t.mock.timers.tick(60_000)
  }
  await usual
  arrival.resolve()
  await patient
  assert.deepEqual(arrived, [7])

  // The counter now stands still, so the first check at 90 seconds finds no progress.
  arrival = Promise.withResolvers<void>()
  const silent = assert.rejects(fetch(true), /timeout/)
  t.mock.timers.tick(90_000)
  await silent
})
