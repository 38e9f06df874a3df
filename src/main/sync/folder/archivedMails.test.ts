/*
 * Checks, against a test Gmail server, that mails lying only in All Mail get their rows here with
 * their labels, and that repeats in Starred or older versions of a draft are not counted as
 * further mails. The tests share one account and run one after the other, so what one delivers is
 * still there for the next. The fixed tests change the server, sync, and then assert rows or
 * counts. The seeded one mixes steps of a phone, of this program and of a failing line, empties
 * the queue, syncs and compares four folders with the server.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { appearanceOf } from '#main/arrivals/appearance.ts'
import { countAttachments } from '#main/attachments/rows/attachmentLists.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { findByVirtualMailboxPaged } from '#main/search/lists/listPages.ts'
import { getAllSidebarCountsAsync } from '#main/search/lists/sidebarCounts.ts'
import { countSearchMailsAuto } from '#main/search/query/mailSearch.ts'
import { countMailsAndUnreadForCriteriaAsync } from '#main/search/smartFolders/smartFolderMails.ts'
import { insert } from '#test/mail/storedMails.ts'
import { ask, queuedActions, selection } from '#test/mailWorldActions.ts'
import { log, randomOf, seedsToRun } from '#test/randomRun.ts'
import { ALL_MAIL } from '#test/servers/gmail.ts'
import { startGmailWorld, testMail, until } from '#test/syncedAccount.ts'
import { tagsOf } from '#test/tagging.ts'

const { gmail, account, close } = await startGmailWorld()
after(close)

const SENT = '[Gmail]/Sent Mail'
const TRASH = '[Gmail]/Trash'
const onUids = { uid: true }

/** Each folder's mails here and on the server: uid, subject and the user's labels. */
async function compared(): Promise<[string[], string[]]> {
  const here: string[] = []
  const there: string[] = []
  for (const path of ['INBOX', SENT, TRASH, ALL_MAIL]) {
    const client = await account.other(path)
    const query = { uid: true, labels: true, flags: true, envelope: true }
    // In an empty folder 1:* has nothing to address, so the fetch is left out and the folder adds
    // no lines for the server.
    const found = client.mailbox && client.mailbox.exists > 0 ? await client.fetchAll('1:*', query) : []
    const rows = account.rows(path)
    for (const { uid, envelope, flags, labels = new Set<string>() } of found) {
      // What was sent to oneself lies in Sent alone, unless it was archived here. Nor does any version of a draft count.
      const isHidden = (labels.has('\\Sent') || flags?.has('\\Draft')) && !rows.some(row => row.uid === uid)
      // Mails in the inbox are expected there and not in All Mail. One with \Sent is skipped too
      // while it has no row in All Mail, but once it has one, the server's line is expected as
      // well.
      const isElsewhere = path === ALL_MAIL && (labels.has('\\Inbox') || isHidden)
      const own = [...labels].filter(label => !label.startsWith('\\')).sort()
      // System labels are gone by now and the rest are sorted, as the lines are compared as text.
      // UID 5 in INBOX, subject Hello, labelled Work and Family, gives "INBOX 5 Hello Family
      // Work". In the trash, labels are ignored on both sides.
      if (!isElsewhere) there.push([path, uid, envelope!.subject, ...(path === TRASH ? [] : own)].join(' '))
    }
    for (const { pid, uid, subject } of rows)
      here.push([path, uid, subject, ...(path === TRASH ? [] : tagsOf(pid))].join(' '))
  }
  return [here, there]
}

async function assertSame(): Promise<void> {
  // A timeout is swallowed here, because the comparison below then fails with the very lines that
  // differ.
  await until(async () => {
    const [here, there] = await compared()
    return here.join() === there.join()
  }, 60_000).catch(() => {})
  const [here, there] = await compared()
  assert.deepEqual(here, there)
}

