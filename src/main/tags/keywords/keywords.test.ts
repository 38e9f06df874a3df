/*
 * Runs the tag code against one test database and checks how server keywords, Gmail labels and
 * mail files turn into tags, and when a tag leaves a mail again. Most tests store mails with raw
 * flags, feed a keyword or a sync report in, and read the result back through the store or through
 * SQL conditions. Tags, mails, a cached snapshot of the mappings and in-memory notes on held-back
 * changes are shared, so they are reset before each test. Where time decides, the clock is mocked
 * and moved by hand.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { readMboxStatus, withMboxStatus } from '#main/backup/mailFiles/MboxStatus.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { hasAnyOfTagIdsSql, notMatchingTagIdsSql } from '#main/localCopy/columns/MailTagSql.ts'
import { openTestDatabase } from '#test/database.ts'
import { newTag } from '#test/tagging.ts'
import { mergeTags } from '../catalogue/tagDeletion.ts'
import { createOrNameTag, createTag, editTag } from '../catalogue/tagEditing.ts'
import { hideTags, showHiddenTag } from '../catalogue/tagHiding.ts'
import { applyTagToMailItems } from '../changes/applyTagChanges.ts'
import { resolveTagTargetsForPids } from '../changes/tagTargets.ts'
import { getAllTags } from '../MailTagDAO.ts'
import { assignImportedTagsToPid, exportTagKeywordsOf, importedTagsOf } from '../MboxTags.ts'
import { encodeTagKeyword } from '../TagKeywordCodec.ts'
import {
  claimDueForMailbox,
  forgetAllHeldBack,
  hasDueForMailbox,
  heldBackLost,
  requestRefetch,
} from './HeldBackTagChanges.ts'
import { loadHeldBackTagChanges, saveHeldBackTagChanges } from './HeldBackTagPersistence.ts'
import { listHiddenTags } from './hiddenTags.ts'
import { beginTagWrites, RECENT_TAG_WRITE_MS } from './RecentTagWrites.ts'
import { syncServerKeywords } from './ServerKeywordSync.ts'
import { adoptTagsFromStoredFlags } from './storedFlagsAdoption.ts'
import { keywordsOf, labelsOf, labelToWrite, mayWriteLabel, renameLabelsInStore } from './TagKeywordStore.ts'
import { resolveOrAdoptKeyword, resolveOrAdoptLabel } from './tagAdoption.ts'
import { invalidateTagKeywords } from './tagSnapshot.ts'

const database = openTestDatabase()
after(database.close)
// Mailbox ids begin with the id of their account, which `storeMail` relies on. Account 1 is IMAP,
// with two folders so that a mail can have a second copy; account 2 is local, so no server flags
// speak for its mails.
db.exec(`
  INSERT INTO mail_accounts (id, name, email_address, account_type) VALUES (1, 'a', 'a@x', 'imap'), (2, 'b', '', 'local');
  INSERT INTO mailboxes (id, mail_account_id, path, name, is_exists)
  VALUES ('1-INBOX', 1, 'INBOX', 'INBOX', 1), ('1-Old', 1, 'Old', 'Old', 1), ('2-Kept', 2, 'Kept', 'Kept', 1)`)

// Raw SQL goes past the store, which would go on answering from its cached snapshot; hence the
// invalidation after the deletes. The held-back notes live in memory and need their own reset.
beforeEach(() => {
  db.exec('DELETE FROM tags; DELETE FROM ignored_tag_keywords; DELETE FROM mails')
  invalidateTagKeywords()
  forgetAllHeldBack()
})

/**
 * Not reset between tests, so ids and uids stay unique for the whole run.
 */
let stored = 0
/**
 * Returns the row id, which the tests use as pid. `parseInt` stops at the hyphen: '2-Kept' gives
 * account 2, whose mails get uid 0. A null `messageId` makes a mail without the identity that tags
 * are kept under.
 */
function storeMail(messageId: string | null, flags: string[] = [], mailboxId = '1-INBOX'): number {
  const accountId = parseInt(mailboxId, 10)
  const insert = db.prepare(
    'INSERT INTO mails (id, message_id, flags, mailbox_id, mail_account_id, uid) VALUES (?, ?, ?, ?, ?, ?)',
  )
  stored++
  return Number(
    insert.run(
      `m${stored}`,
      messageId,
      JSON.stringify(flags),
      mailboxId,
      accountId,
      accountId === 1 ? stored : 0,
    ).lastInsertRowid,
  )
}

const adopt = (keyword: string) => resolveOrAdoptKeyword(keyword)
const adoptLabel = (label: string) => resolveOrAdoptLabel(label)
const pidsWhere = (condition: string, id: number) =>
  db.prepare(`SELECT pid FROM mails m WHERE ${condition}`).pluck().all({ id })
