/*
 * Drives the store requests without real windows or channels. Registration goes through a mocked
 * channel function that keeps each handler by name, the tests call these handlers directly, and
 * whatever is broadcast to the fake window is collected in `sent`. Each test gets a fresh profile,
 * so settings written by one are not seen by the next.
 */
import assert from 'node:assert/strict'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { getLocale, setLocale } from '#main/i18n/mainI18n.ts'
import { handleRequests } from '#main/runtime/requests.ts'
import { app } from '#platform/app.ts'
import { channels } from '#platform/channels.ts'
import type { AppWindow, RequestEvent, RequestHandler } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { createTestProfile, type TestProfile } from '#test/profile.ts'
import { isRendererStoreKeyAllowed, storeRequests } from './IPC-Store.ts'
import { store } from './Store.ts'

let profile: TestProfile
let handlers: Record<string, (event: RequestEvent | null, ...args: unknown[]) => unknown>
let sent: unknown[][]

beforeEach(() => {
  profile = createTestProfile()
  handlers = {}
  sent = []
  // Has to be mocked before handleRequests runs below, since that is when the handlers are
  // registered and caught.
  mock.method(channels, 'handle', (channel: string, handler: RequestHandler) => {
    handlers[channel] = handler as never
  })
  const page = {
    id: 1,
    kind: 'window',
    isDestroyed: () => false,
    send: (...event: unknown[]) => sent.push(event),
  }
  mock.method(windows, 'all', () => [{ page, isDestroyed: () => false } as unknown as AppWindow])
  // The system language that applyLanguage falls back to when a setting holds no usable one.
  mock.method(app, 'getLocale', () => 'fr-FR')
  handleRequests(storeRequests)
})

afterEach(() => {
  mock.restoreAll()
  profile.remove()
  // The locale is module state that outlives the profile, and the language test leaves it at
  // French.
  setLocale('en')
})

test('pages reach the settings and little else', () => {
  const allowed = [
    'appSettings',
    'appSettings.mail.snoozeFeatureEnabled',
    'lastSettingsPage',
    'ms_oauth_client_id',
  ]
  // The long key has 12 + 245 = 257 characters, one more than allowed. The array would turn into
  // an allowed key if it were converted to a string, so it shows that the type is checked first.
  const refused = [
    'appSettings.',
    'appSettings..mail',
    '.appSettings',
    'appSettingsX',
    'appSettings.a b',
    'appSettings.__proto__.x',
    `appSettings.${'x'.repeat(245)}`,
    'mailCredentials',
    'encryptedDbKey',
    'masterPasswordHash',
    'lastSettingsPage.x',
    '',
    42,
    ['appSettings'],
    undefined,
  ]
  assert.deepEqual(allowed.filter(isRendererStoreKeyAllowed), allowed)
  assert.deepEqual(refused.filter(isRendererStoreKeyAllowed), [])
})

test('a refused write changes nothing and keeps its value out of the log', () => {
  const log = mock.method(console, 'error', () => {})
  // The handlers don't use the event, so null will do.
  assert.equal(handlers['store-set']!(null, 'masterPasswordHash', 'secret value'), false)
  assert.equal(handlers['store-get']!(null, 'mailCredentials'), undefined)
  assert.equal(store.has('masterPasswordHash'), false)
  assert.deepEqual(
    log.mock.calls.map(call => call.arguments),
    [
      ['[Security] Blocked renderer store access on store-set: masterPasswordHash'],
      ['[Security] Blocked renderer store access on store-get: mailCredentials'],
    ],
  )
})

test('a changed setting reaches every window with all the others', () => {
  handlers['store-set']!(null, 'appSettings.theme', 'dark')
  handlers['store-set']!(null, 'lastSettingsPage', 'mail')
  handlers['store-set']!(null, 'appSettings.mail', { sound: true })
  // Three writes but two messages: lastSettingsPage is no part of appSettings and is not
  // broadcast. Each message carries the whole settings object, not just the changed key.
  assert.deepEqual(sent, [
    ['app-settings-updated', { theme: 'dark' }],
    ['app-settings-updated', { theme: 'dark', mail: { sound: true } }],
  ])
})

// A language arrives either under its own key or inside a whole appSettings object. The number 7
// and the object without a language both lead back to the system's fr-FR, hence 'fr'.
test('the main process follows the language', () => {
  const languages = [
    ['appSettings.language', 'de'],
    ['appSettings.language', 7],
    ['appSettings', { language: 'it' }],
    ['appSettings', {}],
  ].map(([key, value]) => {
    handlers['store-set']!(null, key, value)
    return getLocale()
  })
  assert.deepEqual(languages, ['de', 'fr', 'it', 'fr'])
})
