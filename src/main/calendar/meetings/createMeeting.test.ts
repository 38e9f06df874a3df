/*
 * Tests createMeeting against a local web service that stands in for the sign-in server and for
 * both meeting services. Each test stores an integration, sets the routes that it needs and reads
 * back what the service received. The database and the service are shared, so a route stays as it
 * is until a later step replaces it.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { create, findIntegration, update } from '#main/accounts/conferencing/IntegrationDAO.ts'
import { settings } from '#main/foundation/settings.ts'
import { openTestDatabase } from '#test/database.ts'
import { startWebService } from '#test/servers/webService.ts'
import { createMeeting } from './createMeeting.ts'

const database = openTestDatabase()
const service = await startWebService()
after(() => Promise.all([database.close(), service.stop()]))
// Imports run before this line, so the address has to be read when a call is made, not when the
// modules load.
process.env.ZV_SIGN_IN_SERVER = service.url
const request = {
  subject: 'Plan',
  startUtc: '2026-08-14T10:00:00Z',
  endUtc: '2026-08-14T10:44:31Z',
  attendees: ['bob@example.org', ''],
}

test('two Teams meetings at once share one refresh; only a refusal asks for a new sign-in', async () => {
  settings().set('ms_oauth_client_id', 'client')
  const id = create({ provider: 'teams', display_name: 'Alice', oauth_refresh_token: 'kept' }).id!
  service.routes['POST /common/oauth2/v2.0/token'] = () => ({ access_token: 'fresh', expires_in: 3600 })
  // Any token but the refreshed one gets a 400, so success shows that both calls waited for the
  // refresh.
  service.routes['POST /v1.0/me/onlineMeetings'] = ({ headers }) =>
    headers.authorization === 'Bearer fresh' ? { joinWebUrl: 'https://meet.example/1' } : 400
  for (const answer of await Promise.all([createMeeting(id, request), createMeeting(id, request)]))
    assert.partialDeepStrictEqual(answer, { ok: true, meeting: { joinUrl: 'https://meet.example/1' } })
  // The token answer brings no new refresh token, so the stored one has to survive.
  assert.deepEqual(
    [service.to('POST /common/oauth2/v2.0/token').length, findIntegration(id)!.oauth_refresh_token],
    [1, 'kept'],
  )

  // As it was noted while the clock was hours ahead.
  update(id, { oauth_expiry: Date.now() + 5 * 3_600_000 })
  // The stored token would still work here, so the failure shows that the far expiry led to
  // another refresh. A 503 is no refusal and must not ask for a sign-in.
  service.routes['POST /common/oauth2/v2.0/token'] = () => 503
  assert.partialDeepStrictEqual(await createMeeting(id, request), { ok: false, needsReconnect: false })

  service.routes['POST /common/oauth2/v2.0/token'] = () => ({ access_token: 'fresh', expires_in: 3600 })
  service.routes['POST /v1.0/me/onlineMeetings'] = () => 401
  assert.partialDeepStrictEqual(await createMeeting(id, request), { ok: false, needsReconnect: true })
})

test('a Zoom meeting comes with its dial-in lines', async () => {
  const id = create({
    provider: 'zoom',
    display_name: 'Alice',
    oauth_access_token: 'a',
    oauth_expiry: Date.now() + 600_000,
  }).id!
  service.routes['POST /v2/users/me/meetings'] = ({ body }) => ({
    ...JSON.parse(body),
    id: 42,
    password: 'code',
    join_url: 'https://meet.example/42',
    settings: { global_dial_in_numbers: [{ number: '+1 555', country_name: 'US' }] },
  })
  // 44 minutes 31 seconds are sent as 45 minutes, and the end is worked out from that duration.
  assert.partialDeepStrictEqual(await createMeeting(id, request), {
    meeting: {
      endUtc: '2026-08-14T10:45:00.000Z',
      dialIn: 'Phone: +1 555 (US)\nMeeting ID: 42\nPasscode: code',
    },
  })
  assert.deepEqual(JSON.parse(service.received.at(-1)!.body).settings.meeting_invitees, [
    { email: 'bob@example.org' },
  ])
})
