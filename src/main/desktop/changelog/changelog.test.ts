import assert from 'node:assert/strict'
import { test } from 'node:test'
import { moveMessagesToTrashMailbox } from '#main/actions/move/roleMoves.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { settings } from '#main/foundation/settings.ts'
import { itemOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { findByVirtualMailboxPaged } from '#main/search/lists/listPages.ts'
import { cleanupOrphanedRecordsAsync } from '#main/search/lists/orphanCleanup.ts'
import { searchMailsPaged } from '#main/search/query/mailSearch.ts'
import { openTestDatabase } from '#test/database.ts'
import { changelogTextRuns } from '../shared/changelogText.ts'
import { parseChangelog } from './ChangelogParser.ts'
import { checkAndInsertChangelogMail } from './changelogMail.ts'

test('versions, sections and nested items are read; an item with nothing to belong to is dropped', () => {
  const lines = [
    '# Title',
    '## [1.3.0] - 2026-01-02',
    '- stray',
    '### Security fixes',
    '- one',
    '    - too deep',
    '  - two',
    '    - three',
    '![](a.png)',
    '### ✨ Highlights',
    '## [1.2.0]',
  ]
  const [newest, older] = parseChangelog(lines.join('\r\n'))
  assert.deepEqual([newest?.date, newest?.images, older?.version], ['2026-01-02', ['a.png'], '1.2.0'])
  assert.deepEqual(newest?.sections, [
    {
      title: 'Security fixes',
      emoji: '🐛',
      items: [{ text: 'one', subItems: [{ text: 'two', subItems: ['three'] }] }],
    },
    { title: 'Highlights', emoji: '✨', items: [] },
  ])
})

test('asterisks inside a code span are no bold mark', () => {
  const runs = changelogTextRuns('`**a**`**b**').map(Object.values)
  assert.deepEqual(runs, [
    ['**a**', true, false],
    ['b', false, true],
  ])
})

test('an update writes one mail; a first run, the same version and a downgrade write none', async t => {
  const database = openTestDatabase()
  t.after(() => database.close())
  settings().set('appSettings.hasCompletedFirstRun', false)
  assert.deepEqual(
    ['0.0.7', '0.0.8'].map(version => checkAndInsertChangelogMail(version)),
    [false, false],
  )
  settings().set('appSettings.hasCompletedFirstRun', true)
  assert.deepEqual(
    ['0.0.8', '0.0.10', '0.0.10.0', '0.0.9'].map(version => checkAndInsertChangelogMail(version)),
    [false, true, false, false],
  )
  const bodies = db
    .prepare<[], string>('SELECT mail_body FROM mails WHERE is_system_message = 1')
    .pluck()
    .all()
  assert.equal(bodies.length, 1)
  assert.match(bodies[0]!, /v0\.0\.10 is here.*<strong>All your mail/s)
})

test('the mail about an update is in the combined inbox and in searches, until the user deletes it', async t => {
  const database = openTestDatabase()
  t.after(() => database.close())
  settings().set('appSettings.hasCompletedFirstRun', true)
  settings().set('lastSeenChangelogVersion', '0.0.8')
  checkAndInsertChangelogMail('0.0.9')
  // Each start looks for mails whose folder is gone.
  assert.deepEqual(await cleanupOrphanedRecordsAsync(), { mails: 0, threads: 0, mailboxStates: 0 })

  const [mail] = await findByVirtualMailboxPaged('inbox')
  assert.match(mail!.subject!, /v0\.0\.9 - What's New/)
  assert.equal((await searchMailsPaged({})).length, 1)
  assert.ok((await moveMessagesToTrashMailbox(readPlaces([mail!.pid]).map(itemOf))).ok)
  assert.deepEqual(await findByVirtualMailboxPaged('inbox'), [])
  assert.equal(db.prepare('SELECT count(*) FROM mailboxes').pluck().get(), 0)
})
