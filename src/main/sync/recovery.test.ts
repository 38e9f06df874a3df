/*
 * Runs the two recovery runners on stub steps that write to arrays and counters, so the order and
 * number of steps can be compared without accounts or a network. One test sends overlapping
 * requests to the connectivity catch-up and reads the shared log. The other takes the wake
 * recovery through a table of sleeps and checks whether a catch-up followed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createConnectivityCatchUp } from './recovery/ConnectivityCatchUp.ts'
import { createWakeRecovery } from './recovery/WakeRecovery.ts'

test('requests during a catch-up share one following run, which leaves nothing out', async t => {
  t.mock.method(console, 'error', () => {})
  const log: string[] = []
  const catchUp = createConnectivityCatchUp({
    replayPendingWork: async () => {
      log.push('replay')
      throw new Error('the queue is broken')
    },
    recoverLiveSync: () => log.push('live'),
    syncAll: () => log.push('sync'),
    refreshWindows: () => log.push('refresh'),
  })
  // The first request starts at once, without a live step. The other three wait together, and as
  // their flags are joined with &&, the plain requests among them bring 'live' into the second
  // run.
  const runs = [catchUp({ liveSyncDone: true }), catchUp({ liveSyncDone: true }), catchUp(), catchUp()]
  await Promise.all(runs)
  assert.deepEqual(log, ['replay', 'sync', 'refresh', 'replay', 'live', 'sync', 'refresh'])
  await catchUp({ liveSyncDone: true })
  // Seven entries so far, plus replay, sync and refresh.
  assert.equal(log.length, 10)
})

test('a wake catches up after a long sleep or a rebuilt connection, and stops offline', async () => {
  // 60,000 ms lies exactly on the bound for a long sleep and counts as one; 30,000 ms needs a
  // rebuilt connection.
  const cases: [name: string, sleptMs: number, online: boolean, restarted: number[], catchUps: number][] = [
    ['short sleep, all alive', 30_000, true, [], 0],
    ['short sleep, one rebuilt', 30_000, true, [4], 1],
    ['long sleep', 60_000, true, [], 1],
    ['offline', 3_600_000, false, [4], 0],
  ]
  for (const [name, sleptMs, online, restarted, expected] of cases) {
    let catchUps = 0
    const announced: boolean[] = []
    const recover = createWakeRecovery({
      isLeaving: () => false,
      log: () => {},
      // A failing step is logged and passed over, so the cases below still reach their catch-up.
      retirePool: () => {
        throw new Error('no pool')
      },
      waitForNetwork: async () => online,
      announceNetworkStatus: isOnline => announced.push(isOnline),
      recoverLiveSync: async () => ({ restarted }),
      catchUp: async () => {
        catchUps++
      },
    })
    await recover({ kind: 'resume', sleptMs })
    assert.equal(catchUps, expected, name)
    assert.deepEqual(announced, [online], name)
  }
})
