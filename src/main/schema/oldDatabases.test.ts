/*
 * Runs the database setup on files with tables of the oldest shape and checks the rows it leaves.
 * makeOldDatabase builds such a file, with rows chosen to hit the cases of the migrations, and the
 * first test goes through the results table by table. The others check what has to hold around
 * that: a second start changes nothing, a new database has nothing due, and a start that was
 * killed is made good by the next. Each test has files of its own in a shared temporary folder, or
 * a database in memory.
 */
import assert from 'node:assert/strict'
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, mock, test } from 'node:test'
import Database from 'better-sqlite3-multiple-ciphers'
import { settings } from '#main/foundation/settings.ts'
import { secureStorage } from '#platform/secureStorage.ts'
import { bringUpToDate, contentOf, startOnce, statesLeftByKill } from '#test/processes/interruptedStarts.ts'
import { setUpSchema } from './setUpSchema.ts'
import { STARTUP_MIGRATIONS } from './startupMigrations.ts'
import { createAccountTables } from './tables/accounts.ts'
import { createMails } from './tables/mails.ts'

const folder = mkdtempSync(join(tmpdir(), 'old-databases-'))
after(() => rmSync(folder, { recursive: true }))

mock.method(secureStorage, 'isAvailable', () => false)
// Keeps times written by separate runs the same, so that the contents of two databases can be
// compared whole.
mock.method(Date, 'now', () => 1_750_000_000_000)
for (const name of ['info', 'warn'] as const) mock.method(console, name, () => {})
const errors = mock.method(console, 'error', () => {})

