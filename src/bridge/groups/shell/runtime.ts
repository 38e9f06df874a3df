import type { Calls } from '../../calls.ts'

export function runtimeBridge({ request, allow }: Calls) {
  allow('apply-spellcheck-settings', 'app-settings-updated', 'show-toast', 'spelling:misspelled')
  return {
    /** The page's access to the settings; the main process decides over the keys. */
    store: { get: request('store-get'), set: request('store-set') },
  }
}
