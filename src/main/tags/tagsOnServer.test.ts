/*
 * Runs tag changes through the real path: a change is applied to the local store, sent to a test
 * server or put in the pending queue, and read back by a sync. The tests then compare what the
 * server holds with what the device shows, and the two may differ on purpose. Other devices act
 * through a second connection, while a proxy between account and server delays, refuses, cuts or
 * rewrites single commands. All tests share one world and one database, so they tell their data
 * apart by account and by tag name. The order of sync, drain and outside change within a test is
 * what is being tested, so steps cannot be swapped freely.
 */
import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { countScopeMails } from '#main/actions/bulk/scopeCollection.ts'
import { rulesNeedingAttentionNow } from '#main/automation/store/AutomationRuleAttentionDAO.ts'
import { listAutomationRules, replaceAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { savedSearchRequests } from '#main/search/saved/savedSearches.ts'
import { createSmartFolder, getSmartFolder } from '#main/search/smartFolders/SmartFolderStore.ts'
import { scheduleSnoozes } from '#main/triage/snooze/scheduleSnooze.ts'
import { NOBODY } from '#test/mail/cryptoMail.ts'
import { accountWithMails, moveTo, selection } from '#test/mailWorldActions.ts'
import { testRule } from '#test/rules.ts'
import { startMailWorld, type TestAccount, testMail, until } from '#test/syncedAccount.ts'
import { drainQueue, newTag, tagsOf, whileOffline } from '#test/tagging.ts'
import { deleteTag, mergeTags } from './catalogue/tagDeletion.ts'
import { editTag } from './catalogue/tagEditing.ts'
import { hideTags, showHiddenTag } from './catalogue/tagHiding.ts'
import { applyTagChanges, applyTagToMailItems } from './changes/applyTagChanges.ts'
import { resolveTagTargetsForPids } from './changes/tagTargets.ts'
import { applyTagsToMails } from './changes/userTagChanges.ts'
import { listHiddenTags } from './keywords/hiddenTags.ts'
import { RECENT_TAG_WRITE_MS } from './keywords/RecentTagWrites.ts'
import { tagIdForKeyword, tagNameOf } from './keywords/TagKeywordStore.ts'
import { markMdnSentKeywordOnServer, markRedirectedKeywordOnServer } from './marks/markKeywords.ts'
import { assignTag, copiesOfPids } from './tagAssignments.ts'

const world = await startMailWorld()
after(world.close)

/** A synced account with one mail in INBOX and a copy of it in Archive. */
async function accountWithMail(flags: string[] = []) {
  // The same mail is appended to both folders, which makes the two rows copies of one mail.
  // `synced` runs a sync at each call, so later calls serve as a plain sync too; it returns the
  // pid in INBOX, or 0 when the sync reports no success.
  const account = await world.addAccount()
  const mail = testMail()
  for (const path of ['INBOX', 'Archive']) await account.append(path, mail, flags)
  return { account, synced: async () => ((await account.sync()) ? account.rows('INBOX')[0]!.pid : 0) }
}

/**
 * Targets are resolved at the moment of the call, so the pids must belong to mails that are
 * already synced.
 */
const setTag = (tagId: number, add: boolean, ...pids: number[]) =>
  applyTagToMailItems(tagId, add, resolveTagTargetsForPids(pids))
const queued = (account: TestAccount) =>
  db.prepare('SELECT action_type FROM pending_actions WHERE mail_account_id = ?').pluck().all(account.id)

/** The keywords of the first mail in INBOX and in Archive. */
async function keywordsOnServer(account: TestAccount): Promise<string[]> {
  // System flags begin with a backslash and are left out. Sorting makes the result independent of
  // the server's order, and a mail without keywords yields an empty string.
  const copies = [(await account.onServer('INBOX'))[0]!, (await account.onServer('Archive'))[0]!]
  return copies.map(({ flags }) =>
    [...flags]
      .filter(flag => !flag.startsWith('\\'))
      .sort()
      .join(),
  )
}

/**
 * Rewrites the list of flags that the server says it can store, while the server's own rules stay
 * as they are. Without `\*` in that list, IMAP clients may not create new keywords. The
 * replacement is a function so that a `$` in the flags is taken literally.
 */
function permitOnly(account: TestAccount, flags: string): void {
  account.proxy.onAnswer(/PERMANENTFLAGS/, {
    edit: line => line.replace(/\(.*\)/, () => `(\\Seen ${flags})`),
  })
}

test('a tag goes onto every copy on the server, and off again', async () => {
  const { account, synced } = await accountWithMail()
  const [pid, tagId] = [await synced(), newTag('Büro 1')]
  const added = await setTag(tagId, true, pid)
  // One pid goes in and two rows change, since the copy in Archive is tagged as well; `syncedPids`
  // names just the mail that was asked for.
  assert.deepEqual([added.serverState, added.syncedPids, added.changedPids.length], ['synced', [pid], 2])
  // Keywords are plain ASCII without spaces, so other bytes are written as `=` and two hex digits:
  // ü is c3 bc in UTF-8 and the space is 20, which turns "Büro 1" into `B=c3=bcro=201`.
  assert.deepEqual(await keywordsOnServer(account), ['B=c3=bcro=201', 'B=c3=bcro=201'])
  assert.deepEqual(tagsOf(account.rows('Archive')[0]!.pid), ['Büro 1'])

  await setTag(tagId, false, pid)
  // The sync reads the server back, so a keyword left behind on either copy could bring the tag
  // back and fail the test.
  await account.sync()
  assert.deepEqual([await keywordsOnServer(account), tagsOf(pid)], [['', ''], []])
})

test('a server that takes its time holds up no tags of other accounts', async () => {
  const [slow, quick] = [await accountWithMail(), await accountWithMail()]
  const pids = [await slow.synced(), await quick.synced()]
  slow.account.proxy.onCommand(/STORE/, { delay: 2_000 }, 1)
  // Not awaited, so that both accounts can be looked at while the slow write is still under way.
  // The slow account comes first in `pids`: were accounts written one after the other, the quick
  // one would have to wait for it.
  const tagging = setTag(newTag('Both'), true, ...pids)
  await until(async () => (await keywordsOnServer(quick.account)).join() === 'Both,Both')
  assert.deepEqual(await keywordsOnServer(slow.account), ['', ''])
  assert.deepEqual((await tagging).syncedPids, pids)
})

test('a tag that another device sets and removes follows here', async () => {
  // These are the UTF-8 bytes of two characters, three bytes each: e6 97 a5 is 日 and e6 9c ac is
  // 本.
  const { account, synced } = await accountWithMail(['=e6=97=a5=e6=9c=ac'])
  const pid = await synced()
  assert.deepEqual(tagsOf(pid), ['日本'])
  for (const path of ['INBOX', 'Archive'])
    await (await account.other(path)).messageFlagsRemove('1', ['=e6=97=a5=e6=9c=ac'])
  await account.sync()
  assert.deepEqual(tagsOf(pid), [])
})

test('a tag that another device takes off right before it moves the mail goes here too, unless the new folder takes none', async () => {
  for (const takesKeywords of [true, false]) {
    const account = await world.addAccount()
    for (const subject of ['done', 'open']) await account.append('INBOX', testMail({ subject }), ['Errand'])
    await account.sync()
    const phone = await account.other('INBOX')
    // Number 1 is "done", so "open" keeps its keyword and shows that the move alone costs no tag.
    // Removal and move both happen between two syncs, so this device never sees the mail in INBOX
    // without its keyword.
    await phone.messageFlagsRemove('1', ['Errand'])
    await phone.messageMove('1:2', 'Archive')
    // Set after the first sync, which has already brought Errand in. In a folder that stores no
    // keywords, a missing one does not prove that somebody removed it, so there both mails keep
    // the tag.
    if (!takesKeywords) permitOnly(account, '\\Flagged')
    // As on a wake-up, the inbox comes first.
    await account.sync({ folders: ['INBOX'] })
    // The inbox sync has found the mails gone before Archive is read. These rounds find them
    // there, and the result has to hold for one sync more.
    for (let round = 0; round < 2; round++) await account.sync()
    assert.deepEqual(
      account.rows('Archive').map(({ pid }) => tagsOf(pid)),
      [takesKeywords ? [] : ['Errand'], ['Errand']],
    )
  }
})

for (const change of ['moved', 'snoozed'])
  test(`a tag that another device takes off goes here too, though the user has ${change} the mail offline`, async () => {
    const account = await world.addAccount()
    for (const subject of ['done', 'open']) await account.append('INBOX', testMail({ subject }), ['Errand'])
    await account.sync()
    const mails = selection(account, 'INBOX')
    // The change exists just on this device for now: INBOX on the server still holds both mails,
    // where the phone can untag and move them first.
    await whileOffline<unknown>(() =>
      change === 'moved'
        ? moveTo(mails, account.id, 'Junk')
        : scheduleSnoozes({ mailPids: mails[0], wake_at: Date.now() + 60_000_000 }),
    )
    const phone = await account.other('INBOX')
    await phone.messageFlagsRemove('1', ['Errand'])
    await phone.messageMove('1:2', 'Archive')
    await drainQueue()
    // Sync and queue take turns, because a sync may leave work for the queue and a drained queue
    // may change what the next sync reads.
    for (let round = 0; round < 3; round++) {
      await account.sync()
      await drainQueue()
    }
    assert.deepEqual(
      account.rows('Archive').map(({ pid }) => tagsOf(pid)),
      [[], ['Errand']],
    )
  })

test('a tag that the server does not take for hours stays as the user wants it, though another device moves the mail', async t => {
  for (const add of [true, false]) {
    const account = await accountWithMails(world, 'one')
    const tagId = newTag(`Hours${add}`)
    const { pid } = account.rows('INBOX')[0]!
    // For the removal case the tag must first be on the server, or there would be nothing to take
    // off.
    if (!add) await setTag(tagId, true, pid)
    await whileOffline(() => setTag(tagId, add, pid))
    // The mail leaves INBOX before the queued change is sent, so that change has to find it again
    // in Archive.
    await (await account.other('INBOX')).messageMove('1', 'Archive')
    account.proxy.onCommand(/ UID STORE /, { refuse: 'NO [INUSE] Later' })
    // Just `Date` is moved, by one hour. Real timers keep running, which the connection and its
    // waits depend on.
    t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 3_600_000 })
    // As on a wake-up, the inbox comes first.
    await account.sync({ folders: ['INBOX'] })
    for (let round = 0; round < 3; round++) await account.sync()
    // From here the server accepts the change, so the queue can finally bring it to the mail in
    // its new folder.
    account.proxy.clear()
    await drainQueue()
    await account.sync()
    // Must come before the second pass of the loop, since enabling mock timers that are already
    // enabled throws.
    t.mock.timers.reset()
    const wanted = add ? [`Hours${add}`] : []
    assert.deepEqual(tagsOf(account.rows('Archive')[0]!.pid), wanted)
    assert.deepEqual([...(await account.onServer('Archive'))[0]!.flags], wanted)
  }
})

