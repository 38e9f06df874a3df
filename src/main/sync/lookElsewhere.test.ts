import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { provideSyncCycle } from '#main/connections/AccountSyncSoon.ts'
import { lookElsewhere, noteLookedEverywhere } from './lookElsewhere.ts'

test('another device that files mails all day costs an account with many folders a tenth of its time', async t => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1 })
  t.mock.method(performance, 'now', () => Date.now())
  const startedAt: number[] = []
  provideSyncCycle(async accountId => {
    startedAt.push(Math.round(Date.now() / 1_000))
    await new Promise(end => setTimeout(end, 12_000))
    // A folder that can't be read may be the other one.
    lookElsewhere(accountId)
    noteLookedEverywhere(accountId, 12_000)
    return 'synced'
  })
  noteLookedEverywhere(1, 12_000)
  for (let second = 0; second < 300; second++) {
    lookElsewhere(1)
    t.mock.timers.tick(1_000)
    for (let turn = 0; turn < 5; turn++) await nextTurn()
  }
  assert.deepEqual(startedAt, [5, 137, 269])
})
