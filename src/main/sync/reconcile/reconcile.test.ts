/*
 * Checks which rows a sync deletes, keeps or puts on a new UID when the server's mails no longer
 * match the local ones. Most tests append mails to a server folder, sync, change the server or the
 * database behind the app's back, and then compare the rows that are left. Some call the deletion
 * or its replay directly, others let a whole sync decide, and the last one feeds the remap plan
 * with plain data. The tests share one world and one database, so each sets up accounts of its
 * own.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { trackActiveMovePids } from '#main/actions/move/activeMoves.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { persistPendingMailDeletions } from '#main/localCopy/queue/PendingMailDeletions.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { deleteMissingMessagesAsync, replayPendingMailDeletions } from './guardedDeletion.ts'
import { healOrphanedDupRows } from './OrphanedDupRows.ts'
import { expectGoneMails } from './restoredMails.ts'
import { planUidRemap } from './uidRemapPlan.ts'

const world = await startMailWorld()
after(world.close)

/**
 * The cast to four pids is for the type checker alone: with fewer mails the later entries are
 * undefined. Callers count on the rows coming in the order in which the mails were appended.
 */
async function accountWith(mails: string[]) {
  const account = await world.addAccount()
  for (const mail of mails) await account.append('INBOX', mail)
  await account.sync()
  return { account, pids: account.rows('INBOX').map(({ pid }) => pid) as [number, number, number, number] }
}

test('a deletion touches only the rows that are still where they were judged', async () => {
  const { account, pids } = await accountWith([testMail(), testMail(), testMail(), testMail()])
  const [gone, renumbered, moved, moving] = pids
  // The order below names UID 2 for this row. As the row now holds 9, it still exists but is not
  // eligible, and so it is reported as kept elsewhere.
  db.prepare('UPDATE mails SET uid = 9 WHERE pid = ?').run(renumbered)
  db.prepare('UPDATE mails SET mailbox_id = ? WHERE pid = ?').run(account.mailboxId('Sent'), moved)
  const endMove = trackActiveMovePids([moving])
  // The UIDs are those of the first sync, 1 to 4, as a sync would have judged them before the rows
  // changed.
  const result = await deleteMissingMessagesAsync({
    mailAccountId: account.id,
    mailboxId: account.mailboxId('INBOX'),
    mailboxPath: 'INBOX',
    targets: pids.map((pid, index) => ({ pid, uid: index + 1 })),
  })
  endMove()
  assert.deepEqual(result, {
    deleted: [gone],
    keptElsewhere: [renumbered, moved],
    keptMoving: [moving],
    keptOwed: [],
    keptDecrypted: [],
    keptUntilCompared: [],
  })
})

test('while nobody can tell which copy takes over its snooze, a mail stays', async t => {
  const { account, pids } = await accountWith([testMail()])
  const [pid] = pids
  const order = { mailAccountId: account.id, mailboxId: account.mailboxId('INBOX'), mailboxPath: 'INBOX' }
  // The search for surviving copies is the first read of a deletion. When it rejects, the whole
  // call must reject before anything is written, since a snooze could otherwise go with its row
  // although a copy was there to take it.
  const read = t.mock.method(dbAsync, 'all', () => Promise.reject(new Error('database is locked')))
  await assert.rejects(deleteMissingMessagesAsync({ ...order, targets: [{ pid }] }))
  read.mock.restore()
  assert.equal(account.rows('INBOX').length, 1)
  assert.deepEqual((await deleteMissingMessagesAsync({ ...order, targets: [{ pid }] })).deleted, [pid])
})

test('a row that the sync leaves alone right after a move goes once that time is over', async () => {
  const { account, pids } = await accountWith([testMail()])
  const endMove = trackActiveMovePids(pids)
  await (await account.other('INBOX')).messageDelete('1:*')
  await account.sync()
  assert.equal(account.rows('INBOX').length, 1)
  endMove()
  // No further sync is called here: the row that was kept for the move has to go by itself once
  // the move has ended.
  await until(() => account.rows('INBOX').length === 0, 30_000)
})

