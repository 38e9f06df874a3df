/*
 * Fills the database with accounts, folders, mails, threads, tags, rules and contacts, mostly by
 * SQL that counts numbers up and derives the columns from them. Accounts and folders come first,
 * because the mails are spread over them; helper tables then hold the shared texts and the
 * numbered folders. Indexes and search triggers are away during the load and return before the
 * folder counts and the remaining tables are written. Apart from the dates, which end at the
 * present, the mails are the same for the same sizes.
 */
import { replaceAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { createTriggers, dropTriggers, rebuildIndex } from '#main/search/FTSService.ts'
import { mailsFTSConfig } from '#main/search/ftsIndexes.ts'
import { testRule } from '../rules.ts'
import { words } from './generatedMail.ts'
import { storeAccount } from './storedMails.ts'

const ACCOUNTS = 5
const YEARS_MS = 8 * 365 * 86_400_000
const TEXTS = 2_000
const TEXT_WORDS = [20, 40, 60, 80, 150, 400]

export interface MailboxSize {
  /**
   * Must be more than 25, the folders that the accounts bring along, because the project folders
   * make up the difference.
   */
  mails: number
  /** Of all five accounts. */
  folders: number
  tags: number
  rules: number
  contacts: number
}

/**
 * Opens a statement with the numbers 1 to `count`. The first row comes without a condition, so a
 * count of 0 still gives one.
 */
const upTo = (count: number) =>
  `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${count})`

/**
 * Fills the open database with a mailbox that was used for eight years. Half of the mails lie in the inbox
 * "1-INBOX", the newest on top; one in twenty is unread. One statement for each table: 300,000 mails take less
 * than a minute.
 */
export function storeWholeMailbox({ mails, folders, tags, rules, contacts }: MailboxSize): void {
  for (let id = 1; id <= ACCOUNTS; id++) storeAccount(id)
  // No generated subject contains "nowhere", so the rules are there to be checked but move none of
  // these mails.
  const nowhere = (number: number) =>
    testRule([['subject', 'contains', `nowhere ${number}`]], [['move_to_mailbox', '1-Archive']])
  replaceAutomationRules(Array.from({ length: rules }, (_, number) => nowhere(number)))

  const indexes = db
    .prepare(`SELECT name, sql FROM sqlite_master WHERE type = 'index' AND tbl_name = 'mails' AND sql <> ''`)
    .all() as { name: string; sql: string }[]
  // With the journal in memory and no syncing, a process that dies midway can leave the file
  // corrupt. A negative cache size counts in KiB, here about 1 GB.
  db.pragma('journal_mode = MEMORY')
  db.pragma('synchronous = OFF')
  db.pragma('cache_size = -1000000')
  db.pragma('temp_store = MEMORY')
  db.pragma('threads = 2')
  for (const { name } of indexes) db.exec(`DROP INDEX ${name}`)
  dropTriggers(db, mailsFTSConfig)
  // Lets the SQL below call the word generator. Subjects use the seeds 1 to 2,000 and texts those
  // above, so the two differ.
  db.function('subject_of', number => words(Number(number), 4).trim())
  // Most mails hold some letter that is not ASCII.
  db.function(
    'text_of',
    number => `${words(TEXTS + Number(number), TEXT_WORDS[Number(number) % TEXT_WORDS.length]!)}Grüße`,
  )
  // The texts are made once and shared by the mails. Places are numbered from 0 without gaps, so
  // that a remainder finds one; `IS 'sent'` gives 0 instead of null for folders without a special
  // use.
  db.exec(`
    ${upTo(folders - 5 * ACCOUNTS)}
    INSERT INTO mailboxes (id, path, name, delimiter, parent_path, parents, mail_account_id, server_confirmed, order_number)
    SELECT account || '-' || path, path, name, '/', parent, json_array(parent), account, 1, n FROM (
      SELECT n, 1 + n % ${ACCOUNTS} AS account, 'Archive' AS parent, 'Project ' || n AS name, 'Archive/Project ' || n AS path
      FROM numbers);

    CREATE TEMP TABLE texts (id INTEGER PRIMARY KEY, subject, text);
    ${upTo(TEXTS)}
    INSERT INTO texts SELECT n, subject_of(n), text_of(n) FROM numbers;

    CREATE TEMP TABLE places (n INTEGER PRIMARY KEY, id, account, is_sent);
    INSERT INTO places SELECT row_number() OVER (ORDER BY id) - 1, id, mail_account_id, special_use IS 'sent'
    FROM mailboxes WHERE id <> '1-INBOX';
  `)
  // A piece of SQL, not a value: it is worked out per row from `n`, so address and display name
  // belong to the same person.
  const person = `'person' || (n * 31 % ${contacts}) || '@example.org'`
  // Odd numbers go to the inbox, even ones take turns through the other folders. Mail 21 is in the
  // inbox and unread, as 21 % 20 is 1; mail 103 is flagged red. Inbox mails 5 and 7 share thread
  // "1:1". With 300,000 mails the dates lie about 14 minutes apart. `CROSS JOIN` makes SQLite keep
  // the order of the tables, so the text is looked up for each mail.
  db.exec(`
    ${upTo(mails)}, placed AS (
      SELECT numbers.n, id AS place, account, is_sent,
        account || ':' || id || ':' || (numbers.n / ${2 * folders} / 2) AS thread
      FROM numbers CROSS JOIN places ON places.n = numbers.n / 2 % ${folders - 1} WHERE numbers.n % 2 = 0
      UNION ALL SELECT n, '1-INBOX', 1, 0, '1:' || (n / 4) FROM numbers WHERE n % 2
    ), named AS (
      SELECT *, json_array(json_object('name', 'Person ' || (n * 31 % ${contacts}), 'address', ${person})) AS other,
        json_array(json_object('name', 'Me', 'address', 'me' || account || '@example.org')) AS me
      FROM placed
    )
    INSERT INTO mails (pid, uid, uid_validity, id, message_id, mailbox_id, mail_account_id, thread_id, date, subject, mail_from, mail_to,
      sender_email, first_recipient_email, flags, flag_color, mail_preview, size, is_contact_synced, bounce_checked, auth_checked,
      body_search_text, mail_body)
    SELECT n, n, 1, n, n || '@example.org', place, account, thread, ${Date.now()} - CAST((${mails} - n) * ${YEARS_MS / mails} AS INTEGER),
      subject || ' ' || n, iif(is_sent, me, other), iif(is_sent, other, me),
      iif(is_sent, 'me' || account || '@example.org', ${person}), iif(is_sent, ${person}, 'me' || account || '@example.org'),
      CASE WHEN n % 20 = 1 THEN '[]' WHEN n % 100 = 3 THEN '["seen","flagged"]' ELSE '["seen"]' END,
      iif(n % 100 = 3, 'red', NULL), substr(text, 1, 200), length(text) * 2, 1, 1, 1,
      text, '<p>' || replace(text, char(10), '</p><p>') || '</p>'
    FROM named CROSS JOIN texts ON texts.id = 1 + n * 7919 % ${TEXTS} ORDER BY n;
  `)
  // Derived from the stored mails, so the counts agree with them.
  db.exec(`
    INSERT INTO threads (thread_id, mail_account_id, number_of_mails, created_at)
    SELECT thread_id, mail_account_id, count(*), max(date) FROM mails GROUP BY thread_id;
    INSERT INTO thread_messages (thread_id, mail_pid, sort_order) SELECT thread_id, pid, 0 FROM mails ORDER BY thread_id, pid;
  `)
  // Back before the counts below, which look for mails by folder.
  for (const { sql } of indexes) db.exec(sql)
  // Written in one go, the index needs no merging.
  const holdInMemory = (bytes: number) =>
    db.exec(`INSERT INTO mails_fts (mails_fts, rank) VALUES ('hashsize', ${bytes})`)
  // Must precede the rebuild to have an effect; afterwards the value returns to the FTS5 default
  // of 1 MiB.
  holdInMemory(200_000_000)
  rebuildIndex(db, mailsFTSConfig)
  holdInMemory(1_048_576)
  createTriggers(db, mailsFTSConfig)
  // Counts come from the mails themselves. Mail 7 gets a file of 20,007 bytes; with 5 tags, mail
  // 30 gets tag 4. Contacts start at 1 but persons at 0, hence the `n - 1`, which ties each
  // contact to the addresses in the mails.
  db.exec(`
    UPDATE mailboxes SET amount_messages = (SELECT count(*) FROM mails WHERE mailbox_id = mailboxes.id),
      amount_unseen = (SELECT count(*) FROM mails WHERE mailbox_id = mailboxes.id AND is_seen = 0);
    INSERT INTO attachments (mail_pid, filename, size, mime_type)
    SELECT pid, 'Report ' || pid || '.pdf', 20000 + pid, 'application/pdf' FROM mails WHERE pid % 20 = 7;
    ${upTo(tags)} INSERT INTO tags (id, name, color_hex) SELECT n, 'Tag ' || n, 'aa3311' FROM numbers;
    INSERT INTO mail_tag_metadata (tag_id, mail_account_id, identity)
    SELECT 1 + pid / 10 % ${tags}, mail_account_id, message_id FROM mails WHERE pid % 10 = 0;
    ${upTo(contacts)} INSERT INTO contacts (id, name, company) SELECT n, 'Person ' || (n - 1), 'Firm ' || (n / 3) FROM numbers;
    ${upTo(contacts)} INSERT INTO contact_emails (contact_id, email, is_primary)
    SELECT n, 'person' || (n - 1) || '@example.org', 1 FROM numbers;
  `)
  db.exec('DROP TABLE texts; DROP TABLE places')
  db.pragma('journal_mode = WAL')
}