/** Tables as the earliest versions made them, with rows that each step has something to do with. */
function makeOldDatabase(file: string): void {
  const db = new Database(file)
  db.pragma('journal_mode = WAL')
  // Some rows point at nothing, such as reminder 32 at mail 0, and couldn't be inserted with the
  // checks on.
  db.pragma('foreign_keys = OFF')
  createAccountTables(db)
  createMails(db)
  // Many values sit on either side of a limit: '__dup_uid45' and '__dup_uid4b', mail 13 and 1130,
  // gaps of 1900 and 2200 ms. Changing one can take away the case that an assertion below relies
  // on.
  db.exec(`
    ALTER TABLE mails ADD COLUMN note TEXT;
    ALTER TABLE mails ADD COLUMN note_created_at TEXT;
    ALTER TABLE mails ADD COLUMN note_updated_at TEXT;
    ALTER TABLE mails ADD COLUMN pinned_at INTEGER;
    CREATE INDEX idx_mails_note ON mails (note);
    CREATE INDEX idx_mails_pinned ON mails (pinned_at);

    INSERT INTO mail_accounts (id, email_address, account_type) VALUES
      (1, 'Ann@example.test', 'imap'), (2, 'ben@example.test', NULL), (3, 'old@example.test', 'local');
    INSERT INTO mail_account_aliases (mail_account_id, email_address, default_signature_id)
      VALUES (1, 'sales@example.test', 77);
    INSERT INTO mails (pid, id, uid, mailbox_id, mail_account_id, message_id, thread_id,
        note, note_created_at, note_updated_at, pinned_at) VALUES
      (11, 'a', 1, '1-INBOX', 1, 'one@x', '1:one@x', 'Old', '2024-01-01', '2024-01-01', 500),
      (12, 'b', 2, '1-Archive', 1, 'one@x__dup_uid2', '1:one@x', 'New', '2024-01-02', '2024-01-03', 900),
      (13, 'c', 3, '1-INBOX', 1, 'two@x', '1:one@x', '  ', NULL, NULL, NULL),
      (14, 'd', 4, '1-INBOX', 1, 'd41d8cd98f00b204e9800998ecf8427e', NULL, NULL, NULL, NULL, 700),
      (15, 'e', 5, '2-INBOX', 2, 'three@x', '1:one@x', NULL, NULL, NULL, NULL);

    CREATE TABLE mailboxes (id TEXT PRIMARY KEY, path TEXT, name TEXT, special_use TEXT, mail_account_id INTEGER);
    INSERT INTO mailboxes VALUES ('1-Bin', 'Bin', 'Bin', '\\Trash', 1), ('1-Sent', 'Sent', 'Sent', 'sent', 1);

    CREATE TABLE threads (thread_id TEXT PRIMARY KEY, root_uid INTEGER NOT NULL DEFAULT 0,
      number_of_mails INTEGER, created_at INTEGER NOT NULL, updated_at INTEGER, mail_account_id INTEGER NOT NULL);
    CREATE TABLE thread_messages (thread_id TEXT NOT NULL REFERENCES threads(thread_id) ON DELETE CASCADE,
      mail_pid INTEGER NOT NULL REFERENCES mails(pid) ON DELETE CASCADE,
      parent_mail_pid INTEGER REFERENCES mails(pid) ON DELETE SET NULL, depth INTEGER DEFAULT 0, sort_order INTEGER,
      PRIMARY KEY (thread_id, mail_pid));
    CREATE INDEX idx_thread_messages_depth ON thread_messages (depth);
    INSERT INTO threads VALUES ('1:one@x', 1, 3, 0, 0, 1);
    INSERT INTO thread_messages (thread_id, mail_pid) VALUES ('1:one@x', 11), ('1:one@x', 13), ('1:one@x', 15);

    CREATE TABLE thread_events (id INTEGER PRIMARY KEY AUTOINCREMENT,
      thread_id TEXT NOT NULL REFERENCES threads(thread_id) ON DELETE CASCADE,
      mail_pid INTEGER REFERENCES mails(pid) ON DELETE SET NULL, event_type TEXT NOT NULL,
      actor TEXT DEFAULT 'user', occurred_at INTEGER NOT NULL, tag_id INTEGER, data TEXT);
    INSERT INTO thread_events (id, thread_id, event_type, actor, occurred_at, data) VALUES
      (1, '1:one@x', 'moved', 'user', 0, '{"to":"A","to_account":1}'),
      (2, '1:one@x', 'moved', NULL, 1500, '{"to":"A","to_account":1}'),
      (3, '1:one@x', 'moved', 'user', 1500, '{"to":"B","to_account":1}'),
      (4, '1:one@x', 'moved', 'user', 3400, '{"to":"A","to_account":1}'),
      (5, '1:one@x', 'copied', 'user', 3400, '{"to":"A","to_account":1}'),
      (6, '1:one@x', 'moved', 'user', 5600, '{"to":"A","to_account":1}'),
      (7, '1:one@x', 'moved', 'user', 5600, 'unreadable'),
      (8, '1:one@x', 'tag_added', 'user', 5600, NULL);

    CREATE TABLE snoozed_mails (id INTEGER PRIMARY KEY AUTOINCREMENT,
      mail_pid INTEGER NOT NULL REFERENCES mails(pid) ON DELETE CASCADE, mail_account_id INTEGER NOT NULL,
      original_mailbox_path TEXT NOT NULL, original_flags TEXT, wake_at INTEGER NOT NULL,
      created_at INTEGER NOT NULL, status TEXT NOT NULL DEFAULT 'pending', note TEXT,
      notify INTEGER NOT NULL DEFAULT 1);
    INSERT INTO snoozed_mails (id, mail_pid, mail_account_id, original_mailbox_path, wake_at, created_at, status) VALUES
      (3, 11, 1, 'INBOX', 10, 0, 'repair_failed'), (4, 11, 1, 'INBOX', 10, 0, 'pending'),
      (9, 11, 1, 'INBOX', 20, 0, 'pending'), (10, 12, 1, 'Archive', 30, 0, 'pending'),
      (11, 14, 1, 'INBOX', 40, 0, 'pending'), (12, 13, 1, 'INBOX', 50, 0, 'pending');

    CREATE TABLE pending_actions (id INTEGER PRIMARY KEY AUTOINCREMENT, action_type TEXT NOT NULL,
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts(id) ON DELETE CASCADE, payload TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'pending', created_at INTEGER NOT NULL, processed_at INTEGER,
      attempts INTEGER NOT NULL DEFAULT 0, max_attempts INTEGER NOT NULL DEFAULT 5, last_error TEXT);
    INSERT INTO pending_actions (id, action_type, mail_account_id, payload, created_at) VALUES
      (21, 'move_to_mailbox', 1, '{"mailPids":[12],"target_mailbox_path":"INBOX/Snoozed"}', 0),
      (22, 'move_to_mailbox', 1, '{"mailPids":[14],"target_mailbox_path":"Archive"}', 0),
      (23, 'move_to_mailbox', 1, '{"mailPids":[13],"target_mailbox_path":"Snoozed"}', 0),
      (24, 'move_to_mailbox', 1, '{"mailPids":[1130],"target_mailbox_path":"Snoozed"}', 0);

    CREATE TABLE follow_up_reminders (id INTEGER PRIMARY KEY AUTOINCREMENT,
      mail_pid INTEGER NOT NULL REFERENCES mails(pid) ON DELETE CASCADE, mail_account_id INTEGER NOT NULL,
      thread_id TEXT NOT NULL, tracked_message_id TEXT NOT NULL, tracked_recipients TEXT NOT NULL,
      remind_at INTEGER NOT NULL, created_at INTEGER NOT NULL, status TEXT NOT NULL DEFAULT 'pending',
      replied_mail_pid INTEGER, note TEXT, notify INTEGER NOT NULL DEFAULT 1);
    INSERT INTO follow_up_reminders (id, mail_pid, mail_account_id, thread_id, tracked_message_id,
        tracked_recipients, remind_at, created_at) VALUES
      (31, 11, 1, '', ' < one@x > ', '[]', 0, 0), (32, 0, 1, '', 'two@x__dup_uid45', '[]', 0, 0),
      (33, 12, 1, '', 'two@x__dup_uid4b', '[]', 0, 0), (34, 12, 1, '', 'no-identity', '[]', 0, 0);

    CREATE TABLE outbox (id INTEGER PRIMARY KEY AUTOINCREMENT,
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts(id) ON DELETE CASCADE, subject TEXT,
      mail_body TEXT NOT NULL, from_address TEXT NOT NULL, to_addresses TEXT NOT NULL, pgp_options_json TEXT,
      status TEXT NOT NULL DEFAULT 'pending', created_at INTEGER NOT NULL);
    INSERT INTO outbox (id, mail_account_id, mail_body, from_address, to_addresses, pgp_options_json, created_at) VALUES
      (41, 1, '', '', '[]', '{"sign":true,"passphrase":null}', 0), (42, 1, '', '', '[]', 'unreadable', 0),
      (43, 1, '', '', '[]', NULL, 0);

    CREATE TABLE contacts (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT, email TEXT, company TEXT,
      contact_group TEXT, company_id INTEGER, contact_group_id INTEGER, is_blocked INTEGER DEFAULT 0,
      is_deleted INTEGER DEFAULT 0, phone_business TEXT, phone_mobile TEXT,
      phone_private TEXT, github_url TEXT, twitter_url TEXT, nickname TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP, updated_at DATETIME DEFAULT CURRENT_TIMESTAMP);
    INSERT INTO contacts (id, name, email, github_url, twitter_url) VALUES
      (51, 'Cem', 'Cem@Example.test', ' cem ', ' '), (52, 'Twin', 'cem@example.TEST', NULL, 'twin'),
      (53, 'Nobody', '', NULL, NULL);

    CREATE TABLE pgp_keys (id INTEGER PRIMARY KEY AUTOINCREMENT, mail_account_id INTEGER, email TEXT,
      fingerprint TEXT, key_id TEXT, is_private INTEGER DEFAULT 0, is_primary INTEGER DEFAULT 0, label TEXT,
      is_passphrase_protected INTEGER DEFAULT 0, armored_key TEXT, encrypted_private_key BLOB,
      encrypted_passphrase BLOB, passphrase_stored INTEGER DEFAULT 0, passphrase_hint TEXT,
      trust_status TEXT DEFAULT 'trusted', source_mail_pid INTEGER, created_at INTEGER, updated_at INTEGER);
    INSERT INTO pgp_keys (id, mail_account_id, email, fingerprint, is_private, trust_status, updated_at) VALUES
      (61, 1, 'ann@example.test', 'AA', 1, 'rejected', 100), (62, 1, 'dee@example.test', 'BB', 0, NULL, 200),
      (63, 1, 'eve@example.test', 'CC', 0, 'pending', 300), (64, 2, 'ben@example.test', 'DD', 1, 'trusted', 400),
      (65, 1, 'changed@example.test', 'DD', 0, 'pending', 500);
    CREATE TABLE autocrypt_peers (id INTEGER PRIMARY KEY AUTOINCREMENT,
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts(id) ON DELETE CASCADE, email TEXT NOT NULL,
      last_seen INTEGER NOT NULL, autocrypt_timestamp INTEGER NOT NULL, prefer_encrypt TEXT DEFAULT 'nopreference',
      pgp_key_id INTEGER  not null REFERENCES pgp_keys(id) ON DELETE CASCADE, gossip_timestamp INTEGER,
      gossip_key_id INTEGER REFERENCES pgp_keys(id) ON DELETE SET NULL, created_at INTEGER, updated_at INTEGER);
    INSERT INTO autocrypt_peers (id, mail_account_id, email, last_seen, autocrypt_timestamp, pgp_key_id) VALUES
      (71, 1, 'dee@example.test', 1, 1, 62), (72, 1, ' SALES@example.test', 1, 1, 62),
      (73, 1, 'old@example.test', 1, 1, 62);

    CREATE TABLE snippets (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL, content_html TEXT DEFAULT '',
      order_number INTEGER DEFAULT 0, is_favorite INTEGER DEFAULT 0, created_at INTEGER, updated_at INTEGER);
    INSERT INTO snippets (id, name) VALUES (81, 'Thanks');

    CREATE TABLE integration_configs (id TEXT PRIMARY KEY, enabled INTEGER NOT NULL DEFAULT 0,
      settings_json TEXT DEFAULT '{}', created_at INTEGER, updated_at INTEGER);
    INSERT INTO integration_configs (id, settings_json) VALUES
      ('webhooks', '{"endpoints":[{"name":"w","url":"https://x","headers":{"A":"1","B":""}},7]}'),
      ('trello', '["token"]'), ('notion', '{"token":"zvsec:v1:sealed"}');
  `)
  // Closing the last connection writes the WAL back into the main file. The kill test copies that
  // file alone and would otherwise miss rows.
  db.close()
}

