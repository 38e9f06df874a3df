/*
 * Checks that absolute paths in the database are pointed at the same files below the current
 * profile. Each test gets a new profile folder and an in-memory database with just the tables and
 * columns that the rebase reads. Files are really created in the folder, because a path is changed
 * only if its target exists there. The tests then compare the stored paths and the number of
 * changed rows.
 */
import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { createTestProfile, type TestProfile } from '#test/profile.ts'
import { type Connection, openConnection } from '../connection.ts'
import { rebaseStorePaths } from './StorePathRebase.ts'

const OLD = 'C:\\Users\\ada\\AppData\\Pendravell'

let profile: TestProfile
let conn: Connection

beforeEach(() => {
  profile = createTestProfile()
  conn = openConnection(':memory:', null)
  conn.exec(`
    CREATE TABLE attachments (id INTEGER PRIMARY KEY, cached_path, filepath, draft_local);
    CREATE TABLE contacts (id INTEGER PRIMARY KEY, profile_image);
    CREATE TABLE outbox (id INTEGER PRIMARY KEY, attachments_json)`)
})

afterEach(() => profile.remove())

function storeFile(name: string): string {
  const path = join(profile.folder, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, '')
  return path
}

function cachedPathAfterRebase(path: string): string {
  // Replacing row 1 keeps the table at a single row, so the query below reads back this very path.
  conn.prepare('INSERT OR REPLACE INTO attachments (id, cached_path) VALUES (1, ?)').run(path)
  rebaseStorePaths(conn, profile.folder)
  return conn.prepare('SELECT cached_path FROM attachments').pluck().get() as string
}

test('paths of another profile point at the same files of this one, if they are there', () => {
  const here = storeFile('attachment_cache/12/a.pdf')
  storeFile('attachment_cache/1/2/3/deep.pdf')
  // Both separators are understood on every system. In the second path the store's name occurs
  // twice, and what follows the last one counts, which leaves 12/a.pdf.
  const moved = [
    `${OLD}\\attachment_cache\\12\\a.pdf`,
    '/home/ada/attachment_cache/x/attachment_cache/12/a.pdf',
  ]
  for (const path of moved) assert.equal(cachedPathAfterRebase(path), here)
  // Each stays for a reason of its own: the file is missing, the folder's name differs in case,
  // the path names a directory, four parts lie below the store where three are allowed, the parts
  // include a step upwards, or the path is already inside this profile.
  const kept = [
    `${OLD}\\attachment_cache\\12\\gone.pdf`,
    `${OLD}\\Attachment_Cache\\12\\a.pdf`,
    '/old/attachment_cache/12',
    '/old/attachment_cache/1/2/3/deep.pdf',
    '/old/attachment_cache/../attachment_cache/12/../12/a.pdf',
    join(profile.folder, 'attachment_cache/99/gone.pdf'),
  ]
  for (const path of kept) assert.equal(cachedPathAfterRebase(path), path)
})

test('every store is rebased in one go, and entries of the outbox keep what else they hold', () => {
  const draft = storeFile('draft_attachments/7/draft.txt')
  const sent = storeFile('outbox_attachments/7/sent.txt')
  const photo = storeFile('profile_images/7.png')
  // The first entry names no store and must come back untouched; the second gets a new path but
  // keeps its name and size.
  const entries = [
    { path: '/gone', cid: 1 },
    { name: 'x', path: '/old/outbox_attachments/7/sent.txt', size: 3 },
  ]
  // Both rows name the same existing file, but only the first has draft_local set, so the second
  // must keep its old path.
  conn
    .prepare('INSERT INTO attachments VALUES (1, NULL, ?, 1), (2, NULL, ?, 0)')
    .run('/old/draft_attachments/7/draft.txt', '/old/draft_attachments/7/draft.txt')
  conn.prepare('INSERT INTO contacts VALUES (1, ?)').run('/old/profile_images/7.png')
  conn.prepare('INSERT INTO outbox VALUES (1, ?), (2, ?)').run(JSON.stringify(entries), 'no list')

  // One draft, one photo and one outbox row. The count is of rows, and the outbox row without a
  // list adds nothing.
  assert.equal(rebaseStorePaths(conn, profile.folder), 3)
  assert.deepEqual(conn.prepare('SELECT filepath FROM attachments').pluck().all(), [
    draft,
    '/old/draft_attachments/7/draft.txt',
  ])
  assert.equal(conn.prepare('SELECT profile_image FROM contacts').pluck().get(), photo)
  const stored = conn.prepare('SELECT attachments_json FROM outbox WHERE id = 1').pluck().get() as string
  assert.equal(stored, JSON.stringify([entries[0], { name: 'x', path: sent, size: 3 }]))
  // Every path that could be changed now lies inside the profile, so a second run finds nothing to
  // do.
  assert.equal(rebaseStorePaths(conn, profile.folder), 0)
})

test('a database from before a store is rebased for the others', () => {
  // Without the outbox table and the draft_local column three of the stores are skipped, and the
  // photo must still be rebased.
  conn.exec('DROP TABLE outbox; ALTER TABLE attachments DROP COLUMN draft_local')
  const photo = storeFile('profile_images/7.png')
  conn.prepare('INSERT INTO contacts VALUES (1, ?)').run('/old/profile_images/7.png')
  assert.equal(rebaseStorePaths(conn, profile.folder), 1)
  assert.equal(conn.prepare('SELECT profile_image FROM contacts').pluck().get(), photo)
})
