/*
 * Runs background integrity checks in real child processes, against a fresh encrypted database for
 * each test. `schedule` gives no promise to wait for, so the tests follow a check through the
 * mocked console and then read its result from the settings.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { openSync, rmSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { after, beforeEach, mock, type TestContext, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { createTestProfile, type TestProfile } from '#test/profile.ts'
import { openConnection } from '../connection.ts'
import { storeDatabaseKey } from '../encryption/databaseKey.ts'
import { BackgroundIntegrityCheck, isIntegrityCheckDue } from './integrityCheck.ts'

const KEY = 'a1'.repeat(32)
/**
 * Must equal the key that the check writes. With another one, the tests that expect `undefined`
 * would pass whatever was recorded.
 */
const PASSED = 'dbMaintenance.lastIntegrityCheckOk'

let profile: TestProfile
const log = mock.method(console, 'log', () => {})
const error = mock.method(console, 'error', () => {})

beforeEach(() => {
  profile?.remove()
  profile = createTestProfile()
  storeDatabaseKey(KEY)
  const conn = openConnection(join(profile.folder, 'mails'), KEY)
  conn.exec('CREATE TABLE notes (text)')
  // At 100,000 bytes the text makes the file long enough for the damage written at offset 20,480
  // to fall inside it.
  conn.prepare('INSERT INTO notes VALUES (?)').run('x'.repeat(100_000))
  conn.close()
  // `logged` looks through all calls since the last reset, so a line left from an earlier test
  // would end its wait too soon.
  log.mock.resetCalls()
  error.mock.resetCalls()
})

after(() => profile.remove())

/**
 * Finds lines that were logged before the call as well as later ones. Asks every 20 ms and fails
 * after about 20 seconds, listing what was logged instead.
 */
async function logged(method: typeof log, text: RegExp): Promise<void> {
  const lines = () => method.mock.calls.map(call => call.arguments.join(' '))
  for (let waited = 0; !lines().some(line => text.test(line)); waited += 20) {
    assert.ok(waited < 20_000, `no ${text} among ${lines().join('\n')}`)
    await delay(20)
  }
}

test('a check is due after a week, an update, or one that did not pass', () => {
  const week = 604_800_000
  const last = { startedAt: week, startedBy: '1.0', passed: true }
  // Each case changes one thing. At `2 * week - 1` the check is one millisecond short of a week
  // old, at `2 * week` exactly a week and due. `week - 1` lies before the start, as after a clock
  // set back, and the negative age counts as not recent. The others have age 0, so only the
  // changed field can make them due.
  const cases: [Partial<Record<keyof typeof last, unknown>>, now: number, isDue: boolean][] = [
    [{}, 2 * week - 1, false],
    [{}, 2 * week, true],
    [{}, week - 1, true],
    [{ startedAt: undefined }, week, true],
    [{ startedBy: '1.1' }, week, true],
    [{ passed: false }, week, true],
    [{ passed: undefined }, week, true],
  ]
  for (const [change, now, isDue] of cases) {
    assert.equal(
      isIntegrityCheckDue({ ...last, ...change }, '1.0', now),
      isDue,
      JSON.stringify([change, now]),
    )
  }
})

test('a sound file passes, and is not read again at the next start', async () => {
  new BackgroundIntegrityCheck().schedule(0)
  await logged(log, /integrity_check passed \(\d+ ms\)/)
  assert.equal(profile.settings.get(PASSED), true)
  // A new instance stands for the next start of the app; the first would return without a line,
  // having been scheduled already.
  new BackgroundIntegrityCheck().schedule(0)
  await logged(log, /skipped \(cooldown\)/)
})

test('a damaged page is reported and checked again at the next start', async () => {
  const file = openSync(join(profile.folder, 'mails'), 'r+')
  writeSync(file, Buffer.alloc(100, 7), 0, 100, 4096 * 5)
  new BackgroundIntegrityCheck().schedule(0)
  // Damage may surface as rows of the report or as an error while reading, and both record
  // `false`.
  await logged(error, /integrity_check (failed|threw):/)
  assert.equal(profile.settings.get(PASSED), false)
})

/** Nobody writes to the pipe in the database's place, so this check waits for its first byte until it is stopped. */
async function startEndlessCheck(t: TestContext): Promise<BackgroundIntegrityCheck> {
  const database = join(profile.folder, 'mails')
  rmSync(database)
  execFileSync('mkfifo', [database])
  const check = new BackgroundIntegrityCheck()
  t.after(() => check.kill('end of the test'))
  check.schedule(0)
  // This line comes after the fork. Stopping before it might only clear the timer, with no process
  // to end.
  await logged(log, /started \(encrypted database\)/)
  return check
}

test('a check that is stopped leaves no result, and none starts afterwards', async t => {
  const check = await startEndlessCheck(t)
  await check.stop('shutdown')
  await logged(log, /stopped before it finished \(shutdown\), it runs again on the next start/)
  // The start deleted the previous result and no report followed, so the next start finds the
  // check due.
  assert.equal(profile.settings.get(PASSED), undefined)

  const stopped = new BackgroundIntegrityCheck()
  stopped.schedule(50)
  // False because only a timer was pending, no process. The delay of 200 ms below outlasts its 50
  // ms, so a timer that survived would have logged something.
  assert.equal(stopped.kill('closeDB'), false)
  log.mock.resetCalls()
  await delay(200)
  assert.equal(log.mock.callCount(), 0)
})

test('a check that ends with the session of its user is no sign of damage', async t => {
  await startEndlessCheck(t)
  // Ends the child from outside, past `kill`, so no reason is noted and the end is logged as an
  // error. The result must still stay missing, since `false` would count as damage.
  execFileSync('pkill', ['-P', String(process.pid)])
  await logged(error, /ended without a result/)
  assert.equal(profile.settings.get(PASSED), undefined)
})
