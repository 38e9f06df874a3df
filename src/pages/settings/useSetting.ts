import { computed, type WritableComputedRef } from 'vue'
import { useAppSettings } from '#pages/composables/useAppSettings.ts'

/** A setting that a control can be bound to; a change is saved at once. */
export function useSetting<T>(key: string, byDefault: T): WritableComputedRef<T> {
  const { getSettingsValueSync, saveSettingsValue } = useAppSettings()
  return computed({
    get: () => (getSettingsValueSync(key) ?? byDefault) as T,
    set: value => void saveSettingsValue(key, value),
  })
}
