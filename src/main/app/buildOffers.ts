import { hasZoomRegistration } from '#main/accounts/conferencing/OAuthZoom.ts'
import { store } from '#main/runtime/Store.ts'
import { appEnv } from '#main/security/AppEnvironment.ts'
import type { BuildOffers } from './channels.ts'
import { hasUpdates } from './updates/autoUpdates.ts'

const isGiven = (value: unknown) => String(value ?? '').trim() !== ''

export function buildOffers(): BuildOffers {
  return {
    google: isGiven(store.get('google_oauth_client_id')) || isGiven(appEnv('GOOGLE_OAUTH_CLIENT_ID')),
    microsoft: isGiven(store.get('ms_oauth_client_id')),
    // The answer comes to an address of the app's own scheme, which macOS gives to application bundles only.
    zoom: process.platform !== 'darwin' && hasZoomRegistration(),
    updates: hasUpdates(),
  }
}
