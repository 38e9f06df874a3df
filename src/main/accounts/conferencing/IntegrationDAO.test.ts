/*
 * Checks the meeting account table against a test database: the single default per provider, the
 * sealing of tokens, the link to a mail account and the correction after a clock change. The tests
 * share that database, and defaults() reads the whole table, so the first test depends on finding
 * it empty.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { createOrUpdate as createOrUpdateAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { openTestDatabase } from '#test/database.ts'
import {
  create,
  deleteById,
  findAll,
  findIntegration,
  findMailAccountIdByEmail,
  pullConferencingTokenExpiriesBack,
  setProviderDefault,
  update,
} from './IntegrationDAO.ts'

const database = openTestDatabase()
after(() => database.close())

const zoom = (display_name: string, more = {}) =>
  create({ provider: 'zoom', display_name, account_id: display_name, oauth_access_token: 'token', ...more })
    .id!
const defaults = () =>
  findAll()
    .filter(account => account.is_provider_default)
    .map(account => account.display_name)

test('a provider always has one default, and tokens stay sealed', () => {
  const [first, second, third] = [zoom('first'), zoom('second'), zoom('third')] as const
  create({ provider: 'teams', display_name: 'other' })
  // The list is ordered by provider, which puts the Teams entry before the Zoom one although it
  // was created last.
  assert.deepEqual(defaults(), ['other', 'first'])
  setProviderDefault(third)
  assert.deepEqual(defaults(), ['other', 'third'])
  deleteById(third)
  // With the default gone the lowest remaining id takes over, here "first" and not "second".
  assert.deepEqual(defaults(), ['other', 'first'])
  deleteById(second)
  assert.deepEqual(defaults(), ['other', 'first'])

  update(first, { display_name: 'renamed' })
  assert.equal(findIntegration(first)?.oauth_access_token, 'token')
  const stored = db.prepare('SELECT oauth_access_token FROM conferencing_integrations WHERE id = ?')
  assert.match(stored.pluck().get(first) as string, /^zvsec:v1:/)
  const seal = db.prepare(
    "UPDATE conferencing_integrations SET oauth_access_token = 'zvsec:v1:AAAA' WHERE id = ?",
  )
  // Plants a sealed value that stands for a token which cannot be opened at the moment.
  seal.run(first)
  update(first, { display_name: 'while the keyring is away' })
  // The rename must write the sealed text back untouched. The earlier pluck() changed the
  // statement itself, so this get returns the bare column too.
  assert.equal(stored.get(first), 'zvsec:v1:AAAA')
  assert.throws(() => create({ provider: 'fax', display_name: '' }), /Invalid conferencing provider/)
})

test('a meeting account is linked to a mail account only when there is no doubt', () => {
  const add = (email_address: string, account_type: 'imap' | 'local' = 'imap') =>
    createOrUpdateAccount({ name: '', email_address, account_type }).id
  const alice = add('Alice@example.test')
  add('bob@example.test')
  add('BOB@example.test')
  add('carol@example.test', 'local')
  // Alice matches despite the capital letter; bob exists twice, carol is a local account and the
  // last address is empty, so these three give null.
  assert.deepEqual(
    ['alice@example.test', 'bob@example.test', 'carol@example.test', ''].map(findMailAccountIdByEmail),
    [alice, null, null, null],
  )
})

test('after the clock was set back no token counts as good for longer than it is', () => {
  const hour = 3_600_000
  const now = Date.now()
  const ids = [now + 2 * hour, now + 5 * hour, now - hour, null].map((oauth_expiry, i) =>
    zoom(`clock ${i}`, { oauth_expiry }),
  )
  pullConferencingTokenExpiriesBack(3 * hour)
  const hours = ids
    .map(id => findIntegration(id)!.oauth_expiry)
    .map(expiry => expiry && Math.round((expiry - now) / hour))
  // Three hours back: 2 h ahead would fall to -1 and is held at now, 5 h becomes 2, and the
  // expired and the missing expiry stay as they were.
  assert.deepEqual(hours, [0, 2, -1, null])
})
