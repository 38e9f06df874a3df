/*
 * Checks what SQLite itself keeps up for the mail tables: computed columns, the `is_inline`
 * verdict and file count that follow attachments and body, and the indexes that queries rely on.
 * One database serves every test, and rows stay in it from one test to the next, so the tests that
 * look at data address their rows by the pid that `addMail` returns. The last two tests read no
 * rows at all, only the query plans.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase, type TestDatabase } from '#test/database.ts'

let database: TestDatabase
before(() => {
  database = openTestDatabase()
  db.exec(`INSERT INTO mail_accounts (id, email_address) VALUES (1, 'me@example.test')`)
})
after(() => database.close())

/**
 * A test names just the values it cares about, and the rest are bound as NULL. Many such mails fit
 * into the one folder because SQLite treats NULLs in a UNIQUE constraint as distinct; two mails
 * with the same `message_id` would clash. The row id returned is the `pid`.
 */
function addMail(values: Record<string, unknown> = {}): number {
  const row = { flags: null, message_id: null, sender_email: null, mail_body: null, ...values }
  const insert = db.prepare(`
    INSERT INTO mails (mail_account_id, mailbox_id, flags, message_id, sender_email, mail_body)
    VALUES (1, '1-INBOX', @flags, @message_id, @sender_email, @mail_body)
  `)
  return Number(insert.run(row).lastInsertRowid)
}

test('what a mail row computes itself', () => {
  // The quotes belong to the search for `"seen"`, so `"unseen"` does not count as read. In
  // 'one@x__dup_uid45' the suffix starts at character 6, which leaves the first 5, 'one@x'. An
  // address without @ has no domain, hence NULL.
  const cases: [values: Record<string, unknown>, column: string, expected: unknown][] = [
    [{ flags: '["seen"]' }, 'is_seen', 1],
    [{ flags: '["\\\\Seen"]' }, 'is_seen', 1],
    [{ flags: '["unseen"]' }, 'is_seen', 0],
    [{}, 'is_seen', 0],
    [{ sender_email: 'ann@mail.example' }, 'sender_domain', 'mail.example'],
    [{ sender_email: 'ann' }, 'sender_domain', null],
    [{ message_id: 'one@x__dup_uid45' }, 'mail_identity', 'one@x'],
    [{ message_id: 'two@x' }, 'mail_identity', 'two@x'],
    [{}, 'mail_identity', null],
  ]
  for (const [values, column, expected] of cases) {
    const value = db.prepare(`SELECT ${column} FROM mails WHERE pid = ?`).pluck().get(addMail(values))
    assert.equal(value, expected, `${column} of ${JSON.stringify(values)}`)
  }
})

test('which parts are pictures of the text', () => {
  // Brackets and capitals differ from the bodies below on purpose: a Content-ID has to match
  // without regard to either.
  const image = { mime: 'image/png', size: 1, disposition: null, cid: '<Logo.Part1>' }
  const marker = '<meta name="zvcids" content=" logo.part1 ">'
  // A link is no picture, and neither is a part of another type, even when the body names it. At
  // 6,000,000 bytes an `img` reference no longer counts, but the marker still does. With
  // '__ZV_METADATA__' as the body there is no reference to find, and the disposition makes the
  // difference. References match after decoding: `%40` is @ and `&amp;` is &, while a plain +
  // stays a plus.
  const cases: [part: object, body: string | null, isInline: 0 | 1][] = [
    [{ ...image, cid: null }, '<img src="cid:logo.part1">', 0],
    [{ ...image, cid: 'x@pendravell' }, 'Hello', 1],
    [image, '<img src="CID:logo.part1">', 1],
    [image, '<img src="cid:other">', 0],
    [image, `Hello${marker}`, 1],
    [{ ...image, mime: 'application/pdf' }, `Hello${marker}`, 0],
    [{ ...image, mime: 'application/pdf' }, '<img src="cid:logo.part1">', 0],
    [image, '<img src="cid:%3Clogo.part1%3E">', 1],
    [image, '<a href="cid:logo.part1">the picture</a>', 0],
    [{ ...image, mime: 'image/jxl' }, '<img src="cid:logo.part1">', 0],
    [{ ...image, mime: 'image/jxl' }, `Hello${marker}`, 0],
    [{ ...image, mime: 'image/*' }, '<img src="cid:logo.part1">', 1],
    [{ ...image, size: 6_000_000 }, '<img src="cid:logo.part1">', 0],
    [{ ...image, size: 6_000_000 }, `Hello${marker}`, 1],
    [image, '__ZV_METADATA__', 1],
    [{ ...image, disposition: 'attachment' }, '__ZV_METADATA__', 0],
    [{ ...image, mime: 'application/pdf' }, null, 0],
    [{ ...image, cid: 'a@b' }, '<img src="cid:a%40b">', 1],
    [{ ...image, cid: 'My logo+1@b' }, '<img src="cid:My%20logo+1@b">', 1],
    [{ ...image, cid: 'a&b@c' }, '<img src="cid:a&amp;b@c">', 1],
    [{ ...image, cid: 'My logo+1@b' }, '<img src="cid:My%20logo%2B1%40b">', 1],
    [image, '<td background="cid:logo.part1">', 1],
    [{ ...image, cid: 'a(1)@b' }, `<p style="background: url('cid:a(1)@b')">`, 0],
    [image, '<p style="background: url(&quot;cid:logo.part1&quot;)">', 1],
  ]
  const insert = db.prepare(`
    INSERT INTO attachments (mail_pid, filename, size, mime_type, disposition, cid)
    VALUES (@pid, 'part', @size, @mime, @disposition, @cid) RETURNING id
  `)
  // Read in a second step, because RETURNING does not show what an AFTER trigger changes in the
  // row.
  const isInline = db.prepare('SELECT is_inline FROM attachments WHERE id = ?').pluck()
  for (const [part, body, expected] of cases) {
    const id = insert.pluck().get({ ...part, pid: addMail({ mail_body: body }) })
    assert.equal(isInline.get(id), expected, `${JSON.stringify(part)} in ${body}`)
  }

  // Of several pictures under one Content-ID the pane shows the first.
  const pid = addMail({ mail_body: '__ZV_METADATA__' })
  // The PDF comes first under the same Content-ID, so "first" has to mean the first picture, not
  // the first part.
  const file = insert.pluck().get({ ...image, mime: 'application/pdf', pid })
  const pictures = [1, 2, 3].map(() => insert.pluck().get({ ...image, pid }))
  // The body arrives after its parts here, so the verdicts must be worked out again on an update
  // of `mail_body`.
  db.prepare('UPDATE mails SET mail_body = ? WHERE pid = ?').run('<img src="cid:logo.part1">', pid)
  assert.deepEqual(
    [file, ...pictures].map(id => isInline.get(id)),
    [0, 1, 0, 0],
  )
})

