/** Every component in its states, for the tests; no build that ships has this page. */
import { createApp } from 'vue'
import { followAppSettings, useAppSettings } from '#pages/composables/useAppSettings.ts'
import { i18n } from '#pages/i18n.ts'
import { followLookAndLanguage } from '#pages/theme/followSettings.ts'
import Gallery from './Gallery.vue'

followAppSettings()
await useAppSettings().preloadSettings()
await followLookAndLanguage()
createApp(Gallery).use(i18n).mount('#app')
