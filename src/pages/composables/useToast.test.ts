/*
 * Drives the toast list on a mocked clock, so time-outs of seconds pass at once and can be checked
 * just before and at their end. The list, its timers and the hold live in the module and are
 * common to all tests, so each test starts a fresh clock and leaves an empty list.
 */
import assert from 'node:assert/strict'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { holdToasts, holdToastsWhileHidden, useToast } from './useToast.ts'

const { toasts, add, update, runAction, error, clear } = useToast()

beforeEach(() => mock.timers.enable({ apis: ['setTimeout'] }))
afterEach(() => {
  // Goes before the reset, while the timers it stops are still the mocked ones.
  clear()
  mock.timers.reset()
})

test('one toast for each key, while it is visible', () => {
  const toast = { type: 'info', message: 'Sending', key: 'send' } as const
  const id = add(toast)
  assert.equal(add(toast), id)
  mock.timers.tick(5_000)
  assert.equal(toasts.length, 0)
  assert.notEqual(add(toast), id)
})

test('failures of one kind gather in one toast, the latest first', () => {
  for (const message of ['“A”', '“B”', '“A”'])
    add({ type: 'error', message, key: 'failed', isLine: true, timeoutMs: 0 })
  assert.deepEqual(
    toasts.map(({ message }) => message),
    ['“B”\n“A”'],
  )
})

test('a notice that counts takes the place of the one before, and begins anew', () => {
  const counted = { type: 'success', key: 'sent', replaces: true } as const
  add({ ...counted, message: '3 were sent' })
  mock.timers.tick(4_000)
  add({ ...counted, message: '4 were sent' })
  // Now 8 s after the first notice, past the default of 5 s: the toast is still there because
  // `replaces` armed its timer again at 4 s.
  mock.timers.tick(4_000)
  assert.deepEqual(
    toasts.map(({ message }) => message),
    ['4 were sent'],
  )
})

test('another time-out counts from its change on, the same one does not', () => {
  const id = error('Not saved')
  mock.timers.tick(5_000)
  // `error` had already set 6,000, so the clock runs on and the toast is still there at 5,999 ms.
  // The 2,000 below differs and counts from that moment.
  update(id, { timeoutMs: 6_000, message: 'Still not saved' })
  mock.timers.tick(999)
  assert.equal(toasts[0]?.message, 'Still not saved')
  update(id, { timeoutMs: 2_000 })
  mock.timers.tick(1_999)
  assert.equal(toasts.length, 1)
  mock.timers.tick(1)
  assert.equal(update(id, { message: 'Too late' }), false)
})

test('a text that only counts on is read out once, and again with other words', () => {
  const id = add({ type: 'info', message: '' })
  // Digits, blanks, points and commas are left out of the comparison: the first two texts both
  // become 'Sendingins'. The third equals the second, which leaves the flag as it was.
  const isCounting = ['Sending in 1,000 s', 'Sending in 999 s', 'Sending in 999 s', 'Sent in 1,000 s'].map(
    message => {
      update(id, { message })
      return Boolean(toasts[0]?.isCounting)
    },
  )
  assert.deepEqual(isCounting, [false, true, true, false])
})

test('an action closes its toast, unless it keeps it open', () => {
  const callback = mock.fn()
  const stays = add({
    type: 'info',
    message: 'a',
    timeoutMs: 0,
    action: { label: 'Go', callback, keepOpen: true },
  })
  const goes = add({ type: 'info', message: 'b', timeoutMs: 0, action: { label: 'Go', callback } })
  runAction(stays)
  runAction(goes)
  mock.timers.tick(100_000)
  assert.equal(callback.mock.callCount(), 2)
  assert.deepEqual(
    toasts.map(({ id }) => id),
    [stays],
  )
})

test('what is told behind the lock screen stands there at the unlock, once, and for its whole time', () => {
  error('Before')
  mock.timers.tick(5_000)
  holdToasts(true)
  // While held, toasts without a key are the same when title and message match, so the second
  // 'Refused' adds nothing. 'Before' had 1 s left and gets its full 6 s at the unlock.
  for (const message of ['Refused', 'Refused', 'Dropped']) error(message)
  mock.timers.tick(100_000)
  holdToasts(false)
  mock.timers.tick(5_999)
  assert.deepEqual(
    toasts.map(({ message }) => message),
    ['Before', 'Refused', 'Dropped'],
  )
  mock.timers.tick(1)
  assert.equal(toasts.length, 0)
})

test('in a window without a lock screen, notices wait while it is minimized', () => {
  const document = Object.assign(new EventTarget(), { hidden: false })
  Object.assign(globalThis, { document })
  const hide = (hidden: boolean) => {
    document.hidden = hidden
    document.dispatchEvent(new Event('visibilitychange'))
  }
  holdToastsWhileHidden()
  hide(true)
  error('Not saved')
  mock.timers.tick(100_000)
  hide(false)
  mock.timers.tick(5_999)
  assert.equal(toasts.length, 1)
  mock.timers.tick(1)
  assert.equal(toasts.length, 0)
})