/**
 * Needs a new name each time: the tables are created without IF NOT EXISTS, so a second call for
 * the same file throws.
 */
function oldDatabase(name: string): string {
  const file = join(folder, name)
  makeOldDatabase(file)
  return file
}

test('a database of the earliest shape comes up to date with every row', async () => {
  const file = oldDatabase('upgraded')
  await startOnce(file)
  // A migration can log a failure and go on, as the one for thread events does. Checked first, the
  // log shows the cause before a wrong row does.
  assert.deepEqual(
    errors.mock.calls.map(call => call.arguments),
    [],
  )

  const db = new Database(file)
  const rows = (sql: string) => db.prepare(sql).raw().all() as unknown[][]

  // Mails 11 and 12 are copies of one message: the suffix '__dup_uid2' is no part of the identity.
  // Of their two notes the one updated later stays, 'New' from 2024-01-03. The blank note of mail
  // 13 gives no row.
  assert.deepEqual(
    rows('SELECT mail_account_id, identity, note, created_at, updated_at FROM mail_note_metadata'),
    [[1, 'one@x', 'New', '2024-01-02', '2024-01-03']],
  )
  // The copies were pinned at 500 and 900, and the later time stays. The pin of mail 14 is gone,
  // as its message id gives no identity.
  assert.deepEqual(rows('SELECT mail_account_id, identity, pinned_at FROM mail_pin_metadata'), [
    [1, 'one@x', 900],
  ])

  assert.deepEqual(rows('SELECT special_use FROM mailboxes ORDER BY id'), [['trash'], ['sent']])

  // A row joins the action of the last one with the same kind, actor and target if at most 2000 ms
  // lie between. Row 2 has no actor, which counts as 'user', and follows row 1 by 1500. Row 4
  // follows row 2 by 1900 and joins, though it is 3400 after row 1. Row 6 comes 2200 after row 4
  // and starts anew. Row 3 has another target, row 5 is a copy, row 7 has no readable target and
  // row 8 is no move.
  assert.deepEqual(rows('SELECT id, action_id FROM thread_events'), [
    [1, 'legacy-1'],
    [2, 'legacy-1'],
    [3, 'legacy-3'],
    [4, 'legacy-1'],
    [5, 'legacy-5'],
    [6, 'legacy-6'],
    [7, 'legacy-7'],
    [8, null],
  ])
  // Mail 15 belongs to account 2 but stood in a thread of account 1, so it is taken out, and the
  // thread's count falls from 3 to 2. Mail 14 had no thread before either.
  assert.deepEqual(rows('SELECT pid FROM mails WHERE thread_id IS NULL'), [[14], [15]])
  assert.deepEqual(rows('SELECT mail_pid FROM thread_messages'), [[11], [13]])
  assert.deepEqual(rows('SELECT number_of_mails FROM threads'), [[2]])

  // Of the pending rows 4 and 9 of mail 11 the later one stays; row 3 had another status and is
  // kept beside it. Row 10 waits for action 21, which moves its mail to INBOX/Snoozed. Action 22
  // goes to Archive, and 24 is for mail 1130, which must not pass for 13. Row 12 counts as
  // confirmed although action 23 moves its mail to a plain 'Snoozed'.
  assert.deepEqual(
    rows('SELECT id, mail_pid, identity, wake_at, move_state, queued_move_action_id FROM snoozed_mails'),
    [
      [3, 11, 'one@x', 10, 'confirmed', null],
      [9, 11, 'one@x', 20, 'confirmed', null],
      [10, 12, 'one@x', 30, 'queued', 21],
      [11, 14, null, 40, 'confirmed', null],
      [12, 13, 'two@x', 50, 'confirmed', null],
    ],
  )
  // Spaces and angle brackets come off in row 31. A suffix counts only with digits to its end:
  // '__dup_uid45' is cut off in row 32, '__dup_uid4b' stays in row 33. Mail 0 doesn't exist, so
  // row 32 points at none.
  assert.deepEqual(rows('SELECT id, mail_pid, identity FROM follow_up_reminders'), [
    [31, 11, 'one@x'],
    [32, null, 'two@x'],
    [33, 12, 'two@x__dup_uid4b'],
    [34, 12, null],
  ])
  assert.deepEqual(rows('SELECT id, revision FROM pending_actions'), [
    [21, 0],
    [22, 0],
    [23, 0],
    [24, 0],
  ])
  // The member passphrase goes even when its value is null; text that isn't JSON is left as it
  // was.
  assert.deepEqual(rows('SELECT id, pgp_options_json, message_id FROM outbox'), [
    [41, '{"sign":true}', null],
    [42, 'unreadable', null],
    [43, null, null],
  ])

  // Contacts 51 and 52 have one address in different case. The first keeps it, in lower case; the
  // second stays as a contact without an address.
  assert.deepEqual(rows('SELECT id, name, email_search_text FROM contacts'), [
    [51, 'Cem', 'cem@example.test'],
    [52, 'Twin', null],
    [53, 'Nobody', null],
  ])
  assert.deepEqual(rows('SELECT contact_id, email, is_primary, type FROM contact_emails'), [
    [51, 'cem@example.test', 1, 'other'],
  ])
  // Values are trimmed and blank ones give no link, so contact 51 has only github. Its position is
  // 1 all the same.
  assert.deepEqual(rows('SELECT contact_id, kind, value, position FROM contact_links'), [
    [52, 'x', 'twin', 0],
    [51, 'github', 'cem', 1],
  ])

  // A public key with the fingerprint of a private one takes over its address and trust: row 65
  // gets both from row 64. Row 61 had no public counterpart, so row 66 is added with its address
  // and verdict. Row 62 had no status and gets trusted_at from updated_at; row 63 is pending and
  // gets just last_seen_at.
  assert.deepEqual(
    rows('SELECT id, email, is_private, trust_status, trusted_at, last_seen_at FROM pgp_keys'),
    [
      [61, 'ann@example.test', 1, 'rejected', null, null],
      [62, 'dee@example.test', 0, null, 200, 200],
      [63, 'eve@example.test', 0, 'pending', null, 300],
      [64, 'ben@example.test', 1, 'trusted', null, null],
      [65, 'ben@example.test', 0, 'trusted', null, 500],
      [66, 'ann@example.test', 0, 'rejected', null, null],
    ],
  )
  // Peer 72 is an alias of account 1 itself once space and case are set aside, so it goes. Peer 73
  // stays although account 3, a local one, has that address.
  assert.deepEqual(rows('SELECT id FROM autocrypt_peers'), [[71], [73]])
  assert.deepEqual(rows('SELECT default_signature_id FROM mail_account_aliases'), [[null]])
  assert.deepEqual(rows('SELECT name, trigger_keyword FROM snippets'), [['Thanks', null]])

  const sealed = JSON.parse(
    rows("SELECT settings_json FROM integration_configs WHERE id = 'webhooks'")[0]![0] as string,
  )
  // The prefix marks a sealed value. The list of endpoints also holds a plain 7, which must not
  // stop the step.
  assert.match(sealed.endpoints[0].url, /^zvsec:v1:/)
  assert.match(sealed.endpoints[0].headers.A, /^zvsec:v1:/)
  assert.equal(sealed.endpoints[0].headers.B, '')
  // A list has no named settings to seal, and a value that already has the prefix isn't sealed
  // twice.
  assert.deepEqual(rows("SELECT settings_json FROM integration_configs WHERE id <> 'webhooks'"), [
    ['["token"]'],
    ['{"token":"zvsec:v1:sealed"}'],
  ])
  assert.equal(settings().get('dbMaintenance.integrationSecretsScrubPending'), true)

  assert.deepEqual(rows('PRAGMA foreign_key_check'), [])
  db.close()
})

