/*
 * Checks what a full schema setup makes of tags from an older database. One database in memory is
 * brought up to date, its tag tables are put back to their old shape, and the setup runs over it
 * again. The tests share that database and depend on their order: the last one replaces rows and
 * runs the setup once more, which the earlier ones must not see.
 */
import assert from 'node:assert/strict'
import { before, mock, test } from 'node:test'
import Database from 'better-sqlite3-multiple-ciphers'
import type { Connection } from '#main/database/connection.ts'
import { secureStorage } from '#platform/secureStorage.ts'
import { bringUpToDate } from '#test/processes/interruptedStarts.ts'
import { setUpSchema } from '../setUpSchema.ts'

mock.method(secureStorage, 'isAvailable', () => false)
for (const name of ['info', 'warn'] as const) mock.method(console, name, () => {})
const errors = mock.method(console, 'error', () => {})

let db: Connection
before(async () => {
  db = new Database(':memory:')
  // Gives the other tables their current shape, so only those for tags have to be put back below.
  // Emptying tag_keyword_meta makes the jobs that run once due again. Foreign keys are off
  // meanwhile, as mail_tags refers to a missing tags_old and one row to a mail 99 that doesn't
  // exist.
  await bringUpToDate(db)
  // Tags as they were when one hung off a stored row and had no keywords yet.
  db.exec(`
    PRAGMA foreign_keys = OFF;
    DROP TABLE tag_keywords;
    DELETE FROM tag_keyword_meta;
    DROP TABLE tags;
    CREATE TABLE tags (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL UNIQUE,
      color_hex TEXT NOT NULL DEFAULT '000000');
    CREATE TABLE mail_tags (id INTEGER PRIMARY KEY AUTOINCREMENT, tag_id INTEGER NOT NULL REFERENCES tags_old(id),
      mail_pid INTEGER NOT NULL REFERENCES mails(pid), UNIQUE (tag_id, mail_pid));
    INSERT INTO tags (id, name, color_hex) VALUES (2, 'Work', '112233'), (5, 'work', '000000'), (6, 'Büro', '000000'),
      (7, 'label3', '000000'), (8, 'label4', 'ff0000'), (9, 'clients', '000000'), (10, 'Snoozed', '000000'),
      (11, 'New', '000000'), (12, 'Flagged', '000000');
    INSERT INTO mail_accounts (id, email_address) VALUES (1, 'me@gmail.com');
    INSERT INTO mail_account_credentials (mail_account_id, provider) VALUES (1, 'gmail');
    INSERT INTO mailboxes (id, path, mail_account_id) VALUES
      ('1-Clients', 'Clients', 1), ('1-INBOX', 'INBOX', 1), ('1-S', 'Snoozed', 1), ('1-G', '[Gmail]/All Mail', 1);
    INSERT INTO mails (pid, uid, mail_account_id, mailbox_id, message_id) VALUES
      (1, 1, 1, '1-INBOX', 'one@x'), (2, 2, 1, '1-INBOX', 'd41d8cd98f00b204e9800998ecf8427e');
    INSERT INTO mail_tags (tag_id, mail_pid) VALUES (2, 1), (5, 1), (6, 1), (6, 2), (6, 99);
    INSERT INTO threads (thread_id, created_at, mail_account_id) VALUES ('t', 0, 1);
    INSERT INTO thread_events (thread_id, event_type, occurred_at, tag_id, data) VALUES
      ('t', 'tag_renamed', 0, 11, '{"old_name":"Old"}'), ('t', 'tag_renamed', 0, 11, '{"old_name":"Work"}');
    INSERT INTO automation_rules (id, name, conditions_json, actions_json, created_at, updated_at) VALUES ('r', '',
      '[{"field":"tag","operator":"not_is","value":["5","6"]}]', '[{"type":"add_tag","value":5}]', 0, 0);
    INSERT INTO saved_searches (id, name, criteria_json, created_at, updated_at) VALUES
      ('s', '', '{"matchMode":"ALL","conditions":[{"field":"tag","value":"5"},{"field":"size","value":5}]}', 0, 0);
    PRAGMA foreign_keys = ON;
  `)
  setUpSchema(db, { encrypted: false })
})

const rows = (sql: string) => db.prepare(sql).raw().all() as unknown[][]

