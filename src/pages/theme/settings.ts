/*
 * Declares the stored keys and defaults for the look of the app.
 */
import { setting } from '#main/foundation/settings.ts'
import { DEFAULT_ACCENT } from './accentColor.ts'
import type { Theme } from './appearance.ts'
import type { FontSizeStep } from './fontSize.ts'

/**
 * The defaults of theme, accent and textSize match the fallbacks in appearanceOf; change them
 * together, or a missing setting would look different from its declared default.
 */
export const appearanceSettings = {
  theme: setting<Theme>('theme', 'system'),
  accent: setting<string>('accentColor', DEFAULT_ACCENT),
  textSize: setting<FontSizeStep>('ui.fontSize', 'md'),
  panePosition: setting<'right' | 'bottom' | 'hidden'>('emailDetail.position', 'right'),
  colorBorderInGrouped: setting('sidebar.showColorBorderInGrouped', true),
  colorBorderInNormal: setting('sidebar.showColorBorderInNormal', false),
  colorBorderWidth: setting('sidebar.colorBorderWidth', 3),
}
