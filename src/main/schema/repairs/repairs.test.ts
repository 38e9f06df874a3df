/*
 * Checks what `setUpSchema` does to rows stored in older forms, on a database in memory. The
 * `before` hook brings the schema up to date, plants such rows and runs `setUpSchema` over them
 * once; the tests then compare what is left. They share `db` and that single run, so a new case
 * needs its rows in the hook.
 */
import assert from 'node:assert/strict'
import { after, before, mock, test } from 'node:test'
import Database from 'better-sqlite3-multiple-ciphers'
import type { Connection } from '#main/database/connection.ts'
import { settings } from '#main/foundation/settings.ts'
import { secureStorage } from '#platform/secureStorage.ts'
import { bringUpToDate } from '#test/processes/interruptedStarts.ts'
import { setUpSchema } from '../setUpSchema.ts'

mock.method(secureStorage, 'isAvailable', () => false)
for (const name of ['info', 'warn'] as const) mock.method(console, name, () => {})
/**
 * A failed step is logged and not thrown, so the calls are kept for the last test to look at.
 */
const errors = mock.method(console, 'error', () => {})

let db: Connection
before(async () => {
  db = new Database(':memory:')
  await bringUpToDate(db)
  const [account, mail, credentials] = [
    '(id, email_address, account_type)',
    '(pid, uid, mail_account_id, mailbox_id, message_id, flags, flag_color, date)',
    '(id, mail_account_id, provider, email_address, incoming_server, outgoing_server)',
  ]
  // The index has to go first, since credentials 3 and 9 both belong to account 1.
  db.exec(`
    INSERT INTO mail_accounts ${account} VALUES
      (1, 'me@example.test', 'imap'), (2, ' ', 'imap'), (3, NULL, NULL), (4, '', 'imap');
    DROP INDEX idx_mail_account_credentials_account;
    INSERT INTO mail_account_credentials ${credentials} VALUES
      (3, 1, 'old', NULL, NULL, NULL), (4, NULL, 'imap', NULL, 'mail.example.test', NULL),
      (9, 1, 'ProtonMail', NULL, 'LocalHost.', 'localhost'), (10, 3, ' Google ', NULL, NULL, NULL),
      (11, 5, 'custom', NULL, 'imap.googlemail.com.', 'localhost'),
      (12, 6, 'Microsoft', 'ann@hotmail.co.uk', NULL, NULL), (13, 7, 'microsoft', 'ann@firm.test', NULL, NULL);

    INSERT INTO mails ${mail} VALUES
      (1, 1, 1, 'in', 'a@x', '["flagged"]', 'Grey', '1970-01-02'),
      (2, 2, 1, 'in', 'b@x', '["seen"]', 'blue', 'yesterday'),
      (3, 3, 1, 'in', 'c@x', '["flagged","$mailflagbit0","$mailflagbit2"]', NULL, 3),
      (4, 4, 1, 'in', 'd@x', '["seen"]', 'blue', 4),
      (5, NULL, 4, 'local', 'e@x', '[]', 'red', 5),
      (6, 6, 2, 'in', 'f@x', '[]', NULL, 6),
      (11, 9, 1, 'in', 'copy-1@LOCAL', '[]', NULL, 7), (12, 9, 1, 'in', 'real@x__dup_uid9', '[]', NULL, 7),
      (13, 10, 1, 'in', 'twice@x', '[]', NULL, 7), (14, 10, 1, 'in', 'twice@x__dup_uid10', '[]', NULL, 7),
      (15, 11, 1, 'in', 'twice@x__dup_uid11', '[]', NULL, 7);
    INSERT INTO mails (pid, uid, uid_validity, mail_account_id, mailbox_id, message_id) VALUES
      (8, 12, 1, 1, 'in', 'copy-2@local'), (9, 12, 2, 1, 'in', 'another@x');
    INSERT INTO pending_actions (action_type, mail_account_id, payload, created_at)
      VALUES ('set_flag_color', 1, '{"mailPids":[4]}', 0);

    INSERT INTO tags (id, name) VALUES (1, 'Work'), (2, 'MailFlagBit1'), (3, 'mailflagbit3');
    INSERT INTO mail_tag_metadata (tag_id, mail_account_id, identity) VALUES (1, 1, 'copy-1@LOCAL'), (2, 1, 'a@x');
    INSERT INTO mail_note_metadata (mail_account_id, identity, note, updated_at) VALUES
      (1, 'copy-1@LOCAL', 'newer', '2025-02-01'), (1, 'real@x', 'older', '2025-01-01');
    INSERT INTO snoozed_mails (mail_pid, mail_account_id, original_mailbox_path, wake_at, created_at, identity)
      VALUES (11, 1, 'INBOX', 0, 0, 'copy-1@LOCAL');
  `)
  // `once` skips a repair whose marker is already 1, which would leave the planted rows as they
  // are.
  for (const marker of ['flaggedWithoutColorRepairVersion', 'uidDuplicateRowsRepairVersion']) {
    settings().delete(marker)
  }
  setUpSchema(db, { encrypted: false })
})
after(() => db.close())

