/*
 * Inserts sparse rows into a test database and builds records from what a read gives back, so that
 * the defaults of the columns and the conversions of the records are checked together. `stored`
 * stands between the two: it writes the given values and returns the complete row for a factory or
 * constructor. The tests share one database, and their rows stay in it from test to test. Joined
 * columns and changed values are spread over a stored row.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase, type TestDatabase } from '#test/database.ts'
import { Contact } from './records/Contact.ts'
import { Integration } from './records/Integration.ts'
import { Mail } from './records/Mail.ts'
import { MailAccount } from './records/MailAccount.ts'
import { MailAccountCredentials, starttlsFromRow } from './records/MailAccountCredentials.ts'
import { Mailbox } from './records/Mailbox.ts'
import { Signature } from './records/Signature.ts'
import { Snippet } from './records/Snippet.ts'
import { Template } from './records/Template.ts'
import { ThreadEvent } from './records/ThreadEvent.ts'

/**
 * `stored` writes through the shared `db`, so it belongs inside a test, after `before` has run;
 * this handle serves to close the database at the end.
 */
let database: TestDatabase
before(() => {
  database = openTestDatabase()
})
after(() => database.close())

/** Inserts a row and returns it as the app's readers get it. */
function stored(table: string, values: Record<string, unknown>): object {
  const names = Object.keys(values)
  // Each key serves as column name and as named parameter: `{ name: 'Ann' }` gives `(name) VALUES
  // (:name)`. Columns left out take the defaults of the table.
  const insert = `INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map(name => `:${name}`).join(', ')})`
  const { lastInsertRowid } = db.prepare(insert).run(values)
  // Read by rowid because the key differs by table: `mailboxes` has a text `id`, `mails` a `pid`.
  return db.prepare(`SELECT * FROM ${table} WHERE rowid = ?`).get(lastInsertRowid) as object
}

test('records build from the rows of a new database', () => {
  const account = MailAccount.fromDbRow(
    stored('mail_accounts', { name: 'Ann', email_address: 'ann@example.org' }),
  )
  assert.deepEqual(
    [account.account_type, account.isLocal, account.autocrypt_prefer_encrypt],
    ['imap', false, 'nopreference'],
  )

  const mailbox = Mailbox.fromDatabase(
    stored('mailboxes', {
      id: '1-[2024]',
      path: '[2024]',
      name: '[2024]',
      flags: '["\\\\HasNoChildren"]',
      special_use: '\\Junk',
      mail_account_id: account.id,
    }),
  )
  // The name reads as a JSON array and must stay text, while `\Junk` loses its backslash and
  // capital.
  assert.deepEqual([mailbox.id, mailbox.name, mailbox.specialUse], [`${account.id}-[2024]`, '[2024]', 'junk'])
  assert.deepEqual(
    [mailbox.notifications_enabled, mailbox.server_confirmed, mailbox.special_use_override],
    [0, 0, 0],
  )

  const mail = new Mail(
    stored('mails', {
      subject: '[1, 2]',
      date: 1_700_000_000_000,
      mail_from: '[{"name":"Eve","address":"eve@example.org"}]',
      mail_to: '[{"broken',
      flags: '["seen"]',
      message_id: 'a@example.org',
      mail_body: '__ZV_METADATA__',
      mailbox_id: mailbox.id,
      mail_account_id: account.id,
    }),
  )
  // `[1, 2]` would parse as JSON, but the subject is taken unchanged. The cut-off JSON in
  // `mail_to` becomes an empty list instead of an error.
  assert.deepEqual([mail.subject, mail.mail_from[0]?.name, mail.mail_to], ['[1, 2]', 'Eve', []])
  assert.deepEqual([mail.date.getTime(), mail.isSeen, mail.bodyState], [1_700_000_000_000, true, 'pending'])
  // Null means that no verdict on a signature is stored; a 0 would give false.
  assert.deepEqual([mail.is_bounce, mail.pgp_signature_valid, mail.amount_attachments], [false, null, 0])
})