test('what was archived on Gmail is here with its labels, and is no news', async () => {
  // As in an account from a version that left All Mail out.
  for (const table of ['mailboxes', 'mailbox_state'])
    db.prepare(`DELETE FROM ${table} WHERE id = ?`).run(account.mailboxId(ALL_MAIL))
  const headers = { Date: new Date().toUTCString() }
  gmail.deliver(testMail({ subject: 'New' }))
  gmail.deliver(testMail({ subject: 'Answer' }), [], SENT)
  for (const labels of [['Family', 'Work'], ['Work'], []])
    gmail.deliver(testMail({ headers }), labels, ALL_MAIL)
  await account.sync()
  await assertSame()
  // Exactly three rows: the mails delivered to the inbox and to Sent must have none in All Mail.
  // This holds only while no earlier test has archived anything.
  assert.deepEqual(
    account.rows(ALL_MAIL).map(({ pid }) => appearanceOf(pid)),
    Array(3).fill('there before'),
  )
})

test('a starred mail counts once, though Gmail repeats it in a folder of its own', async () => {
  await (await account.other('INBOX')).messageFlagsAdd('1', ['\\Flagged'])
  await account.sync()
  assert.equal(account.rows('[Gmail]/Starred').length, 1)
  const { flaggedTotal } = await getAllSidebarCountsAsync([])
  const listed = await findByVirtualMailboxPaged('flagged')
  // The mail has two rows by now, one in INBOX and one in Starred; the list must show that of the
  // inbox.
  assert.deepEqual([flaggedTotal, listed.map(({ mailbox_id: id }) => id)], [1, [account.mailboxId('INBOX')]])

  const { pid, subject } = listed[0]!
  // Both rows get the attachment, so a count that does not merge them would come to 2.
  for (const mail_pid of [pid, account.rows('[Gmail]/Starred')[0]!.pid])
    insert('attachments', { mail_pid, filename: 'lease.pdf', size: 1 })
  const searches = [
    { isFlagged: true },
    { text: `"text of ${subject}"` },
    { text: 'lease' },
    { folderName: 'Starred' },
  ]
  const isRed = { id: '1', field: 'flag_color', operator: 'equals', value: 'red' } as const
  const hasText = { id: '2', field: 'body', operator: 'contains', value: 'The text' } as const
  // Seven numbers: four searches, two smart folders and the attachments.
  const countAll = async () => [
    ...(await Promise.all(searches.map(countSearchMailsAuto))),
    (await countMailsAndUnreadForCriteriaAsync({ matchMode: 'ALL', conditions: [isRed] }, {})).count,
    (await countMailsAndUnreadForCriteriaAsync({ matchMode: 'ALL', conditions: [isRed, hasText] }, {})).count,
    await countAttachments({}),
  ]
  assert.deepEqual(await countAll(), Array(7).fill(1))
  // As long as only its row in Starred has the text.
  db.prepare('UPDATE mails SET body_search_text = NULL, mail_body = NULL WHERE pid = ?').run(pid)
  assert.deepEqual(await countAll(), Array(7).fill(1))
})

test('of a draft that was saved again and again, only the last version is here', async () => {
  const path = '[Gmail]/Drafts'
  const headers = { 'Message-ID': '<letter@example.org>' }
  for (const version of ['First', 'Second', 'Third']) {
    // The previous version leaves Drafts before the next is appended, so each sync finds a single
    // one there.
    await (await account.other(path)).messageDelete('1:*')
    await (await account.other()).append(path, testMail({ subject: 'Letter', body: version, headers }), [
      '\\Draft',
    ])
    await account.sync()
  }
  assert.equal((await account.onServer(ALL_MAIL)).filter(mail => mail.subject === 'Letter').length, 3)
  // The query names no folder, so a row for an old version in All Mail would show up too. The
  // statement is run anew at each call of all().
  const places = db.prepare(`SELECT mailbox_id FROM mails WHERE subject = 'Letter'`).pluck()
  assert.deepEqual(places.all(), [account.mailboxId(path)])
  await (await account.other(path)).messageDelete('1:*')
  await account.sync()
  assert.deepEqual(places.all(), [])
})

