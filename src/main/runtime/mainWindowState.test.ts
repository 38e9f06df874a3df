/*
 * Exercises how the main window's place is saved and restored and how the window is revealed,
 * using fake windows and one fake display. The module under test keeps its state between calls, so
 * the hooks give each test a fresh profile and afterwards reset the window, the reveal flags, the
 * mocks and the timers. Saved states go through the real `store` under one key.
 */
import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { displays } from '#platform/displays.ts'
import type { AppWindow, Display } from '#platform/types.ts'
import { createTestProfile, type TestProfile } from '#test/profile.ts'
import {
  getSavedWindowState,
  mainWindowReveal,
  mainWindowShown,
  provideMainWindowFactory,
  resolveExpectedWindowWidth,
  revealMainWindow,
  saveWindowState,
  saveWindowStateNow,
} from './mainWindowState.ts'
import { store } from './Store.ts'
import { setMainWindow } from './windowEvents.ts'

const STATE = 'appSettings.windowState'

let profile: TestProfile

beforeEach(() => {
  profile = createTestProfile()
  const workArea = { x: 0, y: 30, width: 1920, height: 1050 }
  const display: Display = { id: '1', bounds: workArea, workArea }
  mock.method(displays, 'matching', () => display)
  mock.method(displays, 'primary', () => display)
})

afterEach(() => {
  setMainWindow(null)
  Object.assign(mainWindowReveal, { everCreated: false, revealed: false, focusPending: false })
  mock.restoreAll()
  mock.timers.reset()
  profile.remove()
})

test('a window comes back where enough of it can be seen', () => {
  const size = { width: 900, height: 600, isMaximized: false }
  // The work area spans x 0 to 1920 and y 30 to 1080, and 100 by 50 pixels of the window must lie
  // in it. At 1820 and 1030 exactly that much is left, so the position stays. 1821 leaves 99
  // across, 1031 leaves 49 down, and -801 leaves 900 - 801 = 99 at the left edge.
  const positions: [x: number, y: number, isKept: boolean][] = [
    [100, 100, true],
    [1820, 1030, true],
    [1821, 100, false],
    [100, 1031, false],
    [-801, 100, false],
  ]
  for (const [x, y, isKept] of positions) {
    store.set(STATE, { ...size, x, y })
    assert.deepEqual(getSavedWindowState(), isKept ? { ...size, x, y } : size)
  }
})

test('without a usable state the window opens maximized, and the page knows how wide', () => {
  // A width stored as text fails the number check, and then the whole state gives way to the
  // default, the valid height included.
  for (const saved of [undefined, { width: '900', height: 600 }]) {
    store.set(STATE, saved)
    const state = getSavedWindowState()
    assert.deepEqual(state, { width: 1500, height: 700, isMaximized: true })
    // The default has no position, so the width comes from the primary display's work area and not
    // from the 1500 in the state.
    assert.equal(resolveExpectedWindowWidth(state), 1920)
  }
})

test('a maximized window keeps the bounds that it had before, saved once it rests', () => {
  mock.timers.enable({ apis: ['setTimeout'] })
  let isMinimized = false
  let isFullScreen = false
  setMainWindow({
    isDestroyed: () => false,
    isMaximized: () => !isMinimized && !isFullScreen,
    isMinimized: () => isMinimized,
    isFullScreen: () => isFullScreen,
    getBounds: () => ({ x: 0, y: 30, width: 1920, height: 1050 }),
    getNormalBounds: () => ({ x: 10, y: 40, width: 900, height: 600 }),
  } as unknown as AppWindow)

  // The second call at 400 ms cancels the first timer, so the save is due at 900 ms: nothing is
  // stored at 899, and one more tick writes it.
  saveWindowState()
  mock.timers.tick(400)
  saveWindowState()
  mock.timers.tick(499)
  assert.equal(store.get(STATE), undefined)
  mock.timers.tick(1)
  const atRest = { x: 10, y: 40, width: 900, height: 600, isMaximized: true, isSystemDark: false }
  assert.deepEqual(store.get(STATE), atRest)
  // The fake reports itself as not maximized while minimized, so a save now would replace the
  // normal bounds with the full 1920 by 1050.
  isMinimized = true
  saveWindowStateNow()
  assert.deepEqual(store.get(STATE), atRest)
  isMinimized = false
  isFullScreen = true
  saveWindowStateNow()
  assert.deepEqual(store.get(STATE), atRest, 'the next start is not in full screen, and needs a title bar')
})

test('what waits for the main window goes on when that has shown, also if it asks only then', async () => {
  const window = Object.assign(new EventEmitter(), { isDestroyed: () => false })
  setMainWindow(window as unknown as AppWindow)
  const goesOn = mock.fn()
  // In the first round the promise waits for the event, which brings the count to 1. In the second
  // `revealed` is set already, so it settles without an event and the count is 2 before the emit.
  for (const isShown of [false, true]) {
    mainWindowReveal.revealed = isShown
    void mainWindowShown().then(goesOn)
    await new Promise(setImmediate)
    assert.equal(goesOn.mock.callCount(), isShown ? 2 : 0)
    window.emit('show')
    await new Promise(setImmediate)
  }
})

test('a closed main window is created again, one that still loads is not shown early', () => {
  let created = 0
  const calls: string[] = []
  const window = {
    isDestroyed: () => false,
    isMinimized: () => true,
    isVisible: () => false,
    restore: () => calls.push('restore'),
    show: () => calls.push('show'),
    focus: () => calls.push('focus'),
  } as unknown as AppWindow
  // The factory has to register the window itself; otherwise the next reveal would find none and
  // create another.
  provideMainWindowFactory(() => {
    created++
    setMainWindow(window)
  })

  revealMainWindow()
  assert.equal(created, 0)
  mainWindowReveal.everCreated = true
  // The first call creates the window; the second finds it not yet revealed and only notes the
  // wish for focus.
  revealMainWindow()
  revealMainWindow()
  assert.equal(created, 1)
  assert.equal(mainWindowReveal.focusPending, true)
  assert.deepEqual(calls, [])

  mainWindowReveal.revealed = true
  revealMainWindow()
  assert.deepEqual(calls, ['restore', 'show', 'focus'])
})
