/*
 * Locks and unlocks the app over fake windows and checks the exact order of what happens to them.
 * Each fake keeps its state in `states` and logs its changes in `events`, and the tasks run on
 * unlock write to the same log.
 */
import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { store } from '#main/runtime/Store.ts'
import type { AppWindow } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { createTestProfile } from '#test/profile.ts'
import { isAppLocked, lockApp, runWhenUnlocked, unlockApp } from './AppLockMain.ts'

const profile = createTestProfile()
after(() => profile.remove())

test('windows come back as they were, then what waited runs', () => {
  mock.method(console, 'info', () => {})
  mock.method(console, 'error', () => {})
  const events: string[] = []
  const states = new Map<string, string>()
  const open = (name: string, state: string) => {
    states.set(name, state)
    const become = (next: string) => () => {
      // The name decides which step fails: 'not hidden' throws on hide and 'not visible' on show.
      if (name === `not ${next}`) throw new Error('stays')
      states.set(name, next)
      events.push(`${name}: ${next}`)
    }
    return {
      isDestroyed: () => states.get(name) === 'closed',
      isVisible: () => /visible|full/.test(states.get(name)!),
      isMinimized: () => states.get(name) === 'minimized',
      isFullScreen: () => states.get(name) === 'full',
      hide: become('hidden'),
      show: become('visible'),
      minimize: become('minimized'),
      setFullScreen: become('full'),
      page: { conceal() {} },
    } as unknown as AppWindow
  }
  const all = [
    ...[open('draft', 'visible'), open('thread', 'minimized'), open('large', 'full')],
    ...[open('prepared', 'hidden'), open('not visible', 'visible'), open('gone', 'visible')],
    open('not hidden', 'visible'),
  ]
  mock.method(windows, 'all', () => all)
  assert.equal(isAppLocked(), false)
  assert.equal(lockApp('nothing to unlock with'), false)
  store.set('masterPasswordHash', 'record')
  assert.equal(lockApp('test'), true)
  // Closed while hidden, so the unlock must pass over it.
  states.set('gone', 'closed')
  runWhenUnlocked(() => {
    throw new Error('no link')
  })
  runWhenUnlocked(() => events.push('task'))
  unlockApp()
  // The second call finds no hidden windows and no tasks, so nothing may appear twice.
  unlockApp()
  // 'prepared' is missing because it was hidden before the lock. 'not hidden' is shown although
  // its hiding failed, as it was noted before the attempt. 'thread' and 'large' are shown first
  // and then get their old state back.
  assert.deepEqual(events, [
    ...['draft: hidden', 'thread: hidden', 'large: hidden', 'not visible: hidden', 'gone: hidden'],
    ...['draft: visible', 'thread: visible', 'thread: minimized', 'large: visible', 'large: full'],
    ...['not hidden: visible', 'task'],
  ])
})
