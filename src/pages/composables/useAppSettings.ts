import { reactive } from 'vue'
import { isRecord } from '#main/foundation/isRecord.ts'
import { syncBootCacheFromAppSettings } from '#pages/boot/bootCache.ts'

type Settings = Record<string, unknown>

/** Every setting below `appSettings` under its dotted key; a key without a value is known to have none. */
const cache = reactive(new Map<string, unknown>())
/** On their way to the store. The settings that an earlier write brings back are older than these. */
const unsaved = new Map<string, unknown>()
let isLoaded = false
let pendingLoad: Promise<void> | null = null

/**
 * The user's settings. All of a page's modules share one cache, which follows the changes
 * that any window makes, so reading it in a view is enough to stay up to date.
 */
export function useAppSettings() {
  return {
    saveSettingsValue,
    saveAppSettingsObject,
    getAppSettingsObject,
    getSettingsValue,
    getSettingsValueSync,
    preloadSettings,
    invalidateCache,
  }
}

/** Shows at once; what the store could not keep is only logged. */
function saveSettingsValue(key: string, value: unknown): true {
  const stored = toStorableValue(value)
  cache.set(key, stored)
  unsaved.set(key, stored)
  window.store
    .set(`appSettings.${key}`, stored)
    .catch(error => console.error(`Failed to save setting ${key}:`, error))
    .finally(() => {
      if (unsaved.get(key) === stored) unsaved.delete(key)
    })
  return true
}

function saveAppSettingsObject(appSettings: Settings): true {
  void window.store.set('appSettings', toStorableValue(appSettings))
  invalidateCache()
  return true
}

async function getAppSettingsObject(): Promise<Settings | undefined> {
  return (await window.store.get('appSettings')) as Settings | undefined
}

async function getSettingsValue(key: string): Promise<unknown> {
  if (!cache.has(key) && pendingLoad) await pendingLoad
  if (!cache.has(key)) cache.set(key, await window.store.get(`appSettings.${key}`))
  return cache.get(key)
}

/** Returns nothing for a setting that no load has brought yet. */
function getSettingsValueSync(key: string): unknown {
  return cache.get(key)
}

function preloadSettings(): Promise<void> {
  if (isLoaded) return Promise.resolve()
  if (pendingLoad) return pendingLoad
  const load = window.store
    .get('appSettings')
    .then(appSettings => {
      // An event that came meanwhile has brought newer settings.
      if (pendingLoad === load) take(appSettings)
    })
    .catch(error => console.error('Failed to preload settings:', error))
  pendingLoad = load
  return load
}

/** Called once, before anything else listens: whoever hears of new settings then finds them in the cache. */
export function followAppSettings(): void {
  window.channelAPI.on('app-settings-updated', appSettings => {
    invalidateCache()
    if (isRecord(appSettings)) take(appSettings)
  })
}

function take(appSettings: unknown): void {
  if (isRecord(appSettings)) {
    flatten(appSettings)
    for (const [key, value] of unsaved) cache.set(key, value)
    syncBootCacheFromAppSettings(appSettings)
  }
  isLoaded = true
}

function invalidateCache(): void {
  cache.clear()
  isLoaded = false
  pendingLoad = null
}

function flatten(settings: Settings, prefix = ''): void {
  for (const [name, value] of Object.entries(settings)) {
    // A setting may be a record itself.
    cache.set(prefix + name, value)
    if (isRecord(value)) flatten(value, `${prefix}${name}.`)
  }
}

function toStorableValue(value: unknown): unknown {
  return typeof value === 'object' && value !== null ? JSON.parse(JSON.stringify(value)) : value
}
