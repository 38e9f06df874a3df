/*
 * Drives the master password requests through their handlers, with a test database and no page. A
 * stub of `channels.handle` gathers the handlers in `handlers`, where `ask` finds them by verb.
 * `register` builds them anew as a start of the app would, while the store stays, so a count of
 * wrong entries that outlives it cannot hang on the old handlers' limiter. Every test opens its
 * own database first, plain or encrypted, and `afterEach` closes it.
 */
import assert from 'node:assert/strict'
import { pbkdf2Sync } from 'node:crypto'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { handleRequests } from '#main/runtime/requests.ts'
import { store } from '#main/runtime/Store.ts'
import { channels } from '#platform/channels.ts'
import type { RequestHandler } from '#platform/types.ts'
import { openTestDatabase, type TestDatabase } from '#test/database.ts'
import { useTestSecureStorage } from '#test/profile.ts'
import { isAppLocked, lockApp } from '../AppLockMain.ts'
import { masterPasswordRequests } from './masterPasswordRequests.ts'

const PASSWORD = 'correct horse'
const SALT = 'ab'.repeat(32)
/**
 * A record in the old form: 100,000 rounds, and no seal, proof or iteration count beside it when a
 * test puts it into the store.
 */
const LEGACY_HASH = pbkdf2Sync(PASSWORD, SALT, 100_000, 64, 'sha512').toString('hex')

let database: TestDatabase
let handlers: Record<string, (event: null, request?: unknown) => Promise<Record<string, unknown>>>

const ask = (verb: string, request?: unknown) => handlers[`security:master-password-${verb}`]!(null, request)
const tryPasswords = (count: number) =>
  Promise.all(Array.from({ length: count }, () => ask('verify', 'wrong password')))

/** As after a start of the app. */
function register(): void {
  handlers = {}
  handleRequests(masterPasswordRequests())
}

function open(encrypted: boolean): void {
  database = openTestDatabase({ encrypted })
  register()
}

beforeEach(() => {
  for (const level of ['error', 'info', 'warn'] as const) mock.method(console, level, () => {})
  mock.method(channels, 'handle', (channel: string, handler: RequestHandler) => {
    handlers[channel] = handler as never
  })
  // Only Date stands still. `performance.now()` runs on unless a test replaces it.
  mock.timers.enable({ apis: ['Date'], now: 1_800_000_000_000 })
})

afterEach(async () => {
  mock.timers.reset()
  await database.close()
  mock.restoreAll()
})

test('a password is set, changed and removed, each with its rules', async () => {
  open(false)
  assert.equal(isAppLocked(), false)
  const tooShort = { success: false, error: 'Password must be at least 12 characters' }
  assert.deepEqual(await ask('set', { password: '11 letters.' }), tooShort)
  assert.deepEqual(await ask('set', { password: PASSWORD, hint: 'a comic' }), { success: true })
  assert.equal((await ask('set', { password: PASSWORD })).success, false)
  assert.equal(isAppLocked(), false)
  assert.ok(!JSON.stringify(store.snapshot()).includes(PASSWORD))

  // From here to the removal the app is locked, so the requests below are shown to answer behind
  // the lock too.
  assert.equal(lockApp('test'), true)
  assert.deepEqual(await ask('status'), {
    success: true,
    enabled: true,
    locked: true,
    hint: 'a comic',
    retryAfterMs: 0,
    databaseEncrypted: false,
  })
  // Both passwords are bad here, and the answer names the length: the new password is looked at
  // first, so a short one costs no attempt.
  const change = { currentPassword: 'wrong password', newPassword: 'short' }
  assert.match(String((await ask('change', change)).error), /at least 12/)
  change.newPassword = 'another horse'
  assert.equal((await ask('change', change)).code, 'INCORRECT')
  change.currentPassword = PASSWORD
  assert.deepEqual(await ask('change', change), { success: true })
  // A change proves the password but does not open the app; verifying and removing do.
  assert.equal(isAppLocked(), true)
  assert.equal((await ask('verify', PASSWORD)).valid, false)
  assert.equal((await ask('remove', { currentPassword: PASSWORD })).code, 'INCORRECT')
  assert.deepEqual(await ask('remove', { currentPassword: 'another horse' }), { success: true })
  assert.equal(isAppLocked(), false)
  // Empty means that the attempts went too: the old password was tried twice above, and each try
  // was counted.
  assert.deepEqual(store.snapshot(), {})
  assert.deepEqual(await ask('verify', PASSWORD), {
    success: true,
    valid: false,
    error: 'No master password set',
  })
})

