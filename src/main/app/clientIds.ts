import { seedZoomClientSecret } from '#main/accounts/conferencing/OAuthZoom.ts'
import { store } from '#main/runtime/Store.ts'
import { appEnv } from '#main/security/AppEnvironment.ts'

// The sign-ins of these services read the app's registration from the settings.

export function seedMicrosoftClientId(): void {
  seed('ms_oauth_client_id', appEnv('MICROSOFT_OAUTH_CLIENT_ID'))
}

export function seedZoomClient(): void {
  seed('zoom_oauth_client_id', appEnv('ZOOM_OAUTH_CLIENT_ID'))
  seedZoomClientSecret(appEnv('ZOOM_OAUTH_CLIENT_SECRET'))
}

/** A build without the id leaves alone what is stored. */
function seed(key: string, given: string): void {
  const id = given.trim()
  if (id && id !== String(store.get(key) ?? '').trim()) store.set(key, id)
}