test('offline changes wait in the queue, where the later one withdraws the contrary', async () => {
  const { account, synced } = await accountWithMail()
  const [pid, kept, undone] = [await synced(), newTag('Kept'), newTag('Undone')]
  await whileOffline(async () => {
    assert.deepEqual((await setTag(kept, true, pid)).enqueuedPids, [pid])
    await setTag(undone, true, pid)
    await setTag(undone, false, pid)
  })
  // Each change makes one row for each of the two folders. Kept leaves two additions; the two
  // additions of Undone are withdrawn by its removal, which leaves two rows of its own.
  assert.deepEqual(queued(account), ['add_tag', 'add_tag', 'remove_tag', 'remove_tag'])
  // The server has neither tag yet. The waiting changes must outweigh what this sync reads, or
  // Kept would vanish here before it was ever sent.
  await account.sync()
  assert.deepEqual(tagsOf(pid), ['Kept'])
  await drainQueue()
  assert.deepEqual([await keywordsOnServer(account), queued(account)], [['Kept', 'Kept'], []])
})

test('a connection that breaks and a refusal that passes queue the change; any other refusal is reported', async () => {
  const { account, synced } = await accountWithMail()
  const pid = await synced()
  // The pattern includes the keyword, so this refusal hits this tag alone and can stay in place
  // for the rest of the test.
  account.proxy.onCommand(/STORE.*Refused/, { refuse: 'NO [CANNOT] Not here' })
  assert.deepEqual((await setTag(newTag('Refused'), true, pid)).failedPids, [pid])
  assert.equal(world.sent('show-toast').at(-1)?.type, 'error')

  account.proxy.onCommand(/STORE.*Cut/, { cut: 'before' }, 1)
  assert.equal((await setTag(newTag('Cut'), true, pid)).serverState, 'queued')
  await drainQueue()
  assert.deepEqual(await keywordsOnServer(account), ['Cut', 'Cut'])

  // This time opening the folder is refused, before any STORE can be sent; for Busy below, the
  // STORE itself is refused. Both refusals are temporary, so both changes end up in the queue.
  account.proxy.onCommand(/ SELECT /, { refuse: 'NO [LIMIT] Later' }, 2)
  await setTag(newTag('Closed'), true, pid)
  account.proxy.onCommand(/STORE.*Busy/, { refuse: 'NO [INUSE] Later' }, 1)
  await setTag(newTag('Busy'), true, pid)
  await drainQueue()
  // The names are in sorted order, not in the order of writing. Refused is missing, as its change
  // was reported as failed and not tried again.
  assert.deepEqual(await keywordsOnServer(account), ['Busy,Closed,Cut', 'Busy,Closed,Cut'])
})

