/*
 * Starts the program on databases whose `mails` table has an earlier shape and checks that the
 * upgrade loses no rows and ends in the same schema as a new database. Each test builds its own
 * file in a shared temporary folder, closes it, runs one or two starts on it and then reads it
 * back. The last test also starts from the states that a kill in the middle of the upgrade leaves
 * behind. The mocks are set once for all tests, and the logged errors pile up across them.
 */
import assert from 'node:assert/strict'
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, mock, test } from 'node:test'
import Database from 'better-sqlite3-multiple-ciphers'
import { secureStorage } from '#platform/secureStorage.ts'
import { bringUpToDate, contentOf, startOnce, statesLeftByKill } from '#test/processes/interruptedStarts.ts'

const folder = mkdtempSync(join(tmpdir(), 'old-mails-'))
after(() => rmSync(folder, { recursive: true }))

mock.method(secureStorage, 'isAvailable', () => false)
// A clock that stands still keeps times taken from it equal between databases that are upgraded
// separately and then compared whole.
mock.method(Date, 'now', () => 1_750_000_000_000)
for (const name of ['info', 'warn'] as const) mock.method(console, name, () => {})
const errors = mock.method(console, 'error', () => {})

/**
 * `mails` from before a message could lie in two folders, without read state, domains and identities. The pids lie
 * so far apart that every batch of the long steps gets one of them.
 */
function makeOldDatabase(name: string): string {
  const file = join(folder, name)
  const db = new Database(file)
  db.pragma('journal_mode = WAL')
  // Inserting and deleting pid 20000 leaves the AUTOINCREMENT counter at 20000 while the highest
  // remaining pid is 10001. The column `own_addition` is absent from a new database and stands for
  // one that the upgrade has to carry along.
  db.exec(`
    CREATE TABLE mails (pid INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT, uid INTEGER, subject TEXT, date INTEGER,
      flag_color TEXT,
      mail_to TEXT, mail_from TEXT, flags TEXT, message_id TEXT, mail_body TEXT, mail_preview TEXT, note TEXT,
      thread_id TEXT, mailbox_id TEXT, mail_account_id INTEGER, size INTEGER DEFAULT 0,
      own_addition TEXT DEFAULT 'as before',
      UNIQUE (id, uid, mailbox_id, mail_account_id), UNIQUE (message_id, mail_account_id));
    CREATE INDEX idx_mails_flags ON mails (flags);
    CREATE INDEX idx_mails_thread_build ON mails (thread_id);
    INSERT INTO mails (pid, id, uid, flag_color, message_id, mail_from, flags, mail_body, note, thread_id, mailbox_id,
        mail_account_id, own_addition) VALUES
      (1, 'a', 1, 'green', 'one@x', '[{"address":"Ann@Example.test"}]', '["\\Seen","\\Flagged"]', '<img src="cid:logo@x">',
        'remember', '1:one@x', '1-INBOX', 1, 'kept'),
      (5001, 'b', 2, 'blue', 'two@x', '', '["seen"]', NULL, NULL, '1:one@x', '1-INBOX', 1, 'kept'),
      (10001, 'c', 3, NULL, NULL, NULL, NULL, ' ', NULL, NULL, '1-Archive', 1, NULL),
      (20000, 'd', 4, NULL, 'deleted@x', NULL, NULL, NULL, NULL, NULL, '1-INBOX', 1, NULL);
    DELETE FROM mails WHERE pid = 20000;

    CREATE TABLE mail_accounts (id INTEGER NOT NULL PRIMARY KEY AUTOINCREMENT, name TEXT, internal_name TEXT,
      email_address TEXT, default_signature_id INTEGER, account_type TEXT DEFAULT 'imap');
    INSERT INTO mail_accounts (id, email_address) VALUES (1, 'me@example.test');

    CREATE TABLE attachments (id INTEGER PRIMARY KEY AUTOINCREMENT,
      mail_pid INTEGER NOT NULL REFERENCES mails(pid) ON DELETE CASCADE, filename TEXT NOT NULL,
      filepath TEXT NOT NULL DEFAULT '', size INTEGER NOT NULL, mime_type TEXT, hash TEXT UNIQUE, part_id TEXT);
    INSERT INTO attachments (mail_pid, filename, size) VALUES (1, 'plan.pdf', 1), (10001, 'photo.png', 1);

    CREATE TABLE threads (thread_id TEXT PRIMARY KEY, root_uid INTEGER NOT NULL DEFAULT 0, number_of_mails INTEGER,
      created_at INTEGER NOT NULL, updated_at INTEGER, mail_account_id INTEGER NOT NULL);
    CREATE TABLE thread_messages (thread_id TEXT NOT NULL REFERENCES threads(thread_id) ON DELETE CASCADE,
      mail_pid INTEGER NOT NULL REFERENCES mails(pid) ON DELETE CASCADE,
      parent_mail_pid INTEGER REFERENCES mails(pid) ON DELETE SET NULL, depth INTEGER DEFAULT 0, sort_order INTEGER,
      PRIMARY KEY (thread_id, mail_pid));
    INSERT INTO threads VALUES ('1:one@x', 1, 2, 0, 0, 1);
    INSERT INTO thread_messages (thread_id, mail_pid, parent_mail_pid) VALUES ('1:one@x', 1, NULL), ('1:one@x', 5001, 1);
  `)
  // Closing the last connection folds the write-ahead log into the main file, so copying that one
  // file takes all rows along.
  db.close()
  return file
}

