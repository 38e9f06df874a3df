import { watchEffect } from 'vue'
import { setLocale } from '#main/i18n/mainI18n.ts'
import { runtimeSettings } from '#main/runtime/settings.ts'
import { useAppSettings } from '#pages/composables/useAppSettings.ts'
import { showLanguage } from '#pages/i18n.ts'
import { appearanceOf, applyAccent, applyFontSize, applyTheme, onSystemThemeChange } from './appearance.ts'
import { appearanceSettings } from './settings.ts'

/**
 * Keeps the look and the language of the page as the user sets them; call it once the
 * settings are there. It ends when the page can be shown in that language.
 */
export async function followLookAndLanguage(): Promise<void> {
  const { getSettingsValueSync } = useAppSettings()
  const { theme, accent, textSize } = appearanceSettings

  watchEffect(() => {
    const look = appearanceOf(
      getSettingsValueSync(theme.key),
      getSettingsValueSync(accent.key),
      getSettingsValueSync(textSize.key),
    )
    applyTheme(look.theme)
    applyAccent(look.accentPalette)
    applyFontSize(look.fontSizePx)
  })
  onSystemThemeChange(() => applyTheme(getSettingsValueSync(theme.key)))

  const systemLocale = await window.windowAPI.getOSLocale().catch(() => null)
  let shown: Promise<void> | undefined
  watchEffect(() => {
    const chosen = getSettingsValueSync(runtimeSettings.language.key)
    shown = showLanguage(
      setLocale(typeof chosen === 'string' ? chosen : undefined, systemLocale ?? undefined),
    )
  })
  await shown
}