test('tags hang off messages, and their names differ in more than case', () => {
  // Tags 2 and 5 differ only in case, so their assignments to mail 1 end up as one on tag 2. Of
  // tag 6 only mail 1 stays: mail 2's message id gives no identity, and there is no mail 99.
  assert.deepEqual(rows('SELECT tag_id, identity FROM mail_tag_metadata ORDER BY tag_id'), [
    [2, 'one@x'],
    [6, 'one@x'],
  ])
  // The old table took both 'Work' and 'work', so this error comes from the new definition.
  assert.throws(() => db.exec(`INSERT INTO tags (name) VALUES ('WORK')`), /UNIQUE/)
  assert.deepEqual(
    rows(`SELECT name FROM sqlite_schema WHERE name LIKE 'mail_tags%' OR name LIKE 'tags_%'`),
    [],
  )
  assert.deepEqual(rows('PRAGMA foreign_key_check'), [])
})

test('rules and smart folders go on with the tag that took over the mails of theirs', () => {
  assert.deepEqual(rows('SELECT conditions_json, actions_json FROM automation_rules'), [
    ['[{"field":"tag","operator":"not_is","value":["2","6"]}]', '[{"type":"add_tag","value":2}]'],
  ])
  // Only values of the field 'tag' are tag ids: the size 5 stays, while tag 5 becomes 2 and is
  // still a string.
  assert.deepEqual(rows('SELECT criteria_json FROM saved_searches'), [
    ['{"matchMode":"ALL","conditions":[{"field":"tag","value":"2"},{"field":"size","value":5}]}'],
  ])
})

test('every tag gets its keywords and labels', () => {
  const keywords = rows(`
    SELECT tag_id, kind, value, is_primary, origin FROM tag_keywords ORDER BY tag_id, kind, is_primary DESC
  `)
  // Tag 11 has no keyword for its old name 'Work', which tag 2 bears. Tag 10 gets no label from
  // the mailbox 'Snoozed', and tag 7 keeps '$label3' although it has a new name.
  assert.deepEqual(keywords, [
    [2, 'keyword', '$Work', 1, 'legacy'],
    [6, 'keyword', 'B=c3=bcro', 1, 'app'],
    [7, 'keyword', '$label3', 1, 'legacy'],
    [8, 'keyword', '$label4', 1, 'legacy'],
    [9, 'keyword', '$clients', 1, 'legacy'],
    [9, 'label', 'Clients', 1, 'gmail-label'],
    // "$Snoozed" and "$Flagged" mean something else to servers; the mails may carry them all the same.
    [10, 'keyword', 'Snoozed', 1, 'app'],
    [10, 'keyword', '$Snoozed', 0, 'legacy'],
    [11, 'keyword', '$New', 1, 'legacy'],
    [11, 'keyword', '$Old', 0, 'rename'],
    [12, 'keyword', 'Flagged_1', 1, 'app'],
    [12, 'keyword', '$Flagged', 0, 'legacy'],
  ])
})

test("Thunderbird's built-in tags get their names, unless the user chose a colour", () => {
  assert.deepEqual(rows('SELECT name, color_hex FROM tags WHERE id IN (7, 8)'), [
    ['Personal', '009900'],
    ['label4', 'ff0000'],
  ])
})

test('a label that was only the folder of snoozed mails takes its tag along', () => {
  // Without its marker the job is due again. The origin 'gmail-label' on the primary keyword says
  // that the label made the tag, and the mail has no flag with that keyword, so assignment, label
  // and tag go in turn.
  db.exec(`
    DELETE FROM tag_keyword_meta WHERE key = 'snoozed_folder_label_v1';
    DELETE FROM tag_keywords WHERE tag_id = 10;
    INSERT INTO tag_keywords (kind, value, tag_id, is_primary, origin) VALUES
      ('keyword', 'Snoozed', 10, 1, 'gmail-label'), ('label', 'Snoozed', 10, 1, 'gmail-label');
    INSERT INTO mail_tag_metadata (tag_id, mail_account_id, identity, label_seen) VALUES (10, 1, 'one@x', 1);
  `)
  setUpSchema(db, { encrypted: false })
  assert.deepEqual(rows('SELECT * FROM tags WHERE id = 10'), [])
  // Covers every setup above, since the mock has collected calls from the start.
  assert.deepEqual(
    errors.mock.calls.map(call => call.arguments),
    [],
  )
})