/** What reads the flags waits for the start after the one that rewrote them. */
async function startTwice(file: string): Promise<void> {
  await startOnce(file)
  await startOnce(file)
}

/** Tables with their columns, indexes and triggers, whatever order they came in. */
function shapeOf(file: string): Record<string, unknown> {
  const db = new Database(file, { readonly: true })
  // A table is reduced to its sorted column names, so neither their order nor their types are
  // compared. Indexes and triggers count with their full SQL text. `table_xinfo` also lists
  // generated columns, which `table_info` leaves out.
  const objects = db
    .prepare(`
      SELECT type || ' ' || name AS name, CASE type WHEN 'table' THEN
        (SELECT json_group_array(name ORDER BY name) FROM pragma_table_xinfo(sqlite_schema.name)) ELSE sql END AS shape
      FROM sqlite_schema ORDER BY name
    `)
    .all() as { name: string; shape: unknown }[]
  db.close()
  return Object.fromEntries(objects.map(({ name, shape }) => [name, shape]))
}

test('mails of the earliest shape get the present one and keep their rows', async () => {
  const file = makeOldDatabase('upgraded')
  await startTwice(file)
  // This has to stay in the first test, because the mock also collects what later tests log.
  assert.deepEqual(
    errors.mock.calls.map(call => call.arguments),
    [],
  )

  const db = new Database(file)
  db.pragma('foreign_keys = ON')
  const rows = (sql: string) => db.prepare(sql).raw().all() as unknown[][]
  assert.deepEqual(
    rows('SELECT pid, message_id, flags, flag_color, is_seen, sender_domain, own_addition FROM mails'),
    [
      [1, 'one@x', '["seen","flagged"]', 'green', 1, 'example.test', 'kept'],
      [5001, 'two@x', '["seen"]', null, 1, null, 'kept'],
      [10001, null, null, null, 0, null, null],
    ],
  )
  assert.deepEqual(rows('SELECT identity, note FROM mail_note_metadata'), [['one@x', 'remember']])
  // Attachments and thread rows hang on `mails` with ON DELETE CASCADE. If the old table were
  // dropped with foreign keys enforced, SQLite would delete its rows first and these would go with
  // them.
  assert.deepEqual(rows('SELECT mail_pid, filename FROM attachments'), [
    [1, 'plan.pdf'],
    [10001, 'photo.png'],
  ])
  assert.deepEqual(rows('SELECT mail_pid, parent_mail_pid FROM thread_messages'), [
    [1, null],
    [5001, 1],
  ])

  // The old table allowed a message id once per account. Now 'one@x' may lie in the archive as
  // well as the inbox, but a second run puts it into the same folder again and must fail.
  const copy = db.prepare(
    `INSERT INTO mails (message_id, mail_account_id, mailbox_id) VALUES ('one@x', 1, '1-Archive')`,
  )
  // The counter has to survive the move to the new table. Were it rebuilt from the copied rows,
  // this mail would get 10002, and pids of deleted mails would be given out again.
  assert.equal(copy.run().lastInsertRowid, 20001)
  assert.throws(() => copy.run(), /UNIQUE/)
  // The content id differs from the `cid:logo@x` in the body of mail 1 by its brackets and a
  // capital, and must still match. Deleting mail 10001 takes photo.png along only if attachments
  // still refer to the table now called `mails`.
  db.exec(`
    INSERT INTO attachments (mail_pid, filename, size, mime_type, cid) VALUES (1, 'logo.png', 1, 'image/png', '<Logo@x>');
    DELETE FROM mails WHERE pid = 10001;
  `)
  assert.deepEqual(rows('SELECT mail_pid, is_inline FROM attachments'), [
    [1, null],
    [1, 1],
  ])
  // Mail 1 has two files, but the inline logo does not count. No start runs between the insert and
  // this check, so the schema itself has to keep the number right.
  assert.deepEqual(rows('SELECT amount_attachments FROM mails WHERE pid = 1'), [[1]])
  db.close()
})

