/*
 * Runs queued moves, flags and deletes through the whole queue against test accounts. A proxy sits
 * on each account's line and can cut it, refuse a command or edit an answer at a chosen point. A
 * test queues its actions, sets up the disturbance, drains the queue and then compares what the
 * server holds, often also whether the local rows agree with it. The tests in the first loop run
 * twice, on a server with the extensions and on one without, because the two take different paths
 * through the move code.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { flaggedDeletionUids } from '#main/localCopy/queue/FlaggedDeletions.ts'
import { readActions } from '#main/localCopy/queue/queueRows.ts'
import {
  drainQueue,
  queueDelete,
  queueFlags,
  queueMove,
  rowOf,
  useQueueAccounts,
} from '#test/mail/queuedMail.ts'
import { newTag } from '#test/tagging.ts'
import { discardAction } from '../endings/retryAndDiscard.ts'
import { clientMailId } from '../MovedRowPlacement.ts'
import { processQueue } from '../run/processQueue.ts'

const newAccount = useQueueAccounts()
/**
 * With 'before' the server never gets the command; with 'after' it carries it out and only the
 * answer is lost. The next try sees the same broken line in both cases and has to find out which
 * it was.
 */
const CUTS = ['before', 'after'] as const

for (const plain of [false, true]) {
  const server = plain ? 'without extensions' : 'with extensions'

  test(`${server}: a chain of moves, a flag and an undo reaches the right mails`, async () => {
    const account = await newAccount({ plain })
    // Takes uid 1 in Archive, so that the mails that follow get other uids there than they had in
    // INBOX. An action that went on using an old uid would hit the wrong mail.
    await account.receive('old', { path: 'Archive' })
    const [a, b, c] = [
      await account.receive('a'),
      await account.receive('b'),
      await account.receive('c', { messageId: null }),
    ]
    // All actions are queued before anything is sent, so each later one has to follow its mail.
    // The mail a goes by way of Archive to Trash and becomes red and read; b is deleted out of
    // Archive; c goes to Archive, Trash and back to INBOX, without a Message-ID to find it by.
    queueMove([a, b, c], 'Archive')
    queueFlags('set_flag_color_bulk', [a], { color: 'red' })
    queueMove([a, c], 'Trash', { markAsReadFirst: true })
    queueMove([c], 'INBOX')
    queueDelete(b)

    assert.deepEqual(await drainQueue(), [])
    assert.deepEqual(await account.onServer(), ['Archive/old', 'INBOX/c', 'Trash/a'])
    assert.deepEqual(await account.flagsOnServer('Trash'), { a: ['\\Flagged', '\\Seen'] })
    await account.assertRowsAgree()
  })

  test(`${server}: rows keep their pids when the new uids are each other's old ones`, async () => {
    const account = await newAccount({ plain })
    await account.receive('old', { path: 'Archive' })
    const pids = [await account.receive('a'), await account.receive('b'), await account.receive('c')]
    queueMove(pids, 'Archive')
    await drainQueue()
    // In INBOX the mails had the uids 1, 2 and 3. Archive holds one mail already, so they become
    // 2, 3 and 4: the new uid of a is the old one of b.
    assert.deepEqual(
      pids.map(pid => rowOf(pid)?.uid),
      [2, 3, 4],
    )
  })

  // Without MOVE a move consists of several commands, and the line is cut at each of them in turn.
  // With MOVE there is only the one.
  for (const command of plain ? ['UID COPY', 'UID STORE', 'UID SEARCH DELETED', 'EXPUNGE'] : ['UID MOVE']) {
    for (const cut of CUTS) {
      test(`${server}: a line cut ${cut} ${command} neither loses nor doubles a mail`, async () => {
        const account = await newAccount({ plain })
        // Has the same name as one of the moved mails and lies in the target beforehand. It must
        // not pass for the copy of that mail.
        await account.receive('copy', { path: 'Archive' })
        const pids = [
          await account.receive('a'),
          await account.receive('no id', { messageId: null }),
          await account.receive('copy'),
        ]
        queueMove(pids, 'Archive')
        queueMove([pids[0]!], 'Trash')
        // The pattern skips the command tag at the start of the line. The 1 limits the cut to a
        // single time, so that a later try gets through.
        account.proxy.onCommand(new RegExp(`^\\S+ ${command}`), { cut }, 1)

        assert.deepEqual(await drainQueue(), [])
        // Without this the test would also pass if the command were never sent and nothing had
        // been cut.
        assert.ok(account.proxy.commands.some(line => line.includes(command)))
        // Two mails named copy are right here: the one that was there and the one that was moved.
        // A single one would mean a loss, three a double.
        assert.deepEqual(await account.onServer(), [
          'Archive/copy',
          'Archive/copy',
          'Archive/no id',
          'Trash/a',
        ])
        await account.assertRowsAgree()
      })
    }
  }

  for (const command of ['APPEND', 'UID STORE', plain ? 'EXPUNGE' : 'UID EXPUNGE']) {
    for (const cut of CUTS) {
      test(`${server}: a line cut ${cut} ${command} leaves each mail once in the other account`, async () => {
        const [from, to] = [await newAccount({ plain }), await newAccount({ plain })]
        await to.receive('copy')
        const pids = [
          await from.receive('no id', { messageId: null }),
          await from.receive('a'),
          await from.receive('copy'),
        ]
        queueMove(pids, 'INBOX', { to_mail_account_id: to.id })
        // The second move names no account. It has to take place in the new one, because the mail
        // is there by then.
        queueMove([pids[1]!], 'Trash')
        from.proxy.onCommand(new RegExp(`^\\S+ ${command}`), { cut }, 1)

        assert.deepEqual(await drainQueue(), [])
        assert.deepEqual(await from.onServer(), [])
        assert.deepEqual(await to.onServer(), ['INBOX/copy', 'INBOX/copy', 'INBOX/no id', 'Trash/a'])
        await to.assertRowsAgree()
      })
    }
  }

  test(`${server}: the marks of another program are not expunged, and do not travel`, async () => {
    const account = await newAccount({ plain })
    await account.receive('theirs', { flags: ['\\Deleted'] })
    // This mail is flagged by another program too, but it is moved by us. Its flag must be taken
    // off first, or it would arrive in Archive as a deleted mail.
    queueMove([await account.receive('marked', { flags: ['\\Deleted'] })], 'Archive')
    queueDelete(await account.receive('ours'))

    assert.deepEqual(await drainQueue(), [])
    assert.deepEqual((await account.flagsOnServer('INBOX')).theirs, ['\\Deleted'])
    // The listing leaves out mails flagged as deleted: theirs is still in INBOX, as the line above
    // shows, but does not appear.
    assert.deepEqual(await account.onServer(), ['Archive/marked'])
    const { uidValidity } = await account.other.mailboxOpen('INBOX')
    // Without UID EXPUNGE, a plain EXPUNGE would also remove uid 1, which is theirs. So uids 2 and
    // 3 stay flagged in the folder and are remembered as our own deletions. With the extension
    // they are expunged one by one, and nothing is left to remember.
    assert.deepEqual(flaggedDeletionUids(db, account.id, 'INBOX', uidValidity), new Set(plain ? [2, 3] : []))
  })

  test(`${server}: a mail that another program took ends its chain, and the others go on`, async () => {
    const account = await newAccount({ plain })
    // Has uid 1 in Archive, as the vanished mail had in INBOX. If the second move went on with
    // that old uid, it would carry this mail to Trash.
    await account.receive('bystander', { path: 'Archive' })
    const [gone, kept] = [await account.receive('gone'), await account.receive('kept')]
    // Leaves the row without the uid generation that its uid belongs to.
    db.prepare('UPDATE mails SET uid_validity = NULL WHERE pid = ?').run(gone)
    queueMove([gone, kept], 'Archive')
    queueMove([gone, kept], 'Trash')
    await account.other.mailboxOpen('INBOX')
    await account.other.messageDelete('1', { uid: true })

    assert.deepEqual(await drainQueue(), [])
    assert.deepEqual(await account.onServer(), ['Archive/bystander', 'Trash/kept'])
    await account.assertRowsAgree()
  })

  test(`${server}: a move or delete out of a read-only folder is not sent, and does not pass for done`, async () => {
    const [account, elsewhere] = [await newAccount({ plain }), await newAccount()]
    queueMove([await account.receive('a')], 'Archive')
    queueMove([await account.receive('b')], 'Archive', { to_mail_account_id: elsewhere.id })
    queueDelete(await account.receive('c'))
    // Only the answer to opening the folder is changed; the server itself would accept the
    // commands. That the mails stay therefore shows that nothing was sent. For the move into the
    // other account the check has to come before the APPEND, or a copy would be left there.
    account.proxy.onAnswer(/READ-WRITE/, { edit: line => line.replace('READ-WRITE', 'READ-ONLY') })

    assert.deepEqual(await drainQueue(), Array(3).fill('imap delete rejected by server (read-only folder)'))
    assert.deepEqual(await account.onServer(), ['INBOX/a', 'INBOX/b', 'INBOX/c'])
    assert.deepEqual(await elsewhere.onServer(), [])
  })

  test(`${server}: a missing target is created`, async () => {
    const [account, other] = [await newAccount({ plain }), await newAccount({ plain })]
    // A nested name with letters outside ASCII, so the path must also survive its encoding for the
    // server.
    queueMove([await account.receive('a')], 'Projekte/Größe')
    queueMove([await account.receive('b')], 'New', { to_mail_account_id: other.id })
    assert.deepEqual(await drainQueue(), [])
    assert.deepEqual([await account.onServer(), await other.onServer()], [['Projekte/Größe/a'], ['New/b']])
  })
}