test('of a mail that two accounts lose at the same moment, one copy is kept, and no other report passes for it', async () => {
  // The reports share Message-ID, date and length, as "Door 1" and "Door 2" are equally long. Only
  // their text tells them apart.
  const report = (body: string) =>
    testMail({
      subject: 'Report',
      body,
      headers: { Date: new Date(0).toUTCString(), 'Message-ID': '<report@example.org>' },
    })
  const orders = []
  // The first account has "Door 1" in INBOX and "Door 2" in Archive, the second only "Door 1".
  // Both lose their INBOX.
  for (const bodies of [['Door 1', 'Door 2'], ['Door 1']]) {
    const account = await world.addAccount()
    for (const [index, body] of bodies.entries())
      await account.append(['INBOX', 'Archive'][index]!, report(body), [], new Date(0))
    await account.sync()
    await until(() => account.rows('INBOX')[0]!.mail_body.includes('Door 1'))
    expectGoneMails(account.id)
    const place = { mailAccountId: account.id, mailboxId: account.mailboxId('INBOX'), mailboxPath: 'INBOX' }
    orders.push({ ...place, targets: account.rows('INBOX') })
  }
  // Both must run at once: each could take the other's "Door 1" for the surviving copy, and then
  // both would go. The set of leaving rows, which all calls share, prevents that.
  await Promise.all(orders.map(deleteMissingMessagesAsync))
  const texts = db
    .prepare("SELECT body_search_text FROM mails WHERE subject = 'Report' ORDER BY 1")
    .pluck()
    .all()
  // Of three rows two are left. No "Door 1" would mean that both copies went or that "Door 2"
  // passed for it; two of them, that nothing was deleted.
  assert.deepEqual(texts, ['Door 1', 'Door 2'])
})

test('deletions that were recorded before a quit are carried out once', async () => {
  const { account, pids } = await accountWith([testMail(), testMail()])
  persistPendingMailDeletions(account.id, 'INBOX', [{ pid: pids[0], uid: 1 }])
  // Without an account the replay covers all of them, so a record left behind by another test
  // would change the first number. The 0 shows that a carried-out deletion is no longer on record.
  assert.deepEqual([await replayPendingMailDeletions(), await replayPendingMailDeletions()], [1, 0])
  assert.deepEqual(
    account.rows('INBOX').map(({ pid }) => pid),
    [pids[1]],
  )
})

test('a sent copy without a UID is never deleted, and takes its UID once the server has it', async () => {
  const { account, pids } = await accountWith([testMail(), testMail()])
  // The validity has to go too. A row without a UID that still has one counts as having lost its
  // UID, and may then be deleted.
  db.prepare('UPDATE mails SET uid = NULL, uid_validity = NULL WHERE pid IN (?, ?)').run(pids[0], pids[1])
  await (await account.other('INBOX')).messageDelete('1', { uid: true })
  await account.sync()
  // The first row finds no mail by its Message-ID and stays without a UID; the second finds its
  // mail under UID 2 and takes that.
  assert.deepEqual(
    account.rows('INBOX').map(({ pid, uid }) => [pid, uid]),
    [
      [pids[0], null],
      [pids[1], 2],
    ],
  )
})

test('the oldest second copy takes the plain Message-ID once the first has gone', async () => {
  const mail = testMail({ headers: { 'Message-ID': '<thrice@example.org>' } })
  const { account } = await accountWith([mail, mail, mail])
  const isPlain = ({ message_id }: { message_id: string }) => message_id === 'thrice@example.org'
  db.prepare('DELETE FROM mails WHERE pid = ?').run(account.rows('INBOX').find(isPlain)!.pid)
  await healOrphanedDupRows()
  // Sorted by pid, so the first entry is the older of the two rows left, and it alone may have the
  // plain id.
  assert.deepEqual(
    account
      .rows('INBOX')
      .sort((a, b) => a.pid - b.pid)
      .map(isPlain),
    [true, false],
  )
})

test('in a renumbered folder, each row stands for its own mail, though others have its Message-ID', async () => {
  const account = await world.addAccount()
  // The day sets both the Date header and the time of receipt, so mails of the same day differ in
  // neither.
  const append = (id: string, body: string, day: number) => {
    const date = new Date(2026, 0, day)
    const headers = { 'Message-ID': `<${id}@example.org>`, Date: date.toUTCString() }
    return account.append('INBOX', testMail({ subject: id, body, headers }), [], date)
  }
  await append('scan', 'The first page', 1)
  for (const body of ['Directly', 'And by a list, with its footer']) await append('plan', body, 1)
  await account.sync()
  // Gives the second "plan" row an id with the other kind of suffix, which names a UID.
  db.exec(
    "UPDATE mails SET message_id = 'plan@example.org__dup_uid3' WHERE message_id LIKE 'plan@%__namesake%'",
  )
  await (await account.other('INBOX')).messageDelete('1', { uid: true })
  // Takes UID 4 under the Message-ID of the mail just deleted. The old row must not pass for it,
  // as text and day differ.
  await append('scan', 'Another page altogether', 3)
  ;(await account.other()).close()
  // The mails keep their UIDs 2 to 4 and only the validity changes, so every stored UID has to be
  // proved again.
  await (await world.server()).setUidValidity(account.user, 'INBOX', 77)
  await account.sync()
  const textOf = (body: string) => /The first|Directly|And by|Another/.exec(body)?.[0]
  assert.deepEqual(
    account.rows('INBOX').map(({ uid, mail_body }) => [uid, textOf(mail_body)]),
    [
      [2, 'Directly'],
      [3, 'And by'],
      [4, 'Another'],
    ],
  )
})