test('a draft that lies in the archive, as after a move, stays there', async () => {
  gmail.deliver(testMail({ subject: 'Filed' }), [], ALL_MAIL)
  await account.sync()
  // The flag comes only after the first sync has stored a row. Without that row, the same mail
  // would pass for an old version of a draft and be left out.
  await (await account.other(ALL_MAIL)).messageFlagsAdd({ header: { subject: 'Filed' } }, ['\\Draft'])
  await account.sync()
  assert.equal(account.rows(ALL_MAIL).filter(({ subject }) => subject === 'Filed').length, 1)
})

for (const seed of seedsToRun('1')) {
  test(`an account agrees with Gmail after a day with a phone (seed ${seed})`, async () => {
    const { below, pick } = randomOf(seed)
    for (let count = 0; count < 20; count++) gmail.deliver(testMail(), [], pick(['INBOX', ALL_MAIL]))
    await account.goLive()
    /** Some mails of the folder, of those that the phone would show. */
    const onPhone = async (path: string, isArchived = false) => {
      const client = await account.other(path)
      const all =
        client.mailbox && client.mailbox.exists > 0 ? await client.fetchAll('1:*', { labels: true }) : []
      // With isArchived, mails that are in the inbox already are left out, so that bringBack
      // copies only archived ones.
      const uids = all.filter(({ labels }) => !isArchived || !labels?.has('\\Inbox')).map(({ uid }) => uid)
      // Joined by commas, as IMAP takes a set of UIDs. When no mail is picked the string is empty,
      // and the steps then send no command.
      return { client, uids: uids.filter(() => below(4) === 0).join() }
    }
    const steps = {
      async archive() {
        const { client, uids } = await onPhone('INBOX')
        if (uids) await client.messageMove(uids, ALL_MAIL, onUids)
      },
      async bringBack() {
        const { client, uids } = await onPhone(ALL_MAIL, true)
        if (uids) await client.messageCopy(uids, 'INBOX', onUids)
      },
      async label() {
        const { client, uids } = await onPhone(ALL_MAIL)
        const labels = [pick(['Work', 'Family', 'Home'])]
        const change = below(2) ? 'messageFlagsAdd' : 'messageFlagsRemove'
        if (uids) await client[change](uids, labels, { ...onUids, useLabels: true })
      },
      async star() {
        const { client, uids } = await onPhone(pick(['INBOX', ALL_MAIL]))
        const change = below(2) ? 'messageFlagsAdd' : 'messageFlagsRemove'
        if (uids) await client[change](uids, ['\\Flagged'], onUids)
      },
      async discard() {
        const { client, uids } = await onPhone(pick(['INBOX', ALL_MAIL]))
        if (uids) await client.messageMove(uids, TRASH, onUids)
      },
      async archiveHere() {
        // Unlike the phone's steps, this one goes through the program itself, and its moves may
        // wait in the queue.
        await ask('move-messages-to-archive-mailbox', ...selection(account, 'INBOX'), false)
      },
      async deliver() {
        gmail.deliver(testMail(), [], pick(['INBOX', SENT, ALL_MAIL]))
      },
      async cutLine() {
        account.proxy.onCommand(pick([/ UID FETCH /, / STATUS /, / NOOP/, / UID MOVE /]), { cut: 'before' })
      },
    }
    for (let step = 0; step < 30; step++) {
      // The keys come in the order of their declaration, so adding or moving a step changes what a
      // given seed does.
      const name = pick(Object.keys(steps) as (keyof typeof steps)[])
      log(step, name)
      await steps[name]()
      if (below(3) === 0) await sleep(below(3_000))
    }
    // Rules left over from cutLine must go first, or they could still cut the line during the
    // final sync.
    account.proxy.clear()
    // Moves still queued would leave the server behind the rows here, so the queue is run until
    // none is left.
    await until(async () => {
      await processQueue()
      return queuedActions(account).length === 0
    })
    await account.sync()
    await assertSame()
  })
}