const carriers = (tagId: number) => pidsWhere(hasAnyOfTagIdsSql('@id'), tagId)

test('names are cleaned, and refused when empty, reserved or taken', async () => {
  const id = newTag('  Über \t all ')
  const refusals = { ' ': 'empty', $SEEN: 'reserved', MailFlagBit1: 'reserved', 'über all': 'duplicate' }
  for (const [name, error] of Object.entries(refusals))
    assert.deepEqual(createTag(name, '000000'), { success: false, error })
  assert.deepEqual(createTag('x', 'abc'), { success: false, error: 'invalid_color' })
  // A new spelling of the tag's own name is no duplicate. The keyword keeps the first spelling:
  // "Ü" is the UTF-8 bytes c3 9c, the space is 20, and "ber" stays lower case after the rename.
  assert.deepEqual(await editTag(id, 'ÜBER all', 'AABBCC'), { success: true })
  assert.deepEqual(keywordsOf(id), ['=c3=9cber=20all'])
})

test('a keyword finds the tag of its name, or makes one', () => {
  const work = newTag('Rück frage')
  // `&APw-` is "ü" in modified UTF-7 and the underscore stands for the space, so the name matches
  // an existing tag. The foreign form is stored as an alias, which makes two keywords.
  assert.deepEqual(adopt('R&APw-ck_frage'), { tagId: work, created: false })
  assert.equal(keywordsOf(work).length, 2)
  assert.equal(adopt('$label1')?.created, true)
  // `=6aunk` decodes to "junk", so a reserved name is refused in its encoded form as well.
  for (const keyword of ['$Junk', '\\Seen', '=6aunk']) assert.equal(adopt(keyword), null)
  assert.deepEqual(
    getAllTags().map(tag => [tag.name, tag.color_hex, tag.origin]),
    [
      ['Important', 'ff0000', 'server'],
      ['Rück frage', 'AABBCC', 'app'],
    ],
  )
})

test('a long Japanese tag of another device, which its keyword does not name, gets its name from the user who makes it here', async () => {
  const name = '税務関係書類'
  const keyword = encodeTagKeyword(name)
  const { tagId } = adopt(keyword)!
  assert.notEqual(getAllTags()[0]!.name, name)
  // The tag keeps its id and keyword and merely receives the name, so mails that carry the keyword
  // stay tagged. A second call finds the name in use and is a duplicate.
  assert.deepEqual(await createOrNameTag(name, 'AABBCC'), {
    success: true,
    tag: { id: tagId, name, color_hex: 'AABBCC' },
  })
  assert.deepEqual(keywordsOf(tagId), [keyword])
  assert.partialDeepStrictEqual(await createOrNameTag(name, 'AABBCC'), { error: 'duplicate' })
})

test('labels: what becomes a tag, what a rename takes along, and what may be written', () => {
  const [work, nested, workshop, year] = ['Work', 'Work/Snoozed', 'Workshop', '[2024]'].map(
    label => adoptLabel(label)!.tagId,
  )
  // Refused on its own, although "Work/Snoozed" was adopted just above as a nested label.
  assert.equal(adoptLabel('SNOOZED'), null)
  assert.deepEqual(labelsOf(year!), ['[2024]'])
  // Matching ignores case and ends at a slash: "Work/Snoozed" becomes "Job" plus "/Snoozed", while
  // "Workshop/" does not start with "work/". The old forms are returned because they stay as
  // aliases.
  assert.deepEqual(renameLabelsInStore('work', 'Job'), ['Work', 'Work/Snoozed'])
  assert.deepEqual(
    [work, nested, workshop].map(id => labelToWrite(id!)),
    ['Job', 'Job/Snoozed', 'Workshop'],
  )
  // A change of case alone rewrites the stored value in place, so no old form is left to report.
  assert.deepEqual(renameLabelsInStore('Workshop', 'WORKSHOP'), [])
  assert.deepEqual(labelsOf(workshop!), ['WORKSHOP'])
  // "Job" belongs to the tag and "Free" to none. "workshop" is another tag's label whatever its
  // case; the last two have no owner but are not writable label names.
  assert.deepEqual(
    ['Job', 'Free', 'workshop', 'Inbox', 'a//b'].map(label => mayWriteLabel(work!, label)),
    [true, true, false, false, false],
  )
})

