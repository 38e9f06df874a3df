import { bounceSettings } from '#main/bodies/settings.ts'
import { readSetting, type Setting } from '#main/foundation/settings.ts'

/** The current settings; a stored word that is none of the choices counts as the default. */
export function getBounceSettings() {
  return {
    enabled: readSetting(bounceSettings.enabled),
    detectionMode: choice(bounceSettings.detectionMode, 'strict'),
    notifyEnabled: readSetting(bounceSettings.notifyEnabled),
    notifyScope: choice(bounceSettings.notifyScope, 'hard-soft'),
    autoCleanup: choice(bounceSettings.autoCleanup, 'mark-read', 'mark-read-archive'),
  }
}

function choice<T>(declared: Setting<T>, ...others: NoInfer<T>[]): T {
  const stored = readSetting(declared)
  return others.includes(stored) ? stored : declared.byDefault
}
