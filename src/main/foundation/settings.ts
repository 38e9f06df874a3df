/**
 * The settings store as the lower folders see it: dotted keys
 * (`appSettings.logging.enableDebugLogs`), synchronous, durable before a write
 * returns. Start-up provides it once, before anything below reads it.
 */
export interface SettingsStore {
  get(key: string): unknown
  set(key: string, value: unknown): void
  delete(key: string): void
  has(key: string): boolean
}

let provided: SettingsStore | null = null

export function provideSettings(store: SettingsStore): void {
  provided = store
}

/** Throws while no store has been provided. */
export function settings(): SettingsStore {
  if (!provided) throw new Error('The settings store has not been opened yet')
  return provided
}

/** One of the user's settings. The main process and the pages both read it through its declaration. */
export interface Setting<T> {
  /** Dotted, below `appSettings`. */
  readonly key: string
  readonly byDefault: T
}

/** For a folder's `settings.ts`. Name the type where the default does not tell it. */
export function setting<T>(key: string, byDefault: T): Setting<T> {
  return { key, byDefault }
}

/** The default stands in for a value that is missing or of another kind than the default. */
export function settingValue<T>({ byDefault }: Setting<T>, stored: unknown): T {
  if (stored === undefined || stored === null) return byDefault
  if (byDefault === undefined || byDefault === null) return stored as T
  const fits = typeof stored === typeof byDefault && Array.isArray(stored) === Array.isArray(byDefault)
  return fits ? (stored as T) : byDefault
}

export function readSetting<T>(declared: Setting<T>): T {
  return settingValue(declared, settings().get(`appSettings.${declared.key}`))
}

/** Does not tell the pages; `broadcastAppSettings` does. */
export function writeSetting<T>({ key }: Setting<T>, value: NoInfer<T>): void {
  settings().set(`appSettings.${key}`, value)
}