for (const [difference, body] of [
  ['length', 'With the footer of the list'],
  ['text alone', 'World'],
] as const) {
  test(`another mail with the same Message-ID in the target, of another ${difference}, is not taken for the copy`, async () => {
    const [account, other] = [await newAccount({ plain: true }), await newAccount()]
    for (const [owner, path] of [
      [account, 'Archive'],
      [other, 'INBOX'],
    ] as const) {
      const unsynced = await owner.receive('list', { path, body })
      // Without a row the mail is known to the server alone. It cannot be ruled out by looking
      // into the database.
      db.prepare('DELETE FROM mails WHERE pid = ?').run(unsynced)
    }
    queueMove([await account.receive('list')], 'Archive')
    queueMove([await account.receive('list', { path: 'Junk' })], 'INBOX', { to_mail_account_id: other.id })

    assert.deepEqual(await drainQueue(), [])
    assert.deepEqual(await account.onServer(), ['Archive/list', 'Archive/list'])
    assert.deepEqual(await other.onServer(), ['INBOX/list', 'INBOX/list'])
  })
}

test('nor while the server does not give out the mail that is to be compared', async () => {
  const account = await newAccount({ plain: true })
  const unsynced = await account.receive('list', { path: 'Archive', body: 'World' })
  db.prepare('DELETE FROM mails WHERE pid = ?').run(unsynced)
  queueMove([await account.receive('list')], 'Archive')
  // The server says OK but gives no content. Missing content must not count as equal: the move
  // would then delete the source although its own copy was never made.
  account.proxy.onCommand(/ FETCH .*BODY\.PEEK\[\]<0/, { refuse: 'OK Nothing given' }, 1)

  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual(await account.onServer(), ['Archive/list', 'Archive/list'])
})

