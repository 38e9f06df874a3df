/*
 * Fills a test database with one living and one deleted contact and checks that the directory's
 * JSON text parses to the living one alone, with its address nested inside.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase } from '#test/database.ts'
import { getRecipientDirectory } from './recipientDirectory.ts'

test('the directory lists the living contacts with their addresses', async t => {
  const database = openTestDatabase()
  t.after(() => database.close())
  db.exec(`
    INSERT INTO contacts (id, name, is_deleted) VALUES (1, 'Zoë', 0), (2, 'Gone', 1);
    INSERT INTO contact_emails (contact_id, email, sent_count) VALUES (1, 'zoe@example.org', 3), (2, 'gone@example.org', 0)`)
  // A deleted contact that got through would land in `others`, which must stay empty.
  const [
    {
      name,
      contact_emails_json: [address],
    },
    ...others
  ] = JSON.parse(await getRecipientDirectory())
  assert.deepEqual([name, address.email, address.sent_count, others], ['Zoë', 'zoe@example.org', 3, []])
})
