/*
 * Applies the user's encryption choice to a database that is already open, through the main
 * connection and the worker pool. Each test begins with the plain file of a very first start. The
 * choice either replaces it with an encrypted file or, under the circumstances listed in `KEPT`,
 * leaves the same connection and file in place.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { createTestProfile, type TestProfile, useTestSecureStorage } from '#test/profile.ts'
import { openConnection } from '../connection.ts'
import { isPlaintextSqliteFile } from '../databaseFile.ts'
import { dbAsync, shutdownDBWorker } from '../dbWorkerPool.ts'
import {
  closeDB,
  db,
  initDB,
  isDatabaseOpenedEncrypted,
  isDatabaseProtectedAtRest,
  provideSchemaSetUp,
} from '../sqliteDatabase.ts'
import { endStartupDbWindow } from '../startupWindow.ts'
import { isSyncActive, setSyncActive } from '../upkeep/walCheckpoints.ts'
import { forgetDatabaseKey, getSetupEncryptionKeyForDisplay } from './databaseKey.ts'
import { applyDatabaseEncryptionChoice } from './encryptionChoice.ts'

let profile: TestProfile
let path: string

/** The very first start, up to the questions of the set-up. */
beforeEach(() => {
  profile = createTestProfile()
  path = join(profile.folder, 'mails')
  // Has to be provided before `initDB` opens the file.
  provideSchemaSetUp(conn => {
    conn.exec('CREATE TABLE IF NOT EXISTS mails (pid); CREATE TABLE IF NOT EXISTS contacts (name)')
  })
  initDB()
  endStartupDbWindow()
})

// The worker and the main connection let go of the file before its folder is removed.
afterEach(async () => {
  await shutdownDBWorker()
  closeDB()
  forgetDatabaseKey()
  profile.remove()
})

test('the answer of the first run encrypts the database with the recovery key that the set-up showed', async () => {
  const shown = getSetupEncryptionKeyForDisplay()!
  assert.equal(getSetupEncryptionKeyForDisplay(), shown)
  // Puts the worker pool to use on the plain file, so that the later insert shows it has moved to
  // the encrypted one.
  await dbAsync.get('SELECT 1')
  profile.settings.set('appSettings.hasCompletedFirstRun', true)
  // Two answers at once must still end with one database under the key that was shown.
  await Promise.all([applyDatabaseEncryptionChoice(true), applyDatabaseEncryptionChoice(true)])

  assert.equal(isDatabaseOpenedEncrypted(), true)
  assert.equal(isDatabaseProtectedAtRest(), true)
  assert.equal(getSetupEncryptionKeyForDisplay(), shown)
  // SQLite's own `lower` changes ASCII letters only, so the 'ä' shows that the worker's connection
  // has the added function.
  await dbAsync.run('INSERT INTO contacts VALUES (zv_lower(?))', ['ÄRZTEHAUS'])
  assert.deepEqual(db.prepare('SELECT name FROM contacts').all(), [{ name: 'ärztehaus' }])
  const other = openConnection(path, shown)
  assert.deepEqual(other.prepare('SELECT name FROM contacts').all(), [{ name: 'ärztehaus' }])
  other.close()
})

/**
 * The last element is the stored mode: still unset in the first two cases, settled as plain
 * without a keyring.
 */
const KEPT: [name: string, circumstances: () => void, active?: boolean][] = [
  ['holds a contact', () => db.exec(`INSERT INTO contacts VALUES ('Ada')`)],
  ['is being synchronised', () => setSyncActive(true)],
  ['cannot be protected by a keyring', () => useTestSecureStorage(false), false],
]

for (const [name, arrange, active] of KEPT) {
  test(`a database that ${name} is not replaced`, async () => {
    arrange()
    // `db` is a live binding, so the object is kept here to tell whether the database was
    // reopened.
    const before = db
    await applyDatabaseEncryptionChoice(true)
    // Reset before the assertions, so that a failing one does not leave the flag set for the next
    // test.
    if (isSyncActive()) setSyncActive(false)
    assert.equal(db, before)
    assert.ok(isPlaintextSqliteFile(path))
    assert.equal(profile.settings.get('dbEncryptionActive'), active)
  })
}
