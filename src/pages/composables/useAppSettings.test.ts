/*
 * Runs the shared settings cache against a stubbed store and event channel. `announce` holds the
 * listener that `followAppSettings` registers, so a test can play the main process. The cache
 * belongs to the module and outlives each test, hence the reset before every one.
 */
import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import { setImmediate as settled } from 'node:timers/promises'
import { followAppSettings, useAppSettings } from './useAppSettings.ts'

const get = mock.fn(async (key: string): Promise<unknown> => (key === 'appSettings' ? stored : undefined))
const set = mock.fn(async (_key: string, _value: unknown) => true)
let stored: Record<string, unknown> = {}
let announce = (_appSettings: unknown): void => {}

Object.assign(globalThis, {
  window: {
    store: { get, set },
    channelAPI: {
      on(_channel: string, listener: typeof announce) {
        announce = listener
      },
    },
  },
})
followAppSettings()
const { saveSettingsValue, getSettingsValue, getSettingsValueSync, preloadSettings, invalidateCache } =
  useAppSettings()

beforeEach(() => {
  invalidateCache()
  get.mock.resetCalls()
})

test('one read brings all settings under their dotted keys', async () => {
  stored = { theme: 'dark', sidebar: { colorBorderWidth: 4 }, shown: { role: true }, ids: [1, 2], hint: null }
  // The second preload gets the pending promise of the first, and `getSettingsValue` waits for it
  // too, so the store is read once.
  await Promise.all([preloadSettings(), preloadSettings(), getSettingsValue('theme')])
  assert.deepEqual(['theme', 'sidebar.colorBorderWidth', 'shown', 'ids', 'hint'].map(getSettingsValueSync), [
    'dark',
    4,
    { role: true },
    [1, 2],
    null,
  ])
  await getSettingsValue('sidebar.unknown')
  // The first call caches the key with undefined, and `cache.has` then spares a second read.
  await getSettingsValue('sidebar.unknown')
  assert.deepEqual(
    get.mock.calls.map(call => call.arguments[0]),
    ['appSettings', 'appSettings.sidebar.unknown'],
  )
})

test('a change shows at once, and older news do not take it back', async () => {
  const written = Promise.withResolvers<boolean>()
  set.mock.mockImplementationOnce(() => written.promise)
  saveSettingsValue('theme', 'dark')
  assert.equal(getSettingsValueSync('theme'), 'dark')
  // The write is still pending, so its value is laid over the announced "light"; "language" has no
  // such write and is taken as it comes.
  announce({ theme: 'light', language: 'de' })
  assert.deepEqual(['theme', 'language'].map(getSettingsValueSync), ['dark', 'de'])
  written.resolve(true)
  // The key leaves `unsaved` in the promise's `finally`, which needs a turn to run.
  await settled()
  announce({ theme: 'light' })
  assert.deepEqual(['theme', 'language'].map(getSettingsValueSync), ['light', undefined])
})

test('settings that arrive during the first load are newer than it', async () => {
  const answered = Promise.withResolvers<unknown>()
  get.mock.mockImplementationOnce(() => answered.promise)
  const load = preloadSettings()
  // This resets `pendingLoad`, by which the load sees on its return that its answer is outdated.
  announce({ theme: 'dark' })
  answered.resolve({ theme: 'light' })
  await load
  assert.equal(getSettingsValueSync('theme'), 'dark')
})
