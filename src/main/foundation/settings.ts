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
