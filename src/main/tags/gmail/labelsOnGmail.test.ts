/*
 * Checks, against a Gmail test server, that a tag stays in step with its label and keyword through
 * edits, merges, hiding, offline work and backfill. All tests share one account, tag catalogue and
 * event log, which is why they use different label names and later ones count events from a
 * baseline. A test typically delivers a mail, changes the tag in the app or the label on the
 * server, then compares both sides. Proxy rules stay in force until cleared, so a test that sets
 * unlimited ones clears them before it ends.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { cancelBulkScopeAction } from '#main/actions/bulk/bulkJob.ts'
import { scheduleGmailLabelBackfill } from '#main/actions/bulk/GmailLabelBackfill.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { setGmailTagLabelsEnabled } from '#main/localCopy/accounts/GmailAccount.ts'
import { createOrUpdateMailbox } from '#main/localCopy/folders/MailboxDAO.ts'
import { ALL_MAIL } from '#test/servers/gmail.ts'
import { startGmailWorld, testMail, until } from '#test/syncedAccount.ts'
import { drainQueue, newTag, tagsOf, whileOffline } from '#test/tagging.ts'
import { deleteTag, mergeTags } from '../catalogue/tagDeletion.ts'
import { editTag } from '../catalogue/tagEditing.ts'
import { hideTags, showHiddenTag } from '../catalogue/tagHiding.ts'
import { applyTagToMailItems } from '../changes/applyTagChanges.ts'
import { resolveTagTargetsForPids } from '../changes/tagTargets.ts'
import { listHiddenTags } from '../keywords/hiddenTags.ts'
import {
  labelsOf,
  primaryKeyword,
  tagIdForKeyword,
  tagIdForLabel,
  tagNameOf,
} from '../keywords/TagKeywordStore.ts'

const { world, gmail, account, close } = await startGmailWorld()
after(close)

const setTag = (tagId: number, add: boolean, pid: number) =>
  applyTagToMailItems(tagId, add, resolveTagTargetsForPids([pid]))

/** A synced mail, and what Gmail holds of it: its labels of the user, then its keywords. */
async function deliver(labels: string[] = []) {
  // setLabels changes the mail's labels on the server behind the app's back; the app learns of it
  // at the next sync.
  const { setLabels } = gmail.deliver(testMail(), labels)
  await account.sync()
  // Takes the last INBOX row as the mail just delivered, so nothing else may arrive between the
  // delivery and this read.
  const { pid, subject } = account.rows('INBOX').at(-1)!
  const onGmail = async () => {
    const all = await (await account.other(ALL_MAIL)).fetchAll('1:*', {
      envelope: true,
      flags: true,
      labels: true,
    })
    // The subject is the only link between the local row and the server's message, so each test
    // mail needs its own.
    const { labels, flags } = all.find(message => message.envelope?.subject === subject)!
    // System labels and flags start with a backslash and are dropped. What remains is sorted and
    // joined, so labels \Inbox and Late with flag \Seen give ['Late', ''], and an empty string
    // means none.
    return [labels!, flags!].map(names =>
      [...names]
        .filter(name => !name.startsWith('\\'))
        .sort()
        .join(),
    )
  }
  return { pid, setLabels, onGmail }
}

test('a tag is written as label and keyword, and both go with it', async () => {
  const { pid, onGmail } = await deliver()
  const tagId = newTag('Büro Süd')
  assert.equal((await setTag(tagId, true, pid)).serverState, 'synced')
  // A keyword is an IMAP atom and can hold neither a space nor an umlaut, so those bytes appear as
  // hex: ü as =c3=bc, the space as =20. The label keeps the plain name.
  assert.deepEqual(await onGmail(), ['Büro Süd', 'B=c3=bcro=20S=c3=bcd'])
  assert.deepEqual(labelsOf(tagId), ['Büro Süd'])
  assert.equal((await setTag(tagId, false, pid)).serverState, 'synced')
  assert.deepEqual(await onGmail(), ['', ''])
})

test('a removal is judged by what Gmail shows afterwards', async () => {
  const { pid, onGmail } = await deliver(['Sticky'])
  const tagId = tagIdForLabel('Sticky')!
  // The reply says OK although the label stays on the mail. With the \Deleted route refused as
  // well, only a look at the mail afterwards can yield 'failed'.
  account.proxy.onCommand(/-X-GM-LABELS/, { refuse: 'OK Success' })
  account.proxy.onCommand(/STORE.*\\Deleted/, { refuse: 'NO [CANNOT] No' })
  assert.equal((await setTag(tagId, false, pid)).serverState, 'failed')

  account.proxy.clear()
  // Limited to one command, so the first removal is swallowed and a later attempt gets through.
  account.proxy.onCommand(/-X-GM-LABELS/, { refuse: 'OK Success' }, 1)
  assert.equal((await setTag(tagId, false, pid)).serverState, 'synced', 'cleared in All Mail')
  assert.deepEqual(await onGmail(), ['', ''])
})

