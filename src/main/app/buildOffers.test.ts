/*
 * Asks buildOffers() for its Zoom answer under three platform names while the profile holds a
 * complete registration, so a difference between the answers can only come from the platform.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { seedZoomClientSecret } from '#main/accounts/conferencing/OAuthZoom.ts'
import { createTestProfile } from '#test/profile.ts'
import { buildOffers } from './buildOffers.ts'

test('Zoom is offered where the system hands the app its answer, so not on macOS', t => {
  const profile = createTestProfile()
  const own = process.platform
  // The faked platform would otherwise stay in place for the rest of the process.
  t.after(() => {
    Object.defineProperty(process, 'platform', { value: own })
    profile.remove()
  })
  profile.settings.set('zoom_oauth_client_id', 'app')
  process.env.ZOOM_OAUTH_REDIRECT_URI = 'https://pendravell.example/oauth/zoom-redirect.html'
  seedZoomClientSecret('secret')
  const offered = ['linux', 'win32', 'darwin'].map(value => {
    Object.defineProperty(process, 'platform', { value })
    return buildOffers().zoom
  })
  assert.deepEqual(offered, [true, true, false])
})