test('where the server takes no keywords the tag stays on this device, and the user is told', async () => {
  const { account, synced } = await accountWithMail()
  permitOnly(account, '\\Flagged')
  const pid = await synced()
  await setTag(newTag('Here'), true, pid)
  const told = world.sent('show-toast')
  assert.partialDeepStrictEqual(told.at(-1), { type: 'info' })
  assert.match(told.at(-1)!.message, /stay on this device/)
  await setTag(newTag('Here, too'), true, pid)
  assert.equal(world.sent('show-toast').length, told.length)
  // A mark for other programs has no value on this device alone, so nothing replaces it here; the
  // caller just learns that it was not stored.
  assert.equal(await markRedirectedKeywordOnServer(pid), 'not-permitted')
  // The server reports the mails without keywords, and this must not be read as a removal by
  // another device.
  await account.sync()
  assert.deepEqual(
    [await keywordsOnServer(account), tagsOf(pid)],
    [
      ['', ''],
      ['Here', 'Here, too'],
    ],
  )
})

test('a tag that its folder could not store stays on a mail that is filed where it could', async () => {
  const account = await world.addAccount()
  permitOnly(account, '\\Flagged \\Deleted')
  for (const subject of ['online', 'offline', 'phone']) await account.append('INBOX', testMail({ subject }))
  await account.sync()
  const tagId = newTag('Filed')
  const [online, offline, phone] = account.rows('INBOX').map(({ pid }) => pid) as [number, number, number]
  // Three ways to the same state: two mails are tagged online, the third through the queue, and
  // INBOX can store the keyword for none of them.
  await setTag(tagId, true, online, phone)
  await whileOffline(() => setTag(tagId, true, offline))
  await drainQueue()
  // The real list of flags gets through again, so Archive can take the keyword that INBOX could
  // not.
  account.proxy.clear()
  assert.equal(await moveTo(selection(account, 'INBOX', 'online offline'), account.id, 'Archive'), true)
  await (await account.other('INBOX')).messageMove('1:*', 'Archive')
  // Read before the mock goes in, because calling `Date.now` inside its own replacement would
  // recurse without end.
  const now = Date.now()
  // Twice the span of recent writes has passed, so a tag cannot survive merely because it was set
  // a moment ago.
  const later = mock.method(Date, 'now', () => now + 2 * RECENT_TAG_WRITE_MS)
  for (let round = 0; round < 2; round++) await account.sync()
  later.mock.restore()
  // A mail that lost its tag would show up as its bare subject, such as "phone".
  const tags = account.rows('Archive').map(({ subject, pid }) => [subject, ...tagsOf(pid)].join(': '))
  assert.deepEqual(tags, ['online: Filed', 'offline: Filed', 'phone: Filed'])
})

