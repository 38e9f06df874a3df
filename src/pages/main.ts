import { createApp } from 'vue'
import App from './App.vue'
import { reportActivity } from './activity.ts'
import { takeKeysBehindSend } from './betweenWindows/behindSend.ts'
import { ignoreSecondClicks } from './betweenWindows/secondClicks.ts'
import { keepFocusInPage } from './composables/lostFocus.ts'
import { followAppSettings, useAppSettings } from './composables/useAppSettings.ts'
import { showPushedToasts } from './composables/useToast.ts'
import { i18n } from './i18n.ts'
import { followLookAndLanguage } from './theme/followSettings.ts'
import { loadWindow } from './windows.ts'

document.documentElement.dataset.platform = window.channelAPI.platform
followAppSettings()
const [view] = await Promise.all([loadWindow(), useAppSettings().preloadSettings()])
await followLookAndLanguage()
showPushedToasts()
reportActivity()
keepFocusInPage()
// While an input method composes a word, Tab, Escape and the arrows choose among its proposals.
window.addEventListener('keydown', event => event.isComposing && event.stopPropagation(), true)
// Vue waits for the end of the word, but what is suggested follows each letter: the last syllable in Korean has no end.
window.addEventListener('input', ({ target }) => Reflect.set(target!, 'composing', false), true)
ignoreSecondClicks()
takeKeysBehindSend()
// The browser closes menus for a click beside them, but not for one into a frame, such as that of a mail.
window.addEventListener('blur', () => {
  if (document.activeElement?.localName !== 'iframe') return
  for (const menu of document.querySelectorAll<HTMLElement>('[popover=""]:popover-open')) menu.hidePopover()
})
createApp(App, { view }).use(i18n).mount('#app')