test('notes are on their messages also where an old trigger keeps the columns that held them', async () => {
  const file = oldDatabase('with-trigger')
  const db = new Database(file)
  // SQLite refuses to drop a column that a trigger uses. So note stays along with note_created_at,
  // while pinned_at, which the trigger doesn't read, can go.
  db.exec('CREATE TRIGGER old AFTER UPDATE OF uid ON mails BEGIN SELECT new.note_created_at; END')
  await startOnce(file)
  // This start finds the old note column still there and must not store the note a second time.
  await startOnce(file)
  const read = (sql: string) => db.prepare(sql).pluck().all()
  assert.deepEqual(read('SELECT note FROM mail_note_metadata'), ['New'])
  assert.deepEqual(read('SELECT pinned_at FROM mail_pin_metadata'), [900])
  assert.deepEqual(read("SELECT name FROM pragma_table_info('mails') WHERE name IN ('note', 'pinned_at')"), [
    'note',
  ])
  db.close()
})

test('a second start changes neither the schema nor the file', async () => {
  for (const file of [oldDatabase('started-twice'), join(folder, 'new')]) {
    await startOnce(file)
    const watcher = new Database(file)
    // data_version changes for a connection when another one commits to the file. Its values can
    // be compared only within one connection, so the watcher stays open over the second start.
    const state = () => [watcher.pragma('data_version'), watcher.prepare('SELECT * FROM sqlite_schema').all()]
    const before = state()
    await startOnce(file)
    assert.deepEqual(state(), before)
    watcher.close()
  }
})