test('a hidden tag comes back to mails whose server took no keyword, and not to those that lost it elsewhere', async () => {
  const [without, taking] = [await accountWithMail(), await accountWithMail()]
  permitOnly(without.account, '\\Flagged')
  const pids = [await without.synced(), await taking.synced()]
  const tagId = newTag('Away')
  await setTag(tagId, true, ...pids)
  // Where the server takes keywords, the sync reads Away back, so its later absence there is a
  // real removal.
  await taking.synced()
  hideTags([tagId])
  for (const { account, synced } of [without, taking]) {
    for (const path of ['INBOX', 'Archive']) {
      const phone = await account.other(path)
      // Seen changes on both servers, so the sync has new flags to read also where removing Away
      // changes nothing.
      await phone.messageFlagsAdd('1', ['\\Seen'])
      await phone.messageFlagsRemove('1', ['Away'])
    }
    await synced()
  }
  assert.deepEqual(pids.map(tagsOf), [[], []])
  await showHiddenTag(listHiddenTags()[0]!.group)
  await without.synced()
  // The first mail never had the keyword on its server, so its absence proves nothing and the tag
  // returns. The second had it and lost it on the phone, which counts as a wish.
  assert.deepEqual(pids.map(tagsOf), [['Away'], []])
})

test('a tag that the server refuses stays here, also when another device reads the mail', async () => {
  const { account, synced } = await accountWithMail()
  const pid = await synced()
  // Unlike in a folder that announces its limits, the keyword looks permitted and fails only when
  // it is written.
  account.proxy.onCommand(/STORE.*Surplus/, { refuse: 'NO Too many user flags in mailbox' })
  await setTag(newTag('Surplus'), true, pid)
  const now = Date.now()
  const later = mock.method(Date, 'now', () => now + 2 * RECENT_TAG_WRITE_MS)
  // Changes the flags on the server, so the sync reads a fresh list in which Surplus is missing.
  await (await account.other('INBOX')).messageFlagsAdd('1', ['\\Seen'])
  await account.sync()
  later.mock.restore()
  assert.deepEqual([account.rows('INBOX')[0]!.flags.has('seen'), tagsOf(pid)], [true, ['Surplus']])
})

