import type { Component } from 'vue'
import { answerExit } from './composables/unsavedForms.ts'
import { holdToastsWhileHidden } from './composables/useToast.ts'
import { loadEntrance } from './entrance.ts'
import { loadSettingsStart } from './settings/settingsStart.ts'

type Loader = () => Promise<Component>

const view = (module: Promise<{ default: Component }>): Promise<Component> =>
  module.then(({ default: view }) => view)

/**
 * What each window of the app shows, by the first name in the fragment of its address.
 * A loader also fetches what the first frame needs, so that nothing moves after it.
 */
const WINDOWS: Record<string, Loader> = {
  '': async () => {
    const [component] = await Promise.all([view(import('./Entrance.vue')), loadEntrance()])
    return component
  },
  settings: async () => {
    const [component] = await Promise.all([view(import('./settings/Settings.vue')), loadSettingsStart()])
    return component
  },
  'compose-mail': () => view(import('./compose/ComposeWindow.vue')),
  'thread-window': () => view(import('./threadWindow/ThreadWindow.vue')),
  'setup-mailaccount': () => view(import('./accountSetup/AccountSetup.vue')),
}

export function loadWindow(): Promise<Component> {
  const [, name = ''] = location.hash.split('/')
  const load = WINDOWS[name] ?? WINDOWS['']!
  if (load !== WINDOWS['']) holdToastsWhileHidden()
  if (load === WINDOWS[''] || load === WINDOWS['thread-window']) answerExit()
  return load()
}
