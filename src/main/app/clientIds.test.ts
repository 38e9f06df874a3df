/*
 * Runs seedMicrosoftClientId() on a fresh profile, first without and then with an id in the
 * environment, and reads the result from the store.
 */
import assert from 'node:assert/strict'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { store } from '#main/runtime/Store.ts'
import { createTestProfile, type TestProfile } from '#test/profile.ts'
import { seedMicrosoftClientId } from './clientIds.ts'

let profile: TestProfile

beforeEach(() => {
  profile = createTestProfile()
})

afterEach(() => {
  delete process.env.MICROSOFT_OAUTH_CLIENT_ID
  mock.restoreAll()
  profile.remove()
})

test('the client id of the build replaces the stored one; a build without it leaves that alone', () => {
  store.set('ms_oauth_client_id', 'old')
  seedMicrosoftClientId()
  assert.equal(store.get('ms_oauth_client_id'), 'old')
  // The id is trimmed before it is compared and stored, so ' new ' has to arrive as 'new'.
  process.env.MICROSOFT_OAUTH_CLIENT_ID = ' new '
  seedMicrosoftClientId()
  assert.equal(store.get('ms_oauth_client_id'), 'new')
})