test('in a folder that was renumbered, nothing is written under its old UIDs; the tag follows its mail', async () => {
  const { account, synced } = await accountWithMail()
  const pid = await synced()
  await account.append('INBOX', testMail())
  // The other mail has the UID that this one had.
  db.prepare('UPDATE mails SET uid_validity = 5, uid = 2 WHERE pid = ?').run(pid)
  // The row now says UID 2 under an outdated validity, and on the server UID 2 is the mail just
  // appended. Writing at once would tag that stranger, so the change waits in the queue until its
  // own mail is found.
  assert.deepEqual((await setTag(newTag('Stale'), true, pid)).enqueuedPids, [pid])
  await drainQueue()
  assert.deepEqual(await keywordsOnServer(account), ['Stale', 'Stale'])
  assert.deepEqual((await account.onServer('INBOX'))[1]!.flags.has('Stale'), false)
})

test('the tags that many mails got without a network go out together', async () => {
  const account = await accountWithMails(world, 'a b c d e f')
  const pids = account.rows('INBOX').map(row => row.pid)
  await whileOffline(() => setTag(newTag('Many'), true, ...pids))
  // Emptying the array in place keeps the one that the proxy writes to, so just the commands of
  // the drain are counted.
  account.proxy.commands.length = 0
  await drainQueue()
  // Six mails with the same change share a single STORE.
  assert.equal(account.proxy.commands.filter(line => line.includes('UID STORE')).length, 1)
  assert.ok((await account.onServer('INBOX')).every(mail => mail.flags.has('Many')))
})

test('a conversation is tagged as a whole, except the mail that is named the other way', async () => {
  const account = await world.addAccount()
  await account.append('INBOX', testMail({ subject: 'Plan', headers: { 'Message-ID': '<plan@x>' } }))
  for (const path of ['Sent', 'INBOX']) {
    await account.append(path, testMail({ subject: 'Re: Plan', headers: { 'In-Reply-To': '<plan@x>' } }))
  }
  await account.sync()
  // INBOX comes first with the original and one reply, then Sent with the other reply; the
  // exception is the reply in INBOX.
  const [first, excepted, sent] = [...account.rows('INBOX'), ...account.rows('Sent')].map(row => row.pid) as [
    number,
    number,
    number,
  ]
  const tagId = newTag('Whole')
  // The thread of `first` contains the excepted mail too, so the removal named for one mail must
  // win over the addition meant for the whole conversation.
  assert.equal(await applyTagsToMails(tagId, [], [excepted], { addThreadsOf: [first] }), true)
  assert.deepEqual([first, excepted, sent].map(tagsOf), [['Whole'], [], ['Whole']])
  // The timeline gets one entry for the conversation, without a mail pid, instead of one for each
  // mail.
  assert.deepEqual(db.prepare('SELECT mail_pid FROM thread_events WHERE tag_id = ?').pluck().all(tagId), [
    null,
  ])

  // The same mails are to gain and lose the tag at once, a contradiction of which nothing is
  // applied.
  const items = resolveTagTargetsForPids([excepted])
  assert.equal((await applyTagChanges(tagId, { addItems: items, removeItems: items })).localApplied, false)
})

