import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import { createAppLock, type LockableWindow } from './AppLock.ts'

interface Window extends LockableWindow {
  name: string
  state: 'visible' | 'fullscreen' | 'minimized' | 'hidden' | 'destroyed'
}

let windows: Window[]
let events: string[]
let hasPassword: boolean

function open(name: string, state: Window['state'] = 'visible'): Window {
  const window: Window = {
    name,
    state,
    isDestroyed: () => window.state === 'destroyed',
    isVisible: () => window.state === 'visible' || window.isFullScreen(),
    isMinimized: () => window.state === 'minimized',
    isFullScreen: () => window.state === 'fullscreen',
  }
  windows.push(window)
  return window
}

const create = (initiallyLocked = false) =>
  createAppLock<Window>(
    {
      lockableWindows: () => windows,
      hideWindow(window) {
        if (window.name === 'stubborn') throw new Error('stays')
        window.state = 'hidden'
        events.push(`hide ${window.name}`)
      },
      showWindow(window, { minimized, fullScreen }) {
        if (window.name === 'broken') throw new Error('gone wrong')
        window.state = minimized ? 'minimized' : fullScreen ? 'fullscreen' : 'visible'
        events.push(`show ${window.name}`)
      },
      isMasterPasswordSet: () => hasPassword,
      onChange: locked => events.push(locked ? 'locked' : 'unlocked'),
    },
    initiallyLocked,
  )

beforeEach(() => {
  windows = []
  events = []
  hasPassword = true
  mock.method(console, 'error', () => {})
})

test('windows come back as they were, then what waited runs', () => {
  open('compose')
  open('thread', 'minimized')
  open('large', 'fullscreen')
  open('prepared', 'hidden')
  open('broken')
  const closed = open('closed')
  open('stubborn')
  const lock = create()
  assert.equal(lock.lock(), true)
  closed.state = 'destroyed'
  lock.runWhenUnlocked(() => {
    throw new Error('no link')
  })
  assert.equal(
    lock.runWhenUnlocked(() => events.push('task')),
    false,
  )
  lock.unlock()
  lock.unlock()
  assert.deepEqual(events, [
    'locked',
    ...['hide compose', 'hide thread', 'hide large', 'hide broken', 'hide closed'],
    'unlocked',
    ...['show compose', 'show thread', 'show large', 'show stubborn'],
    'task',
  ])
  assert.deepEqual(
    windows.map(({ state }) => state),
    ['visible', 'minimized', 'fullscreen', 'hidden', 'hidden', 'destroyed', 'visible'],
  )
})

test('a window that shows while the app is locked is hidden, also by a second lock', () => {
  const lock = create(true)
  const late = open('late')
  assert.equal(lock.hideWhileLocked(late), true)
  late.state = 'visible'
  lock.lock()
  assert.deepEqual(events, ['hide late', 'hide late'])
  lock.unlock()
  assert.equal(lock.hideWhileLocked(late), false)
  assert.equal(late.state, 'visible')
})

test('without a master password nothing locks', () => {
  hasPassword = false
  open('compose')
  const lock = create()
  assert.equal(lock.lock(), false)
  assert.equal(lock.isLocked(), false)
  assert.deepEqual(events, [])
})
