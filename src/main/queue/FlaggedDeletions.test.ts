/*
 * Runs the flagged-deletion queries on an in-memory database, before and after their table exists,
 * and checks the uid clean-up on plain lists.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import Database from 'better-sqlite3-multiple-ciphers'
import { setupImapFlaggedDeletionsTable } from '#main/schema/tables/serverWork.ts'
import {
  accountHasFlaggedDeletions,
  clearFlaggedDeletionsForAccount,
  countFlaggedDeletionsInMailbox,
  normalizeUids,
} from './FlaggedDeletions.ts'

test('records are counted over all generations of a folder and go with their account', () => {
  const db = new Database(':memory:')
  // Must run before the table is set up: preparing the query throws here, and the catch turns that
  // into 0, or false below.
  assert.equal(countFlaggedDeletionsInMailbox(db, 1, 'INBOX'), 0, 'without the table')
  assert.equal(accountHasFlaggedDeletions(db, 1), false)

  db.exec('CREATE TABLE mail_accounts (id INTEGER PRIMARY KEY); INSERT INTO mail_accounts VALUES (1), (2)')
  setupImapFlaggedDeletionsTable(db)
  db.exec(`
    INSERT INTO imap_flagged_deletions VALUES
      (1, 'INBOX', 7, 5, 0), (1, 'INBOX', 8, 5, 0), (1, 'Work', 7, 5, 0), (2, 'INBOX', 7, 5, 0)
  `)
  // Two of the four rows match; the first two differ only in their third value, and 'Work' and
  // account 2 are left out.
  assert.equal(countFlaggedDeletionsInMailbox(db, 1, 'INBOX'), 2)

  clearFlaggedDeletionsForAccount(db, 1)
  assert.equal(accountHasFlaggedDeletions(db, 1), false)
  assert.equal(accountHasFlaggedDeletions(db, 2), true)
  db.close()
})

test('usable uids', () => {
  // '5' becomes the number 5 before duplicates are dropped, so it merges with the first entry; 0,
  // -2 and 3.5 are not positive integers.
  assert.deepEqual(normalizeUids([5, '5', 0, -2, 3.5, '7']), [5, 7])
  assert.deepEqual(normalizeUids(undefined), [])
})