test('a new database has nothing to migrate', () => {
  const db = new Database(':memory:')
  setUpSchema(db, { encrypted: false })
  // A migration that is due here would treat a new database as an old one, so setUpSchema has to
  // leave the tables in their final shape.
  assert.deepEqual(
    STARTUP_MIGRATIONS.filter(({ isDue }) => isDue(db)),
    [],
  )
  db.close()
})

test('an upgrade that was killed anywhere ends in the same rows at the next start', async () => {
  const file = oldDatabase('killed')
  const uninterrupted = join(folder, 'uninterrupted')
  copyFileSync(file, uninterrupted)
  await startOnce(uninterrupted)
  const expected = contentOf(uninterrupted)

  const states = await statesLeftByKill(file, bringUpToDate)
  // With an empty list the loop below would pass without comparing anything.
  assert.ok(states.length > 100)
  // Little changes from one to the next.
  const some = states.filter((_, index) => index % 5 === 0)
  await Promise.all(some.map(startOnce))
  for (const state of some) assert.deepEqual(contentOf(state), expected, state)
})

test('what was searched for moves from the settings file into the database', async () => {
  const db = new Database(':memory:')
  await bringUpToDate(db)

  settings().set('appSettings.searchHistory', ['passport number', 'scars'])
  setUpSchema(db, { encrypted: false })
  // The first entry of the list gets the highest id, so the entries are stored from the end of the
  // list.
  assert.deepEqual(db.prepare('SELECT input FROM search_history ORDER BY id DESC').pluck().all(), [
    'passport number',
    'scars',
  ])
  // Left in the settings, the list would be found and moved again at the next start.
  assert.ok(!settings().has('appSettings.searchHistory'))
})