test('a side without implicit TLS and without a stored choice takes STARTTLS', () => {
  const row = stored('mail_account_credentials', {
    mail_account_id: 1,
    incoming_secure: 1,
    outgoing_secure: 0,
    bridge_cert_pinned_at: 0,
  })
  const credentials = MailAccountCredentials.fromDbRow(row)
  const starttls = (['incoming', 'outgoing'] as const).map(side => starttlsFromRow(credentials, side))
  assert.deepEqual([starttls, credentials.bridge_cert_pinned_at], [[false, true], undefined])
  // A stored 0 is a choice and must win over the default.
  const chosen = MailAccountCredentials.fromDbRow({ ...row, outgoing_starttls: 0 })
  assert.equal(starttlsFromRow(chosen, 'outgoing'), false)
})

test('the small records take the defaults of their rows', () => {
  assert.equal(
    Signature.fromDbRow(stored('signatures', { name: 'Work', content_html: null })).content_html,
    '',
  )
  const snippet = Snippet.fromDbRow(
    stored('snippets', { name: 'Hi', trigger_keyword: '//hi ', created_at: 1, updated_at: 1 }),
  )
  assert.deepEqual([snippet.trigger_keyword, snippet.is_favorite, snippet.order_number], ['hi', false, 0])
  assert.equal(
    Template.fromDbRow(stored('templates', { name: 'T', created_at: 1, updated_at: 1 })).is_favorite,
    false,
  )
  const integration = Integration.fromDbRow(
    stored('conferencing_integrations', {
      provider: 'zoom',
      display_name: 'Ann',
      created_at: 1,
      updated_at: 1,
    }),
  )
  // Strict comparison tells 0 from false: this flag stays a number, whereas `is_favorite` above is
  // a boolean.
  assert.deepEqual([integration.is_provider_default, integration.oauth_access_token], [0, null])
  const event = ThreadEvent.fromDB({
    id: 1,
    thread_id: '1:a@b',
    event_type: 'moved',
    occurred_at: 1,
    actor: null,
    data: null,
  })
  assert.deepEqual([event.actor, event.data, event.mail_pid], ['user', undefined, null])
})

test('a contact lists its primary address first and survives damaged columns', () => {
  const row = stored('contacts', { name: 'Ann', preferences_json: '[1]' })
  const emails = [
    { id: 3, email: 'second@example.org', type: 'home', is_primary: 0 },
    { id: 7, email: 'first@example.org', type: 'work', is_primary: 1, sent_count: 2 },
    { id: 8, email: '', is_primary: 0 },
  ]
  const links = [
    { kind: 'website', value: 'example.org' },
    { kind: 'unknown', value: 'x' },
    { kind: 'github', value: ' ' },
  ]
  const contact = new Contact({
    ...row,
    contact_emails_json: JSON.stringify(emails),
    contact_links_json: links,
  })
  // Id 7 comes before id 3 because being primary sorts ahead of the id. Id 8 has no address and is
  // dropped, and the unlisted type `home` turns into `other`.
  assert.deepEqual(
    contact.emails.map(entry => [entry.email, entry.type]),
    [
      ['first@example.org', 'work'],
      ['second@example.org', 'other'],
    ],
  )
  assert.deepEqual([contact.primary_email, contact.preferences], ['first@example.org', {}])
  assert.deepEqual(contact.links, [{ kind: 'website', value: 'example.org' }])
  // `company_id` as text gives null, since `idOf` takes numbers and bigints. Without a readable
  // address, `email` ends as an empty text.
  const damaged = new Contact({ ...row, contact_emails_json: '[{', contact_links_json: '{', company_id: '5' })
  assert.deepEqual([damaged.emails, damaged.links, damaged.email, damaged.company_id], [[], [], '', null])
})