const rows = (sql: string) => db.prepare(sql).raw().all() as unknown[][]

// Accounts 2, 3 and 4 have no usable address, but only 4 becomes local: its one mail has no uid,
// while account 2 holds a mail with uid 6.
test('accounts and credentials', () => {
  assert.deepEqual(rows('SELECT id, account_type FROM mail_accounts ORDER BY id'), [
    [1, 'imap'],
    [2, 'imap'],
    [3, null],
    [4, 'local'],
  ])
  // Row 3 gives way to row 9 of the same account. Row 11 becomes gmail by its server name and
  // keeps both servers; 12 and 13 differ only in the domain of their address.
  assert.deepEqual(
    rows('SELECT id, provider, incoming_server, outgoing_server FROM mail_account_credentials'),
    [
      [4, 'imap', 'mail.example.test', null],
      [9, 'ProtonMail', '127.0.0.1', '127.0.0.1'],
      [10, 'gmail', null, null],
      [11, 'gmail', 'imap.googlemail.com.', 'localhost'],
      [12, 'outlook', null, null],
      [13, 'microsoft365', null, null],
    ],
  )
  assert.throws(() => db.exec('INSERT INTO mail_account_credentials (mail_account_id) VALUES (1)'), /UNIQUE/)
})

// '1970-01-02' is one day after the epoch, 86,400,000 ms, while 'yesterday' cannot be read and
// stays. Mail 2 loses its colour for want of a flag; mail 4 keeps blue because a colour change for
// it is still pending.
test('dates and flag colours', () => {
  assert.deepEqual(rows('SELECT pid, date, flag_color FROM mails WHERE pid < 6'), [
    [1, 86_400_000, 'gray'],
    [2, 'yesterday', null],
    [3, 3, 'purple'],
    [4, 4, 'blue'],
    [5, 5, 'red'],
  ])
  assert.deepEqual(rows('SELECT name FROM tags ORDER BY id'), [['Work'], ['mailflagbit3']])
})

// Mails 8 and 9 share uid 12 under different uid validities, so both stay. Mail 11 gives way to
// 12, and its tag, note and snooze move to 'real@x', where the newer of the two notes wins. Mail
// 15 stays despite its suffix, being alone on uid 11.
test('mails stored twice, with what hangs off them', () => {
  assert.deepEqual(rows('SELECT pid FROM mails WHERE uid = 12'), [[8], [9]], 'another mail on the uid')
  assert.deepEqual(rows('SELECT pid FROM mails WHERE pid > 10'), [[12], [13], [15]])
  assert.deepEqual(rows('SELECT tag_id, identity FROM mail_tag_metadata'), [[1, 'real@x']])
  assert.deepEqual(rows('SELECT identity, note FROM mail_note_metadata'), [['real@x', 'newer']])
  assert.deepEqual(rows('SELECT mail_pid, identity FROM snoozed_mails'), [[12, 'real@x']])
})

test('no step failed', () => {
  assert.deepEqual(
    errors.mock.calls.map(call => call.arguments),
    [],
  )
})