test('the label follows a renamed or deleted tag, also from offline', async () => {
  const { pid, onGmail } = await deliver(['First'])
  const tagId = tagIdForLabel('First')!
  await editTag(tagId, 'Zwölf', '000000')
  assert.deepEqual([await onGmail(), labelsOf(tagId)], [['Zwölf', ''], ['Zwölf']])

  await whileOffline(() => editTag(tagId, 'Third', '000000'))
  // While the rename waits in the queue, Gmail still knows the label as Zwölf, so the tag answers
  // to both names, the new one first.
  assert.deepEqual(labelsOf(tagId), ['Third', 'Zwölf'])
  await drainQueue()
  assert.deepEqual(await onGmail(), ['Third', ''])

  // Inbox is a name Gmail reserves, so the tag is renamed but its label is not. The deletion below
  // must therefore find the label Third, not one named like the tag.
  await editTag(tagId, 'Inbox', '000000')
  assert.match(world.sent('show-toast').at(-1)!.message, /keeps the label “Third”/)

  await whileOffline(() => deleteTag(tagId))
  await drainQueue()
  // Syncing after the deletion shows that no leftover label brings the tag back.
  await account.sync()
  const listed = (await (await account.other()).list()).map(folder => folder.path)
  assert.deepEqual([await onGmail(), tagsOf(pid), listed.includes('Third')], [['', ''], [], false])
})

test('a new tag under the former name of another one leaves that one its label', async () => {
  const { pid, onGmail } = await deliver(['Desk'])
  // Sent is reserved too, which leaves a tag named Sent that still owns the label Desk.
  await editTag(tagIdForLabel('Desk')!, 'Sent', '000000')
  const tagId = newTag('Desk')
  await setTag(tagId, true, pid)
  await setTag(tagId, false, pid)
  assert.deepEqual([await onGmail(), tagsOf(pid)], [['Desk', ''], ['Sent']])
  // The same two changes again, now through the queue. Draining after each one makes both the
  // setting and the removal reach the server.
  await whileOffline(() => setTag(tagId, true, pid))
  await drainQueue()
  await whileOffline(() => setTag(tagId, false, pid))
  await drainQueue()
  assert.deepEqual([await onGmail(), tagsOf(pid)], [['Desk', ''], ['Sent']])
})

test('a hidden tag that is shown again is on all mails that have its label by now', async () => {
  const hidden = await deliver(['Travel'])
  const left = await deliver(['Travel'])
  const tagId = tagIdForLabel('Travel')!
  hideTags([tagId])
  const arrived = await deliver(['Travel'])
  // This mail had the tag when it was hidden but loses the label meanwhile. Restoring the
  // remembered assignments would wrongly tag it again, so the labels have to decide.
  left.setLabels([])
  await account.sync()
  assert.deepEqual(tagsOf(hidden.pid), [])

  await showHiddenTag(listHiddenTags()[0]!.group)
  await account.sync()
  assert.deepEqual(
    [hidden, left, arrived].map(({ pid }) => tagsOf(pid)),
    [['Travel'], [], ['Travel']],
  )
})

test('a rename onto a label that exists merges the two', async () => {
  const { onGmail } = await deliver(['Draft name'])
  // The label is created on the server with no sync afterwards, so the rename meets a name the app
  // has not been told about.
  await (await account.other()).mailboxCreate('Taken')
  await editTag(tagIdForLabel('Draft name')!, 'Taken', '000000')
  assert.deepEqual(await onGmail(), ['Taken', ''])
})

test('while Gmail still deletes the label of a merged tag, its keyword stands for the other one', async () => {
  await deliver(['Client A'])
  const [source, target] = [tagIdForLabel('Client A')!, newTag('Client B')]
  const keyword = primaryKeyword(source)!
  // Holds back Gmail's answer to the deletion, which keeps open the moment between the local merge
  // and the end of the server's work.
  account.proxy.onCommand(/ DELETE /, { delay: 1_000 }, 1)
  // Not awaited here, because the keyword must be looked up while the merge is still running.
  const merging = mergeTags([source], target)
  await until(() => tagNameOf(source) === null)
  // If the keyword led nowhere in this interval, a sync that still reports it could adopt it as a
  // new tag.
  assert.equal(tagIdForKeyword(keyword), target)
  assert.equal((await merging).deletedSourceCount, 1)
})

test('a label that is merged into a new tag without a network gives way to that of the new one', async () => {
  const { pid, onGmail } = await deliver(['Client C'])
  const target = newTag('Clients')
  await whileOffline(() => mergeTags([tagIdForLabel('Client C')!], target))
  await drainQueue()
  await account.sync()
  const listed = (await (await account.other()).list()).map(folder => folder.path)
  assert.deepEqual([await onGmail(), tagsOf(pid)], [['Clients', 'Clients'], ['Clients']])
  assert.deepEqual([listed.includes('Client C'), labelsOf(target)], [false, ['Clients']])
})

