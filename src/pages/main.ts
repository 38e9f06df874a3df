import { createApp } from 'vue'
import App from './App.vue'
import { reportActivity } from './activity.ts'
import { followAppSettings, useAppSettings } from './composables/useAppSettings.ts'
import { showPushedToasts } from './composables/useToast.ts'
import { i18n } from './i18n.ts'
import { followLookAndLanguage } from './theme/followSettings.ts'
import { loadWindow } from './windows.ts'

followAppSettings()
const [view] = await Promise.all([loadWindow(), useAppSettings().preloadSettings()])
await followLookAndLanguage()
showPushedToasts()
reportActivity()
// While an input method composes a word, Tab, Escape and the arrows choose among its proposals.
window.addEventListener('keydown', event => event.isComposing && event.stopPropagation(), true)
createApp(App, { view }).use(i18n).mount('#app')
