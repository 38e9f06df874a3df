/*
 * Runs the bounce announcement against a test database and a mocked notification factory, so that
 * no real notification appears. The test is one sequence: each step writes one more setting and
 * keeps the earlier ones, so its assertions depend on their order.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { bounceSettings } from '#main/bodies/settings.ts'
import { desktopSettings } from '#main/desktop/settings.ts'
import { writeSetting } from '#main/foundation/settings.ts'
import { createOrUpdate as saveAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { notifications } from '#platform/notifications.ts'
import { openTestDatabase } from '#test/database.ts'
import { maybeNotifyBounce } from './BounceNotifier.ts'

const database = openTestDatabase()
after(database.close)

test('a bounce is announced only as far as the settings ask', t => {
  const created = t.mock.method(notifications, 'create', (_options: object) => ({ show() {}, on() {} }))
  const { id } = saveAccount({ name: 'Alice', email_address: 'alice@example.test' })
  const bounce = { is_bounce: 1, original_recipient: 'bob\u202e@x.test', bounce_reason: 'No such user' }
  // Tries a hard bounce, then a soft one; each pair of answers below is in that order.
  const announced = () =>
    ['hard', 'soft'].map(bounce_type => maybeNotifyBounce({ ...bounce, bounce_type }, id, 1))

  assert.deepEqual(announced(), [false, false])
  writeSetting(bounceSettings.notifyEnabled, true)
  assert.deepEqual(announced(), [true, false])
  // The recipient went in with U+202E, which turns the reading direction; the text shown must have
  // lost it.
  assert.partialDeepStrictEqual(created.mock.calls[0]?.arguments[0], {
    body: 'bob@x.test\nNo such user',
    silent: true,
  })
  writeSetting(bounceSettings.notifyScope, 'hard-soft')
  assert.deepEqual(announced(), [true, true])
  // The server has given up on a full mailbox.
  maybeNotifyBounce({ ...bounce, bounce_type: 'soft', dsn_status: 'failed' }, id, 1)
  // The last three notifications are the hard and the soft one of the previous step, then the soft
  // one with status `failed`, which takes the title of a hard bounce.
  const titles = created.mock.calls.slice(-3).map(call => (call.arguments[0] as { title: string }).title)
  assert.deepEqual(titles, [
    'Email could not be delivered',
    'Email not delivered yet',
    'Email could not be delivered',
  ])
  writeSetting(desktopSettings.dndEnabled, true)
  assert.deepEqual(announced(), [false, false])
  // Do not disturb is still switched on here, but an end time in the past lifts it.
  writeSetting(desktopSettings.dndEndTime, Date.now() - 1)
  assert.deepEqual(announced(), [true, true])
})