test('a deleted tag leaves the server with all its keywords, also when deleted offline', async () => {
  const { account, synced } = await accountWithMail(['$Doomed', 'doomed', 'Later'])
  const pid = await synced()
  // `$Doomed` and `doomed` belong to one tag, so deleting it has to clear both spellings from both
  // copies.
  assert.equal(await deleteTag(tagIdForKeyword('doomed')!), true)
  assert.deepEqual(await keywordsOnServer(account), ['Later', 'Later'])

  // The tag is gone here at once, while its keyword stays on the server until the queue is
  // drained.
  await whileOffline(() => deleteTag(tagIdForKeyword('later')!))
  await drainQueue()
  await account.sync()
  assert.deepEqual(
    [await keywordsOnServer(account), tagsOf(pid), tagIdForKeyword('later')],
    [['', ''], [], null],
  )
})

test('a tag that is deleted while mails are still getting it leaves those, too', async () => {
  const { account, synced } = await accountWithMail()
  const [pid, tagId] = [await synced(), newTag('Brief')]
  // Both calls start without waiting for each other, so the deletion meets a tagging that is still
  // under way.
  await whileOffline(() => Promise.all([applyTagsToMails(tagId, [pid], []), deleteTag(tagId)]))
  await drainQueue()
  await account.sync()
  assert.deepEqual([await keywordsOnServer(account), tagsOf(pid)], [['', ''], []])
})

test('a merge spares the mails whose server refuses the target', async () => {
  const [open, strict] = [await accountWithMail(['Source']), await accountWithMail(['Source'])]
  // The strict server can store Source but cannot take Target as a new keyword.
  permitOnly(strict.account, 'Source')
  const [moved, kept] = [await open.synced(), await strict.synced()]
  const [source, target] = [tagIdForKeyword('source')!, newTag('Target')]
  const first = await mergeTags([source, target], target)
  // One mail could not be moved on its server, so the source tag must live on and no source counts
  // as deleted.
  assert.deepEqual([first.keptCount, first.deletedSourceCount], [1, 0])
  // The spared mail shows both tags here, while its server goes on holding just Source.
  assert.deepEqual([tagsOf(moved), tagsOf(kept)], [['Target'], ['Source', 'Target']])
  assert.deepEqual(await keywordsOnServer(open.account), ['Target', 'Target'])
  assert.deepEqual(await keywordsOnServer(strict.account), ['Source', 'Source'])

  await whileOffline(() => mergeTags([source], target))
  // After the offline merge the source tag is gone and its keyword leads to the target, so mails
  // that still carry the old keyword count as tagged with Target.
  assert.deepEqual([tagNameOf(source), tagIdForKeyword('source')], [null, target])
})

test('a mail that gets the old tag while it is merged into another has that one in the end', async () => {
  const account = await accountWithMails(world, 'a b')
  const pids = account.rows('INBOX').map(row => row.pid)
  const [source, target] = [newTag('Worn'), newTag('Fresh')]
  await setTag(source, true, pids[0]!)
  account.proxy.onCommand(/STORE.*Fresh/, { delay: 2_000 }, 1)
  const merging = mergeTags([source], target)
  // Fresh is already visible here while its STORE is held back, so the merge has begun and is not
  // finished.
  await until(() => tagsOf(pids[0]!).includes('Fresh'))
  // Written straight into the local store, as if the old tag reached the second mail after the
  // merge had chosen its mails. The count of 2 below includes this latecomer.
  assignTag({ ...copiesOfPids([pids[1]!])[0]!, tagId: source })
  assert.equal((await merging).movedCount, 2)
  assert.deepEqual(pids.map(tagsOf), [['Fresh'], ['Fresh']])
})

test('a smart folder that spares a tag takes in no mail from which that tag is just being taken', async () => {
  const account = await accountWithMails(world, 'a b')
  const { pid } = account.rows('INBOX')[0]!
  const tag = newTag('Spared')
  await setTag(tag, true, pid)
  const conditions = [{ field: 'tag', operator: 'not_equals', value: tag }]
  const folder = createSmartFolder({
    mail_account_id: account.id,
    criteria: { matchMode: 'ALL', conditions },
  })
  const held = () => countScopeMails({ kind: 'smartFolder', folderId: folder.id })
  // Two mails are in the account and one carries Spared, so the folder holds the other one.
  assert.equal(await held(), 1)
  account.proxy.onCommand(/STORE.*Spared/, { delay: 2_000 }, 1)
  const deletion = deleteTag(tag)
  await until(() => tagsOf(pid).length === 0)
  // With the tag gone, both mails would match "not tagged Spared" and the count would rise to 2.
  // The folder takes in nothing instead, during the deletion and after it.
  assert.equal(await held(), 0)
  assert.ok(await deletion)
  assert.equal(await held(), 0)
})