test('a keyword that leaves a copy drops its tag only when that can be trusted', () => {
  const tagId = newTag('K')
  const cases: [
    string,
    boolean,
    { allows?: boolean; fallback?: boolean; now?: string[]; otherCopy?: string[] },
  ][] = [
    ['gone', true, {}],
    ['the folder takes no keywords', false, { allows: false }],
    ['found by Message-ID', false, { fallback: true }],
    ['an alias is left', false, { now: ['$K'] }],
    ['another copy has it', false, { otherCopy: ['k'] }],
  ]
  // Each case has its own Message-ID, so no copy from an earlier case can keep the tag alive. The
  // first sync must add the tag, or an empty `removed` would prove nothing.
  for (const [index, [why, isDropped, { allows = true, fallback, now = [], otherCopy }]] of cases.entries()) {
    const pid = storeMail(`drop${index}@x`)
    if (otherCopy) storeMail(`drop${index}@x`, otherCopy, '1-Old')
    assert.deepEqual(syncServerKeywords(pid, { rawFlags: new Set(['K']) }).added, [tagId])
    const removal = { oldFlags: '["k"]', allowsKeyword: () => allows, viaMessageIdFallback: fallback }
    const { removed } = syncServerKeywords(pid, { rawFlags: now, removal })
    assert.deepEqual(removed, isDropped ? [tagId] : [], why)
  }
})

test("a report that crosses the app's own write is held back, also over a restart, and judged later", t => {
  // Only `Date` is mocked. It stands still until `setTime`, so the report falls within
  // `RECENT_TAG_WRITE_MS` of the write.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  const tagId = newTag('K')
  const pid = storeMail('held@x')
  const report = (oldFlags: string[]) =>
    syncServerKeywords(pid, { rawFlags: [], removal: { oldFlags, allowsKeyword: () => true } })
  syncServerKeywords(pid, { rawFlags: ['K'] })
  beginTagWrites([{ accountId: 1, identity: 'held@x', tagId }])()
  assert.deepEqual(report(['k']).removed, [])

  assert.equal(saveHeldBackTagChanges(), 1)
  forgetAllHeldBack()
  assert.equal(loadHeldBackTagChanges(), 1)
  // The app ended before its next save.
  forgetAllHeldBack()
  // Loading does not use up what was saved: a second load without a save in between finds the note
  // again.
  assert.equal(loadHeldBackTagChanges(), 1)
  assert.equal(hasDueForMailbox('1-INBOX'), false)
  t.mock.timers.setTime(Date.now() + RECENT_TAG_WRITE_MS + 1)
  assert.equal(hasDueForMailbox('1-INBOX'), true)
  // The old flags no longer mention "k", so the removal can come only from the note that was held
  // back.
  assert.deepEqual(report([]).removed, [tagId])
  assert.deepEqual(heldBackLost(pid), [])
})

test('a tag that was taken away just before the app was closed is gone days later, too', t => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  const tagId = newTag('K')
  const pid = storeMail('asleep@x')
  const report = (oldFlags: string[]) => {
    const removal = { oldFlags, allowsKeyword: () => true }
    return syncServerKeywords(pid, { rawFlags: [], removal }).removed
  }
  syncServerKeywords(pid, { rawFlags: ['K'] })
  beginTagWrites([{ accountId: 1, identity: 'asleep@x', tagId }])()
  assert.deepEqual(report(['k']), [])
  saveHeldBackTagChanges()
  forgetAllHeldBack()
  // Three days on, well past the write. The note must outlive the pause, since the next report has
  // empty old flags and cannot show the loss itself.
  t.mock.timers.setTime(Date.now() + 3 * 86_400_000)
  assert.equal(loadHeldBackTagChanges(), 1)
  assert.deepEqual(report([]), [tagId])
})

test('while the queue cannot be read, no keyword that is gone takes its tag along', t => {
  newTag('K')
  const pid = storeMail('owed@x')
  syncServerKeywords(pid, { rawFlags: ['K'] })
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 10_000 })
  // Renaming the table makes reads of the queue fail. The sync then removes nothing and holds "k"
  // back, as an unread queue might still contain a change for this mail. The table gets its name
  // back before the assertion, so a failed check does not spoil later tests.
  db.exec('ALTER TABLE pending_actions RENAME TO unreadable')
  const removal = { oldFlags: ['k'], allowsKeyword: () => true }
  const { removed } = syncServerKeywords(pid, { rawFlags: [], removal })
  db.exec('ALTER TABLE unreadable RENAME TO pending_actions')
  assert.deepEqual([removed, heldBackLost(pid)], [[], ['k']])
})

test('a note is given up after ten looks', t => {
  t.mock.timers.enable({ apis: ['Date'] })
  requestRefetch(5, { accountId: 1, mailboxId: '1-INBOX' })
  // Twelve looks, one a minute from 0 to 11; together they yield the note ten times.
  const looks = Array.from({ length: 12 }, (_, minute) => {
    t.mock.timers.setTime(minute * 60_000)
    return claimDueForMailbox('1-INBOX')
  })
  assert.equal(looks.flat().length, 10)
})