test('the number of files follows every change', () => {
  const [first, second] = [addMail({ mail_body: '__ZV_METADATA__' }), addMail()]
  const counts = () =>
    db
      .prepare('SELECT amount_attachments FROM mails WHERE pid IN (?, ?) ORDER BY pid')
      .pluck()
      .all(first, second)
  db.exec(`
    INSERT INTO attachments (mail_pid, filename, size, mime_type, cid) VALUES
      (${first}, 'logo.png', 1, 'image/png', 'logo'), (${first}, 'plan.pdf', 1, 'application/pdf', NULL)
  `)
  // The logo counts as part of the text while the body is '__ZV_METADATA__', so only the PDF is a
  // file.
  assert.deepEqual(counts(), [1, 0])
  // The new text does not show the logo, which thereby becomes a second file.
  db.prepare('UPDATE mails SET mail_body = ? WHERE pid = ?').run('No picture here', first)
  assert.deepEqual(counts(), [2, 0])
  // A part that changes its mail must lower one count and raise the other.
  db.prepare(`UPDATE attachments SET mail_pid = ? WHERE filename = 'plan.pdf'`).run(second)
  assert.deepEqual(counts(), [1, 1])
  db.prepare(`DELETE FROM attachments WHERE mail_pid = ?`).run(second)
  assert.deepEqual(counts(), [1, 0])
})

test('the indexes that queries name answer them', () => {
  // Conditions of partial indexes are repeated here in full, since SQLite must see that the query
  // implies them.
  const queries: Record<string, string> = {
    idx_mails_thread_id: `thread_id = 't'`,
    idx_mails_mailbox_body: `mailbox_id = 'b' AND (mail_body = '__ZV_METADATA__' OR mail_body IS NULL OR mail_body = '')`,
    idx_mails_reaction_parent: `mail_account_id = 1 AND reaction_parent_message_id = 'p' AND is_reaction = 1`,
    idx_mails_is_bounce: 'is_bounce = 1',
    idx_mails_read_receipt_in_reply_to: `is_read_receipt = 1 AND in_reply_to = 'r' AND mail_account_id = 1`,
    idx_mails_flagged_date: `flag_color IS NOT NULL AND flag_color != '' ORDER BY date DESC`,
    idx_mails_thread_build_v2: 'mail_account_id = 1',
  }
  for (const [index, condition] of Object.entries(queries)) {
    // INDEXED BY makes SQLite refuse the statement when the index cannot serve it, so a condition
    // that no longer fits fails right here.
    const plan = db
      .prepare(`EXPLAIN QUERY PLAN SELECT pid FROM mails INDEXED BY ${index} WHERE ${condition}`)
      .all()
    assert.match(JSON.stringify(plan), new RegExp(`INDEX ${index}\\b`))
    // A temporary B-tree would mean that SQLite sorts the rows itself instead of reading them in
    // index order.
    assert.doesNotMatch(JSON.stringify(plan), /TEMP B-TREE/)
  }
})

test('the lists of the app are read from an index in their order', () => {
  // `sender_domain = 'x'` need not repeat the IS NOT NULL of its index, because an equality
  // already rules out NULL.
  const lists: Record<string, string> = {
    idx_mails_mailbox_date: `mailbox_id = 'b' ORDER BY date DESC`,
    idx_mails_mailbox_seen_date: `mailbox_id = 'b' AND is_seen = 0 ORDER BY date DESC`,
    idx_mails_account_date: 'mail_account_id = 1 ORDER BY date DESC',
    idx_mails_mailbox_size: `mailbox_id = 'b' ORDER BY size DESC`,
    idx_mails_sender_email_date: `sender_email = 'ann@x' ORDER BY date DESC`,
    idx_mails_is_newsletter: `is_newsletter = 1 AND sender_email = 'ann@x' ORDER BY date DESC`,
    idx_mails_acct_identity: `mail_account_id = 1 AND mail_identity = 'one@x'`,
    idx_mails_sender_domain: `sender_domain = 'x' AND mail_account_id = 1`,
  }
  for (const [index, condition] of Object.entries(lists)) {
    // Without INDEXED BY the planner chooses among all indexes, so a new one with similar leading
    // columns can turn a case here red.
    const plan = JSON.stringify(db.prepare(`EXPLAIN QUERY PLAN SELECT * FROM mails WHERE ${condition}`).all())
    assert.ok(plan.includes(`INDEX ${index}`) && !plan.includes('TEMP B-TREE'), `${condition}: ${plan}`)
  }
})