test('rules and smart folders follow a tag into the one that takes its place, and one that spared the mails of a deleted tag stops', async () => {
  const [keep, invoices, bills] = [newTag('Keep'), newTag('Invoices'), newTag('Bills')]
  replaceAutomationRules([
    testRule([['tag', 'not_in', [keep, bills]]], [['move_to_trash']], { name: 'Sweep' }),
    testRule([['tag', 'equals', keep]], [['add_tag', String(invoices)]], { name: 'File' }),
    testRule([], [['add_tag', keep], ['move_to_archive']], { name: 'Put away' }),
  ])
  const conditions = [{ field: 'tag', operator: 'equals', value: invoices }]
  const folder = createSmartFolder({ name: 'To pay', criteria: { matchMode: 'ALL', conditions } })
  // As a version that knew more conditions has left it.
  db.exec(`UPDATE saved_searches SET criteria_json =
    json_insert(criteria_json, '$.conditions[#]', json_object('field', 'priority', 'operator', 'equals'))`)
  const search = savedSearchRequests['saved-searches:create'](NOBODY, {
    name: 'Open',
    criteria: { tagName: 'invoices', exclude: [{ field: 'tagName', value: 'Keep' }] },
  })
  const searched = () => savedSearchRequests['saved-searches:get'](NOBODY, search.id)!.criteria
  // The first action of Sweep moves to the trash and has no value, which gives the `undefined`
  // below.
  const stored = () => listAutomationRules().map(({ enabled, actions }) => [enabled, actions[0]!.value])

  await mergeTags([invoices], bills)
  // Rules and smart folders refer to a tag by id, so the id of Invoices must become that of Bills.
  // The additional condition on `priority` must not keep this one from being rewritten.
  assert.equal(getSmartFolder(folder.id)!.criteria.conditions[0]!.value, bills)
  assert.deepEqual(stored(), [
    [true, undefined],
    [true, String(bills)],
    [true, keep],
  ])

  assert.equal(searched().tagName, 'Bills')
  // Saved searches hold tag names, so a rename has to reach them, whereas ids in rules and smart
  // folders stay valid.
  await editTag(keep, 'For ever', '#AABBCC')
  assert.deepEqual(searched().exclude, [{ field: 'tagName', value: 'For ever' }])

  // Sweep would lose its exception and trash mails it used to spare, and Put away would add a tag
  // that is gone, so both are switched off. File needs the tag to match at all; without it the
  // rule does nothing and may stay enabled, though it is marked like the others.
  hideTags([keep])
  assert.deepEqual(
    stored().map(([enabled]) => enabled),
    [false, true, false],
  )
  const marks = Object.values(rulesNeedingAttentionNow())
  assert.deepEqual(marks, Array(3).fill({ reason: 'deleted-tags', labels: ['For ever'] }))
  await showHiddenTag(listHiddenTags()[0]!.group)
  assert.equal(tagNameOf(keep), 'For ever')

  newTag('Later')
  hideTags([bills])
  // Takes the name while the old Bills is hidden. Showing the hidden tag then has to join it to
  // this one, and the smart folder follows to the new id.
  const namesake = newTag('Bills')
  await showHiddenTag(listHiddenTags()[0]!.group)
  assert.equal(getSmartFolder(folder.id)!.criteria.conditions[0]!.value, namesake)
})

test('leaves the marks of a read receipt and a redirect for other programs', async () => {
  const { account, synced } = await accountWithMail()
  const pid = await synced()
  // The marks go onto the named copy alone, unlike tags: below, Archive stays without keywords,
  // and the sync does not turn the marks into tags.
  assert.deepEqual(
    [await markMdnSentKeywordOnServer(pid), await markRedirectedKeywordOnServer(pid)],
    ['stored', 'stored'],
  )
  // No mail has this pid, which is told apart from a server that refuses the mark.
  assert.equal(await markRedirectedKeywordOnServer(999_999), 'no-target')
  await account.sync()
  assert.deepEqual([await keywordsOnServer(account), tagsOf(pid)], [['$MDNSent,$Redirected', ''], []])
})
