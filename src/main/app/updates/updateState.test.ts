/*
 * Drives UpdateState through its phases with direct calls and checks the message each one returns.
 * Before each test the state already offers 1.1.0, so every test starts in the phase 'available'
 * with nothing dismissed. Time is the variable now behind a mocked Date.now, which a test moves by
 * hand.
 */
import assert from 'node:assert/strict'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { UPDATE_REMIND_AFTER_MS, UpdateState } from './updateState.ts'

const release = { version: '1.1.0' }

let now: number
let state: UpdateState

beforeEach(() => {
  now = 1_000_000_000
  mock.method(Date, 'now', () => now)
  state = new UpdateState()
  state.available(release, { userInitiated: false })
})

afterEach(() => mock.restoreAll())

test('a check leaves a download of the same version alone, and replaces that of another', () => {
  state.downloadStarted()
  state.progress({ percent: 10, transferred: 1, total: 10 })
  const again = state.available({ ...release, notes: 'new' }, { userInitiated: false })
  assert.equal(again.state.phase, 'downloading')
  assert.equal(again.state.progress?.percent, 10)
  // The newer info is taken over even though phase and progress stay.
  assert.equal(again.state.info?.notes, 'new')
  assert.equal(state.notAvailable(), null)

  state.downloaded(release)
  // Even a finished download gives way once the version differs.
  assert.equal(state.available({ version: '1.2.0' }, { userInitiated: false }).state.phase, 'available')
})

test('a failed download can be started again', () => {
  state.downloadStarted()
  assert.equal(state.downloadFailed('offline')?.state.error, 'offline')
  assert.deepEqual(state.downloadStarted()?.state, {
    phase: 'downloading',
    info: release,
    progress: null,
    error: null,
    installProblem: null,
  })
})

test('a dismissed version is quiet for six hours, unless the user asks', () => {
  assert.equal(state.dismiss('1.0.0'), false)
  assert.equal(state.dismiss(release.version), true)
  assert.equal(state.current().reveal, false)
  assert.equal(state.remind(), null)

  // With the clock set back, the dismissal lies in the future and must not silence anything.
  // current() leaves the dismissal in place, so remind() below still has one to act on.
  now -= 1
  assert.equal(state.current().reveal, true)
  // From one millisecond before the dismissal to exactly six hours after it: the limit itself no
  // longer counts as quiet.
  now += UPDATE_REMIND_AFTER_MS + 1
  assert.equal(state.remind()?.reveal, true)

  state.dismiss(release.version)
  assert.equal(state.available(release, { userInitiated: false }).reveal, false)
  assert.equal(state.available(release, { userInitiated: true }).reveal, true)
})

test('the system may accept an update late', () => {
  state.downloaded(release)
  assert.equal(state.installTimedOut()?.state.installProblem?.kind, 'timeout')
  assert.equal(state.installReady()?.state.installProblem, null)
  // Null this time, because the first call cleared the timeout that it looks for.
  assert.equal(state.installReady(), null)
  assert.equal(state.installFailed('signature', 'not signed')?.state.phase, 'install-failed')
})