test('seven wrong entries begin a pause, over restarts and however the clock is set', async () => {
  // A fraction, as the real clock gives. The pauses below must still come out as whole
  // milliseconds.
  const now = 2_768.3
  let passed = 0
  mock.method(performance, 'now', () => now + passed)
  open(false)
  await ask('set', { password: PASSWORD })
  // Seven are allowed, so three wrong ones leave 6, 5 and 4.
  assert.deepEqual(
    (await tryPasswords(3)).map(({ attemptsLeft }) => attemptsLeft),
    [6, 5, 4],
  )
  register()
  // Sent at the same time, they are still tested one after the other.
  const answers = await tryPasswords(6)
  // The count goes on from 4. The fourth entry here is the seventh in all and begins the pause;
  // the last two run into that pause and are not tested, so they carry no `attemptsLeft`.
  assert.deepEqual(
    answers.map(({ code, attemptsLeft }) => [code, attemptsLeft]),
    [
      ['INCORRECT', 3],
      ['INCORRECT', 2],
      ['INCORRECT', 1],
      ['LOCKED_OUT', 0],
      ['LOCKED_OUT', undefined],
      ['LOCKED_OUT', undefined],
    ],
  )
  assert.equal(answers[3]!.retryAfterMs, 30_000)
  // During a pause even the right password is turned away, and removing shares the same pause.
  assert.equal((await ask('verify', PASSWORD)).valid, false)
  assert.equal((await ask('remove', { currentPassword: PASSWORD })).code, 'LOCKED_OUT')

  register()
  // One hour back, then two forward. The mocked `performance.now()` has not moved, so the whole
  // 30,000 ms must still be left both times.
  for (const step of [-3_600_000, 7_200_000]) {
    mock.timers.setTime(Date.now() + step)
    assert.equal((await ask('status')).retryAfterMs, 30_000)
  }
  // 29,999 of 30,000 ms are over, so 1 ms is left and the right password is still refused.
  passed = 29_999
  assert.equal((await ask('verify', PASSWORD)).retryAfterMs, 1)
  passed = 30_000
  // Once the pause is over the count begins anew: one wrong entry leaves 6 of 7. The right one
  // then removes the count from the store.
  assert.equal((await ask('verify', 'wrong password')).attemptsLeft, 6)
  assert.equal((await ask('verify', PASSWORD)).valid, true)
  assert.equal(store.has('masterPasswordAttempts'), false)
})

for (const encrypted of [false, true]) {
  const outcome = encrypted ? 'refused beside a protected' : 'renewed beside a plain'
  test(`a bare record is ${outcome} database`, async () => {
    open(encrypted)
    // Written straight into the store, past `persistMasterPassword`, so the record has neither
    // seal nor proof.
    store.set('masterPasswordHash', LEGACY_HASH)
    store.set('masterPasswordSalt', SALT)
    const { valid, error } = await ask('verify', PASSWORD)
    assert.deepEqual([valid, error], encrypted ? [false, 'Verification failed'] : [true, undefined])
    // Beside a plain database the right entry rewrites the record with 210,000 rounds. Beside an
    // encrypted one the old hash must stay as it was, even though the password matches it.
    assert.equal(store.get('masterPasswordHash') === LEGACY_HASH, encrypted)
    assert.equal(store.get('masterPasswordKdfIterations'), encrypted ? undefined : 210_000)
    assert.equal((await ask('verify', PASSWORD)).valid, !encrypted)
    assert.equal(store.has('masterPasswordAttempts'), false)
  })
}

test('a record that was sealed on another device counts no wrong entry', async () => {
  open(false)
  await ask('set', { password: PASSWORD })
  // The record sealed a line above can no longer be opened. The test of the entry then ends in an
  // error, and errors are not counted.
  useTestSecureStorage(false)
  assert.equal((await ask('verify', PASSWORD)).error, 'Verification failed')
  assert.equal(store.has('masterPasswordAttempts'), false)
})
