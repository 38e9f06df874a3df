import { computed } from 'vue'
import { useAppSettings } from './useAppSettings.ts'

export const BORDER_WIDTHS = { min: 1, max: 6 }
const DEFAULT_WIDTH = 3

/** The line in an account's colour beside its folders, in pixels, and which of the sidebar's views show it. */
export function useColorBorder() {
  const { getSettingsValueSync } = useAppSettings()
  const setting = (name: string, byDefault: unknown) => {
    const stored = getSettingsValueSync(`sidebar.${name}`)
    return stored === undefined ? byDefault : stored
  }
  return {
    showColorBorderInGrouped: computed(() => Boolean(setting('showColorBorderInGrouped', true))),
    showColorBorderInNormal: computed(() => Boolean(setting('showColorBorderInNormal', false))),
    colorBorderWidth: computed(() => {
      const width = Number(setting('colorBorderWidth', DEFAULT_WIDTH))
      return Number.isNaN(width)
        ? DEFAULT_WIDTH
        : Math.min(Math.max(width, BORDER_WIDTHS.min), BORDER_WIDTHS.max)
    }),
  }
}
