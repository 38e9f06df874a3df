import { computed } from 'vue'
import { appearanceSettings } from '#pages/theme/settings.ts'
import { useSetting } from './useSetting.ts'

export const BORDER_WIDTHS = { min: 1, max: 6 }

/** The line in an account's colour beside its folders, in pixels, and which of the sidebar's views show it. */
export function useColorBorder() {
  const width = useSetting(appearanceSettings.colorBorderWidth)
  return {
    showColorBorderInGrouped: useSetting(appearanceSettings.colorBorderInGrouped),
    showColorBorderInNormal: useSetting(appearanceSettings.colorBorderInNormal),
    colorBorderWidth: computed(() => Math.min(Math.max(width.value, BORDER_WIDTHS.min), BORDER_WIDTHS.max)),
  }
}