test('nor is one that arrives there after the line was cut', async () => {
  const [from, to] = [await newAccount(), await newAccount()]
  queueMove([await from.receive('mine', { messageId: 'list@x' })], 'INBOX', { to_mail_account_id: to.id })
  // The APPEND is noted but never reaches the server. The note leads the next try to search for a
  // copy, and by then a stranger with the same Message-ID is there. Taking it for the copy would
  // delete the only instance of mine.
  to.proxy.onCommand(/ APPEND /, { cut: 'before' }, 1)
  await processQueue()
  await to.receive('stranger', { messageId: 'list@x' })

  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual([await from.onServer(), await to.onServer()], [[], ['INBOX/mine', 'INBOX/stranger']])
})

test('nor is a copy that is flagged as deleted, or about to be deleted', async () => {
  const account = await newAccount({ plain: true })
  // While this foreign mail is flagged, a plain EXPUNGE is out of the question. The source of
  // undone therefore stays in INBOX, flagged, after the first move. The move back must not take
  // that leftover for its new copy.
  await account.other.append('INBOX', 'Subject: theirs\r\n\r\nKeeps EXPUNGE away', ['\\Deleted'])
  const undone = await account.receive('undone')
  queueMove([undone], 'Archive')
  queueMove([undone], 'INBOX')
  // Lies in Trash with the same Message-ID and is deleted by a later action. If the move took it
  // for its own copy, that delete would remove the last instance.
  const doomed = await account.receive('twice', { path: 'Trash' })
  queueMove([await account.receive('twice')], 'Trash')
  queueDelete(doomed)

  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual(await account.onServer(), ['INBOX/undone', 'Trash/twice'])
  await account.assertRowsAgree()
})