test('an upgraded database has the schema of a new one', async () => {
  const [upgraded, fresh] = [makeOldDatabase('old'), join(folder, 'new')]
  await startOnce(upgraded)
  await startOnce(fresh)
  // A helper table left over from the move would show up here as an extra key.
  const [old, now] = [shapeOf(upgraded), shapeOf(fresh)]
  // The names are sorted already, so taking one out and writing the list again gives the same
  // compact JSON that SQLite builds for the new database.
  const columns = JSON.parse(old['table mails'] as string) as string[]
  old['table mails'] = JSON.stringify(columns.filter(name => name !== 'own_addition'))
  assert.deepEqual(old, now)
})

test('two mails that an old table kept under one uid both stay', async () => {
  const file = join(folder, 'one-uid')
  const db = new Database(file)
  // This table has no unique key over folder and uid, so both mails can sit on uid 1 of the inbox.
  db.exec(`
    CREATE TABLE mails (pid INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT, uid INTEGER, message_id TEXT, mailbox_id TEXT,
      mail_account_id INTEGER, date INTEGER, flags TEXT, mail_body TEXT, UNIQUE (message_id, mail_account_id));
    INSERT INTO mails (id, uid, message_id, mailbox_id, mail_account_id)
      VALUES ('a', 1, 'one@x', '1-INBOX', 1), ('a', 1, 'two@x', '1-INBOX', 1);
  `)
  db.close()
  await startOnce(file)
  assert.deepEqual(
    (contentOf(file).mails as { message_id: string }[]).map(mail => mail.message_id),
    ['one@x', 'two@x'],
  )
  assert.equal(isHalfMoved(file), false)
})

/** Whether the process was killed while the mails lay in two tables. Leaves the write-ahead log folded. */
function isHalfMoved(file: string): boolean {
  // The connection is writable on purpose: a read-only one could not fold the log that a killed
  // process left, and the copies made later take the main file alone.
  const db = new Database(file)
  const found = db.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'mails_old'").get() !== undefined
  db.close()
  return found
}

test('mails are all there after a start that follows a killed one', async () => {
  const file = makeOldDatabase('killed')
  const uninterrupted = join(folder, 'uninterrupted')
  copyFileSync(file, uninterrupted)
  await startTwice(uninterrupted)
  const expected = contentOf(uninterrupted)

  const states = await statesLeftByKill(file, bringUpToDate)
  const halfMoved = states.filter(isHalfMoved)
  // Without enough kills inside the move, the checks below would pass without testing it.
  assert.ok(halfMoved.length >= 5, `${halfMoved.length}`)
  // A mail that arrives while the others lie in two tables must not take a pid that one of them
  // still holds.
  const withNewMail = halfMoved.map(state => {
    const copy = `${state}-used`
    copyFileSync(state, copy)
    const db = new Database(copy)
    db.exec(`INSERT INTO mails (message_id, mail_account_id, mailbox_id) VALUES ('new@x', 1, '1-INBOX')`)
    db.close()
    return copy
  })

  // Of the remaining states only indexes 0, 8, 16 and so on are tried. Half-moved ones are left
  // out because all starts run side by side and no file may be in the list twice.
  const others = states.filter((state, index) => index % 8 === 0 && !halfMoved.includes(state))
  await Promise.all([...halfMoved, ...others, ...withNewMail].map(startTwice))
  for (const state of [...halfMoved, ...others]) assert.deepEqual(contentOf(state), expected, state)
  // The added mail has the highest pid and is expected last; all before it must equal the
  // uninterrupted result, derived columns included.
  for (const state of withNewMail) {
    const mails = contentOf(state).mails as { pid: number }[]
    assert.deepEqual(mails.slice(0, -1), expected.mails)
    assert.equal(mails.at(-1)?.pid, 20001)
  }
})
