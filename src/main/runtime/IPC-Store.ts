import { setLocale } from '#main/i18n/mainI18n.ts'
import { app } from '#platform/app.ts'
import type { Handlers } from './requests.ts'
import { applySpellcheckSettings } from './SpellcheckSession.ts'
import { store } from './Store.ts'
import { broadcast } from './windowEvents.ts'

const RENDERER_KEYS = ['appSettings', 'lastSettingsPage', 'ms_oauth_client_id', 'google_oauth_client_id']
const KEY_SHAPE = /^[\w-]+(?:\.[\w-]+)*$/
const MAX_KEY_LENGTH = 256

/** The file also holds sealed secrets, so pages reach the user's settings and little else. */
export function isRendererStoreKeyAllowed(key: unknown): key is string {
  if (typeof key !== 'string' || key.length > MAX_KEY_LENGTH || !KEY_SHAPE.test(key)) return false
  if (key.split('.').includes('__proto__')) return false
  return RENDERER_KEYS.includes(key) || key.startsWith('appSettings.')
}

export const storeRequests = {
  'store-get': (_event, key) => {
    if (isRendererStoreKeyAllowed(key)) return store.get(key)
    denyStoreAccess('store-get', key)
  },

  'store-set': (_event, key, value) => {
    if (!isRendererStoreKeyAllowed(key)) {
      denyStoreAccess('store-set', key)
      return false
    }
    store.set(key, value)
    if (key.startsWith('appSettings')) broadcastAppSettings()
    if (key === 'appSettings.language') applyLanguage(value)
    if (key === 'appSettings') applyLanguage((value as { language?: unknown }).language)
    return true
  },
} satisfies Handlers

/** For whoever changed a setting that the pages show. */
export function broadcastAppSettings(): void {
  broadcast('app-settings-updated', (store.get('appSettings') ?? {}) as Record<string, unknown>)
}

export function applyLanguage(language: unknown): void {
  try {
    setLocale(typeof language === 'string' ? language : undefined, app.getLocale())
    // Without languages of its own the spell checker follows the app's.
    applySpellcheckSettings()
  } catch (error) {
    console.error('Failed to apply main-process locale change:', error)
  }
}

/** Never the value: a secret sent to a refused key must not reach the log. */
function denyStoreAccess(channel: string, key: unknown): void {
  const name = typeof key === 'string' ? key.slice(0, 120) : typeof key
  console.error(`[Security] Blocked renderer store access on ${channel}: ${name}`)
}