test('mails to which a merged tag could not be saved keep the old one', async () => {
  const pids = Array.from('abcdefgh', name => storeMail(`${name}@x`, [], '2-Kept'))
  const [source, target] = [newTag('Source'), newTag('Target')]
  await applyTagToMailItems(source, true, resolveTagTargetsForPids(pids))
  // Created after the source tag was assigned, so that only the merge meets the failure, at the
  // mail "h@x".
  db.exec(`CREATE TRIGGER full_disk BEFORE INSERT ON mail_tag_metadata WHEN NEW.identity = 'h@x'
    BEGIN SELECT raise(ABORT, 'full'); END`)
  const { keptCount } = await mergeTags([source], target)
  db.exec('DROP TRIGGER full_disk')
  // Every mail must still have one of the two tags. How many keep the old one is left open;
  // `keptCount` just has to agree with the database.
  assert.deepEqual(new Set([...carriers(source), ...carriers(target)]), new Set(pids))
  assert.equal(keptCount, carriers(source).length)
})

test('a hidden tag is not adopted again, and comes back with its mails', async () => {
  const [onServer, local, withoutId] = [
    storeMail('a@x', ['todo']),
    storeMail('b@x', [], '2-Kept'),
    storeMail(null, ['todo']),
  ]
  await adoptTagsFromStoredFlags()
  // The local mail has no server flag to adopt from, so its tag is assigned directly. The third
  // mail has the flag but no Message-ID, and stays without the tag.
  assignImportedTagsToPid(local, await importedTagsOf(['TODO']))
  const tagId = adopt('todo')!.tagId
  assert.deepEqual(pidsWhere(notMatchingTagIdsSql('@id'), tagId), [withoutId])

  // The unknown id 999 is skipped and not counted.
  assert.deepEqual(hideTags([tagId, 999]), { hidden: 1 })
  assert.equal(adopt('todo'), null)
  assert.deepEqual(keywordsOf(newTag('ToDo')), ['ToDo_1'])
  assert.equal(await showHiddenTag(listHiddenTags()[0]!.group), true)
  const shown = adopt('todo')!.tagId
  assert.deepEqual(keywordsOf(shown), ['ToDo_1', 'todo'])
  assert.deepEqual(carriers(shown).sort(), [onServer, local].sort())
  assert.equal(await showHiddenTag('nothing'), false)
})

test('the name of a tag that is too long for a server comes out of a mail file', async () => {
  const pid = storeMail('m@x')
  const tagId = newTag('Бухгалтерия')
  const tag = { tagId, keyword: keywordsOf(tagId)[0]! }
  assignImportedTagsToPid(pid, [tag])
  const exported = readMboxStatus(
    withMboxStatus(Buffer.from('\r\n'), [], exportTagKeywordsOf(1, { messageId: 'm@x' })),
  )
  // While the tag exists, the import finds it again with the same id and keyword.
  assert.deepEqual(await importedTagsOf(exported?.keywords), [tag])

  // On another computer.
  db.exec('DELETE FROM tags')
  invalidateTagKeywords()
  assert.deepEqual(
    (await importedTagsOf(exported?.keywords)).map(({ keyword }) => keyword),
    [tag.keyword],
  )
  assert.deepEqual(
    getAllTags().map(({ name }) => name),
    ['Бухгалтерия'],
  )
})

test('tags go into a mail file as keywords, and come out of one as the profile defines them', async () => {
  const defined = new Map([['arbeit', { key: 'Arbeit', name: 'Die Arbeit', color: '#FF0000' }]])
  // The two spellings give one tag, with the keyword spelled as the profile's key, and
  // "$Forwarded" gives none.
  const tags = await importedTagsOf(['arbeit', 'ARBEIT', '$Forwarded'], defined)
  assert.deepEqual(
    tags.map(tag => tag.keyword),
    ['Arbeit'],
  )
  assert.deepEqual(
    getAllTags().map(tag => [tag.name, tag.color_hex]),
    [['Die Arbeit', 'ff0000']],
  )
  assignImportedTagsToPid(storeMail('m@x'), tags)
  adopt('$Zoo')
  // Server flags are exported under their tag's primary keyword: "$zoo" becomes "$Zoo", "arbeit"
  // coincides with the assigned tag, and "unknown" has no tag and is left out. The angle brackets
  // around the Message-ID do not hinder the match.
  assert.deepEqual(
    exportTagKeywordsOf(1, { messageId: '<m@x>', serverFlags: ['$zoo', 'arbeit', 'unknown'] }),
    ['$Zoo', 'Arbeit'],
  )
})
