import { computed, type WritableComputedRef } from 'vue'
import { type Setting, settingValue } from '#main/foundation/settings.ts'
import { useAppSettings } from './useAppSettings.ts'

/** A setting that follows every window's changes and that a control can be bound to; a change is saved at once. */
export function useSetting<T>(declared: Setting<T>): WritableComputedRef<T> {
  const { getSettingsValueSync, saveSettingsValue } = useAppSettings()
  return computed({
    get: () => settingValue(declared, getSettingsValueSync(declared.key)),
    set: value => void saveSettingsValue(declared.key, value),
  })
}