test('mails that share a Message-ID find their own copies when another program has moved them', async () => {
  const account = await newAccount()
  const pids = []
  for (const subject of ['a', 'b', 'c']) pids.push(await account.receive(subject, { messageId: 'same@x' }))
  queueMove(pids, 'Archive')
  await account.other.mailboxOpen('INBOX')
  // The order decides the new uids: b becomes 1 in Archive, c becomes 2 and a becomes 3. For a, b
  // and c that makes 3, 1 and 2. The shared Message-ID cannot tell them apart.
  for (const uid of ['2', '3', '1']) await account.other.messageMove(uid, 'Archive', { uid: true })

  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual(
    pids.map(pid => rowOf(pid)?.uid),
    [3, 1, 2],
  )
})

test('a copy that the sync fetched between two tries becomes the row of the mail', async () => {
  const account = await newAccount({ plain: true })
  await account.receive('old', { path: 'Archive' })
  queueMove([await account.receive('a')], 'Archive')
  // The copy is made, with uid 2 after old, but the queue does not learn of it. The row fetched
  // next stands for a sync that comes across this copy before the second try.
  account.proxy.onCommand(/UID COPY/, { cut: 'after' }, 1)
  await processQueue()
  const fetched = await account.fetchRow('Archive', 2)

  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual(await account.onServer(), ['Archive/a', 'Archive/old'])
  assert.equal(rowOf(fetched)?.message_id, 'a@example.org')
  await account.assertRowsAgree()
})

test('when the delete after a COPY is refused, only the delete is tried again', async () => {
  const account = await newAccount({ plain: true })
  queueMove([await account.receive('a')], 'Archive')
  account.proxy.onCommand(/UID STORE/, { refuse: 'NO Not now' }, 1)
  assert.deepEqual(await drainQueue(), [])
  // A second COPY would show here as another Archive/a.
  assert.deepEqual(await account.onServer(), ['Archive/a'])
  await account.assertRowsAgree()
})