test('a folder that was restored from its mails alone keeps the rows of those that it dates and measures anew', async () => {
  const account = await world.addAccount()
  const at = (year: number, hour = 0) => new Date(Date.UTC(year, 0, 1, hour))
  // The Date headers are the same in both calls; the times of receipt and the extra header vary.
  // The two scans share a Message-ID and are an hour apart.
  const store = async (receipts: Date[], headers = {}) => {
    const written = [at(2010), at(2020, 1), at(2020, 2)]
    for (const [index, id] of ['letter', 'scan', 'scan'].entries()) {
      const own = { 'Message-ID': `<${id}@example.org>`, Date: written[index]!.toUTCString(), ...headers }
      const mail = testMail({ subject: id, body: `Text ${index}`, headers: own })
      await account.append('INBOX', mail, [], receipts[index])
    }
  }
  // The letter came to this server long after it was written.
  await store([at(2020), at(2020, 1), at(2020, 2)])
  await account.sync()
  const [letter, scan] = account.rows('INBOX')
  await (await account.other('INBOX')).messageDelete('1:*')
  // The letter is now received in 2010 instead of 2020, and the added header makes each mail
  // larger. Neither receipt time nor size can therefore identify it.
  await store([at(2010), at(2020, 1), at(2020, 2)], { 'X-Restored': 'yes' })
  ;(await account.other()).close()
  await (await world.server()).setUidValidity(account.user, 'INBOX', 77)
  await account.sync()
  const pids = new Map(account.rows('INBOX').map(({ uid, pid }) => [uid, pid]))
  // The new mails have UIDs 4 to 6 after the three deleted ones. The letter and the first scan
  // must keep their pids, while of the second scan only the number of rows tells.
  assert.deepEqual([pids.get(4), pids.get(5), pids.size], [letter!.pid, scan!.pid, 3])
})

test('a remap places a row under a made-up id only when one mail proves it', () => {
  // Pids count from 1 in the order of the ids, and the outcomes below refer to them.
  const rows = (...ids: string[]) => ids.map((message_id, index) => ({ pid: index + 1, uid: 1, message_id }))
  const cases: [ids: string[], server: Record<string, number[]>, provable: boolean, outcome: string][] = [
    [['a@x__dup_uid3', 'a@x'], { 'a@x': [10, 20] }, true, '2:20 1:10 | |'],
    [['a@x__dup_uid3', 'a@x'], { 'a@x': [20] }, true, '2:20 | 1 |'],
    [['f00'], { f00: [7] }, true, '1:7 | |'],
    [['f00'], { f00: [7] }, false, '| | 1'],
    [['f00'], { f00: [7, 8] }, true, '| | 1'],
    [['f00'], { ba5: [7] }, true, '| 1 |'],
    [['f00'], { ba5: [7] }, false, '| 1 |'],
    [['f00', 'ba5'], { f00: [7], ba5: [7] }, true, '| | 1 2'],
  ]
  for (const [ids, server, fallbackProvable, outcome] of cases) {
    const plan = planUidRemap(rows(...ids), new Map(Object.entries(server)), {
      fallbackProvable,
      isWhole: true,
    })
    const assigned = [...plan.assigned].map(pair => pair.join(':'))
    // An outcome reads "assigned | unplaced | dropped", with assigned rows as pid:uid. In the
    // first case the plain row 2 takes UID 20 and the suffixed row 1 takes 10. With 20 alone on
    // the server, row 1 is left unplaced. A made-up id is dropped when it matches two mails, when
    // two rows claim the same UID, or when it can't be proved.
    assert.equal([...assigned, '|', ...plan.unplaced, '|', ...plan.dropped].join(' '), outcome)
  }
})
