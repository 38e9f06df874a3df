/*
 * Checks the flagged-deletion records against in-memory databases: how they are counted, how they
 * vanish with their account, and which ones a server search may remove.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import Database from 'better-sqlite3-multiple-ciphers'
import { setupImapFlaggedDeletionsTable } from '#main/schema/tables/serverWork.ts'
import {
  countFlaggedDeletionsInMailbox,
  flaggedDeletionUids,
  pruneFlaggedDeletions,
  recordFlaggedDeletions,
} from './FlaggedDeletions.ts'

test('records are counted over all generations of a folder and go with their account', () => {
  const db = new Database(':memory:')
  assert.equal(countFlaggedDeletionsInMailbox(db, 1, 'INBOX'), 0, 'without the table')

  db.exec('CREATE TABLE mail_accounts (id INTEGER PRIMARY KEY); INSERT INTO mail_accounts VALUES (1), (2)')
  setupImapFlaggedDeletionsTable(db)
  // The values are account, folder, generation, uid and creation time.
  db.exec(`
    INSERT INTO imap_flagged_deletions VALUES
      (1, 'INBOX', 7, 5, 0), (1, 'INBOX', 8, 5, 0), (1, 'Work', 7, 5, 0), (2, 'INBOX', 7, 5, 0)
  `)
  assert.equal(countFlaggedDeletionsInMailbox(db, 1, 'INBOX'), 2)

  // Nothing deletes the records by hand: the table's tie to the account has to do it.
  db.exec('DELETE FROM mail_accounts WHERE id = 1')
  assert.equal(countFlaggedDeletionsInMailbox(db, 1, 'INBOX'), 0)
  assert.equal(countFlaggedDeletionsInMailbox(db, 2, 'INBOX'), 1)
  db.close()
})

test('a search of the server disproves only the records of its generation that are older than it', () => {
  const db = new Database(':memory:')
  db.exec('CREATE TABLE mail_accounts (id INTEGER PRIMARY KEY); INSERT INTO mail_accounts VALUES (1)')
  setupImapFlaggedDeletionsTable(db)
  recordFlaggedDeletions(db, 1, 'INBOX', 7, [1, 2, 3], 100)
  recordFlaggedDeletions(db, 1, 'INBOX', 7, [3], 200)
  recordFlaggedDeletions(db, 1, 'INBOX', 8, [2], 100)
  recordFlaggedDeletions(db, 1, 'INBOX', 0, [9], 100)

  // Uid 1 is still present, and uid 3 was recorded again at 200, which isn't before the search's
  // start at 200. Only uid 2 goes.
  assert.deepEqual(pruneFlaggedDeletions(db, 1, 'INBOX', 7, [1], 200), [2])
  assert.deepEqual(flaggedDeletionUids(db, 1, 'INBOX', 7), new Set([1, 3]))
  // Uids 1 and 3 of generation 7 plus uid 2 of generation 8; uid 9 was never stored, as generation
  // 0 is refused.
  assert.equal(countFlaggedDeletionsInMailbox(db, 1, 'INBOX'), 3)
  db.close()
})