test('a copy that the target server rewrote is found by the note of its APPEND, also weeks later', async () => {
  const [from, to, another] = [await newAccount(), await newAccount(), await newAccount()]
  queueMove([await from.receive('a', { messageId: null })], 'INBOX', { to_mail_account_id: to.id })
  // Each answer reports another size, as if the server had rewritten the mail. With no Message-ID
  // either, the note of the APPEND is what leads to the copy.
  let size = 1000
  to.proxy.onAnswer(/RFC822\.SIZE/, {
    edit: line => line.replace(/RFC822\.SIZE \d+/, `RFC822.SIZE ${size++}`),
  })
  // Stops the move after the APPEND and before the delete, so the mail is in both accounts and the
  // note is still open.
  from.proxy.onCommand(/UID STORE/, { cut: 'before' }, 1)
  await processQueue()
  // Makes the note look very old. It must not lapse by age while its move is unfinished.
  db.exec('UPDATE pending_appends SET created_at = 1')
  // The next try for a fails as well, while b from a third account goes into the same folder. That
  // move must neither use up nor clear the note that belongs to a.
  from.proxy.onCommand(/SELECT/, { cut: 'before' }, 1)
  queueMove([await another.receive('b')], 'INBOX', { to_mail_account_id: to.id })

  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual([await from.onServer(), await to.onServer()], [[], ['INBOX/a', 'INBOX/b']])
  assert.equal(db.prepare('SELECT 1 FROM pending_appends WHERE mail_account_id = ?').get(to.id), undefined)
})

test('a target that cannot be searched gets no second copy', async () => {
  const [from, to] = [await newAccount(), await newAccount()]
  queueMove([await from.receive('a')], 'INBOX', { to_mail_account_id: to.id })
  to.proxy.onCommand(/APPEND/, { cut: 'after' }, 1)
  // No count is given, so the search keeps failing. The copy did land, but this cannot be
  // confirmed; the action then fails instead of appending again, and the mail stays in the source.
  to.proxy.onCommand(/SEARCH/, { refuse: 'NO Broken' })
  assert.match((await drainQueue()).join(), /^append-unverified:/)
  assert.deepEqual([await from.onServer(), await to.onServer()], [['INBOX/a'], ['INBOX/a']])
})

test('a full target takes what fits; the rest says why, and comes back with its tags when discarded', async () => {
  const [from, to] = [await newAccount(), await newAccount()]
  // 72 bytes times 1600 lines make 115,200 bytes. One such mail fits into the target together with
  // the small one, but a second one goes over its quota.
  const body = `${'x'.repeat(70)}\r\n`.repeat(1600)
  await to.receive('ballast', { body })
  const pids = [await from.receive('small'), await from.receive('large', { body })]
  const tagId = db
    .prepare(`INSERT INTO tags (name, color_hex) VALUES ('Work', 'ff0000')`)
    .run().lastInsertRowid
  const tag = db.prepare('INSERT INTO mail_tag_metadata (tag_id, mail_account_id, identity) VALUES (?, ?, ?)')
  for (const identity of ['small@example.org', 'large@example.org']) tag.run(tagId, from.id, identity)
  const id = queueMove(pids, 'Archive', { to_mail_account_id: to.id })

  assert.match((await drainQueue()).join(), /OVERQUOTA/)
  // The mail that arrived has left the action. Only the refused one remains, so discarding gives
  // back just that one.
  assert.deepEqual(readActions(db)[0]?.payload.mailPids, [pids[1]])
  assert.deepEqual(await discardAction(id), { ok: true })
  assert.deepEqual(
    [await from.onServer(), await to.flagsOnServer('Archive')],
    [['INBOX/large'], { small: ['$Work'] }],
  )
  await from.assertRowsAgree()
  await to.assertRowsAgree()
  // Each tag is stored in one account only, the one where its mail ended up. The tag of the large
  // mail has come back with the discard.
  assert.deepEqual(
    db.prepare('SELECT mail_account_id, identity FROM mail_tag_metadata ORDER BY identity').all(),
    [
      { mail_account_id: from.id, identity: 'large@example.org' },
      { mail_account_id: to.id, identity: 'small@example.org' },
    ],
  )
})