test('a label renamed or deleted in Gmail reaches its tag', async () => {
  const { pid } = await deliver(['Old', 'Gone'])
  const [renamed, deleted] = ['Old', 'Gone'].map(label => tagIdForLabel(label)!) as [number, number]
  await (await account.other('INBOX')).mailboxRename('Old', 'New')
  await account.sync()
  // The tag keeps its id and takes the new name; a deletion plus a new tag would leave
  // tagNameOf(renamed) null.
  assert.deepEqual([tagNameOf(renamed), labelsOf(renamed), tagsOf(pid)], ['New', ['New'], ['Gone', 'New']])

  await (await account.other()).mailboxDelete('Gone')
  await account.sync()
  assert.deepEqual([tagNameOf(deleted), tagsOf(pid)], [null, ['New']])
})

test('a label that the user hides from mail programs stays on its mails, and so does its tag', async () => {
  const { pid, onGmail } = await deliver(['Private'])
  // Replaces the folder's LIST line, so the label is missing from the folder list while the mail
  // still carries it. Absence from the list alone must not count as a deletion.
  account.proxy.onAnswer(/^\* LIST .*Private/, { edit: () => '* OK Hidden' })
  await account.sync()
  account.proxy.clear()
  assert.deepEqual([await onGmail(), tagsOf(pid)], [['Private', ''], ['Private']])
})

test('tags set while labels were off get their labels when they are switched on', async () => {
  const { pid, onGmail } = await deliver()
  setGmailTagLabelsEnabled(db, account.id, false)
  // Late can become a label, but Starred is Gmail's own name, so after the backfill it is still
  // only a keyword.
  for (const name of ['Late', 'Starred']) await setTag(newTag(name), true, pid)
  assert.deepEqual(await onGmail(), ['', 'Late,Starred'])

  setGmailTagLabelsEnabled(db, account.id, true)
  scheduleGmailLabelBackfill('setting', account.id)
  // Index 0 works only while no earlier test has finished a backfill.
  const { result } = await until(() => world.sent('gmail-label-backfill-finished')[0])
  assert.deepEqual([result.total, await onGmail()], [1, ['Late', 'Late,Starred']])
})

test('a run that the user cancels is not followed by another one that was asked for meanwhile', async () => {
  const { pid, onGmail } = await deliver()
  setGmailTagLabelsEnabled(db, account.id, false)
  await setTag(newTag('Cancelled'), true, pid)
  setGmailTagLabelsEnabled(db, account.id, true)

  const finished = () => world.sent('gmail-label-backfill-finished')
  const earlier = finished().length
  const isRunning = ({ origin, state }: { origin?: string; state: string }) =>
    origin === 'gmailLabels' && state === 'running'
  // The number of earlier running reports serves as the index of the next one: after two, entry
  // [2] is the first from this run.
  const started = world.sent('bulk-scope-action-progress').filter(isRunning).length
  account.proxy.cut()
  // With the connection cut, the run has to log in again, and the delay leaves time for the second
  // request and the cancellation.
  account.proxy.onCommand(/LOGIN|AUTHENTICATE/, { delay: 1000 })
  scheduleGmailLabelBackfill('setting', account.id)
  const { jobId } = await until(() => world.sent('bulk-scope-action-progress').filter(isRunning)[started])
  scheduleGmailLabelBackfill('setting', account.id)
  cancelBulkScopeAction(jobId)
  assert.equal((await until(() => finished()[earlier])).result.cancelled, true)
  account.proxy.clear()
  await account.sync()
  // Exactly one more finished event proves that the second request started no run of its own; the
  // mail keeps its keyword and gets no label.
  assert.deepEqual([finished().length, await onGmail()], [earlier + 1, ['', 'Cancelled']])
})

test('a label folder from before gives its mails the tag, and goes', async () => {
  const { pid } = await deliver()
  await (await account.other()).mailboxCreate('Projects')
  createOrUpdateMailbox({ path: 'Projects', name: 'Projects', delimiter: '/' }, account.id, {
    serverConfirmed: true,
  })
  // Files a second local copy of the mail under Projects. The server's mail never had that label,
  // so the tag expected below can only come from this row.
  db.prepare(`
    INSERT INTO mails (id, uid, message_id, mail_account_id, mailbox_id)
    SELECT 'filed', 1, message_id, mail_account_id, ? FROM mails WHERE pid = ?`).run(
    account.mailboxId('Projects'),
    pid,
  )
  await account.sync()
  assert.equal(world.sent('gmail-label-folders-retired')[0]?.folders, 1)
  assert.deepEqual([tagsOf(pid), account.rows('Projects')], [['Projects'], []])
})