test('a discarded move takes nothing back that the other account has got by itself', async () => {
  const [from, to] = [await newAccount(), await newAccount()]
  const id = queueMove([await from.receive('a')], 'INBOX', { to_mail_account_id: to.id })
  to.proxy.onCommand(/ APPEND /, { cut: 'before' }, 1)
  await processQueue()
  // The same Message-ID but another text, and it did not come from the move. Discarding must not
  // remove it as if it were the copy.
  const own = await to.receive('a', { body: 'World' })
  db.prepare('DELETE FROM mails WHERE pid = ?').run(own)
  assert.deepEqual(await discardAction(id), { ok: true })
  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual([await from.onServer(), await to.onServer()], [['INBOX/a'], ['INBOX/a']])
})

test('a mail keeps its tags on the way into another account, also when they cannot be read at first', async () => {
  const [from, to] = [await newAccount(), await newAccount()]
  const pids = [
    await from.receive('a', { flags: ['Errand', 'Done'] }),
    await from.receive('no id', { flags: ['Errand'], messageId: null }),
  ]
  const [errand] = [newTag('Errand'), newTag('Done')]
  // As the tags count as carried, the target account decides. There a has only Errand, so its
  // keyword Done is dropped on the way. The mail without an id has no stored tags to compare with
  // and keeps its keywords.
  db.prepare('INSERT INTO mail_tag_metadata (tag_id, mail_account_id, identity) VALUES (?, ?, ?)').run(
    errand,
    to.id,
    'a@example.org',
  )
  queueMove(pids, 'INBOX', { to_mail_account_id: to.id, metadata_carried: true })
  // Makes reading the tags fail on the first try. If that passed for a mail without tags, Errand
  // would be dropped and the mail copied without it; the try has to fail before the APPEND.
  db.exec('ALTER TABLE mail_tag_metadata RENAME TO unreadable')
  await processQueue()
  db.exec('ALTER TABLE unreadable RENAME TO mail_tag_metadata')
  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual(await to.flagsOnServer('INBOX'), { a: ['Errand'], 'no id': ['Errand'] })
})

test('a mail in its new account is not known by the id that the old server gave it', async () => {
  const [from, to] = [await newAccount(), await newAccount()]
  const pid = await from.receive('a')
  // Such an id means something only on the server that gave it, so the row must lose it when it
  // changes accounts.
  db.prepare(`UPDATE mails SET server_id = 'M1' WHERE pid = ?`).run(pid)
  queueMove([pid], 'INBOX', { to_mail_account_id: to.id })
  assert.deepEqual(await drainQueue(), [])
  const ids = db.prepare('SELECT mail_account_id, server_id FROM mails WHERE pid = ?').get(pid)
  assert.deepEqual(ids, { mail_account_id: to.id, server_id: null })
})

test('nothing is copied out of a folder that permits no deleting', async () => {
  const [from, to] = [await newAccount(), await newAccount()]
  queueMove([await from.receive('a')], 'INBOX', { to_mail_account_id: to.id })
  // The folder can be opened for writing, but \Deleted is not among the flags it keeps. This must
  // be noticed before the APPEND, since the source could not be deleted afterwards.
  from.proxy.onAnswer(/PERMANENTFLAGS/, { edit: () => '* OK [PERMANENTFLAGS (\\Seen)] Limited' })
  assert.equal((await drainQueue()).length, 1)
  assert.deepEqual([await from.onServer(), await to.onServer()], [['INBOX/a'], []])
})

test('a second copy gets the id under which a sync would fetch it', async () => {
  const { other } = await newAccount()
  // Umlauts and the ampersand are both written differently in IMAP folder names, so a mix-up of
  // the encoded and the readable path would change the id.
  await other.mailboxCreate('Größe & Co')
  await other.append('Größe & Co', 'Subject: a\r\n\r\nHello')
  const { uidValidity } = await other.mailboxOpen('Größe & Co')
  const [mail] = await other.fetchAll('1', { uid: true })
  // The client library derives an id from path, uid validity and uid when the server gives none.
  // Ours has to be equal, or the next sync would take the same mail for a new one.
  assert.equal(clientMailId(null, 'Größe & Co', uidValidity, 1), mail?.id)
})
