/*
 * Checks how the key of the database is chosen, created, read back and restored. The tests put
 * settings, a keyring state or a real database file in place, then ask `getOrCreateDatabaseKey` as
 * a start would. The opened key is held in a module variable as well as sealed in the settings, so
 * both have to be cleared between tests.
 */
import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { createTestProfile, type TestProfile, useTestSecureStorage } from '#test/profile.ts'
import { openConnection } from '../connection.ts'
import {
  forgetDatabaseKey,
  getDatabaseEncryptionKey,
  getOrCreateDatabaseKey,
  restoreDatabaseKeyState,
  snapshotDatabaseKeyState,
} from './databaseKey.ts'
import { adoptDatabaseFileKey, findDatabaseFileKey } from './foreignFileKey.ts'
import { isNewKeyNoticePending } from './localDataReset.ts'

let profile: TestProfile
let path: string

beforeEach(() => {
  profile = createTestProfile()
  path = join(profile.folder, 'mails')
})

// The held key outlives the profile and would answer for the next test. It is forgotten first,
// because that also writes to the settings.
afterEach(() => {
  forgetDatabaseKey()
  profile.remove()
})

/**
 * What is left out stays unset, except `secure`, which counts as true. An unset `setting` means
 * encryption is on, as only false switches it off.
 */
interface Circumstances {
  firstRunDone: boolean
  setting?: boolean
  secure?: boolean
  active?: boolean
}

/**
 * The last element is the mode expected in the settings afterwards. It is absent in the first row
 * because a pending first run leaves the mode open. In the last row the stored false wins over the
 * setting and the keyring.
 */
const MODES: [name: string, circumstances: Circumstances, isEncrypted: boolean, active?: boolean][] = [
  ['before the user was asked', { firstRunDone: false }, false],
  ['after the first run', { firstRunDone: true }, true, true],
  ['with encryption switched off', { firstRunDone: true, setting: false }, false, false],
  ['without a keyring', { firstRunDone: true, secure: false }, false, false],
  ['when it began without a keyring', { firstRunDone: true, active: false }, false, false],
]

for (const [name, { firstRunDone, setting, secure = true, active }, isEncrypted, storedMode] of MODES) {
  test(`a database is ${isEncrypted ? 'encrypted' : 'plain'} ${name}`, () => {
    useTestSecureStorage(secure)
    profile.settings.set('appSettings', {
      hasCompletedFirstRun: firstRunDone,
      security: { databaseEncryption: setting },
    })
    if (active !== undefined) profile.settings.set('dbEncryptionActive', active)
    const key = getOrCreateDatabaseKey()
    assert.equal(key !== null, isEncrypted)
    assert.equal(profile.settings.get('dbEncryptionActive'), storedMode)
    assert.equal(getDatabaseEncryptionKey(), key)
  })
}

/**
 * Only the first file is given up: it has the `mails` table but no row in it. One row counts as
 * user data, and a file without `mails` counts as another program's.
 */
const PLAIN_FILES: [name: string, sql: string, isKept: boolean][] = [
  ['The empty file of the very first start', 'CREATE TABLE mails (pid)', false],
  ['A file with mails', 'CREATE TABLE mails (pid); INSERT INTO mails VALUES (1)', true],
  ['A file of another program', 'CREATE TABLE places (url)', true],
]

for (const [name, sql, isKept] of PLAIN_FILES) {
  test(`${name} ${isKept ? 'stays plain' : 'makes way'} when a start finds the user's answer not applied`, () => {
    profile.settings.set('appSettings.hasCompletedFirstRun', true)
    openConnection(path, null).exec(sql).close()
    assert.equal(getOrCreateDatabaseKey() === null, isKept)
    // A new key is stored at this point but no new file created, so the path is empty when the old
    // file made way.
    assert.equal(existsSync(path), isKept)
    assert.equal(isNewKeyNoticePending(), !isKept)
  })
}

test('a stored key that does not open stops the start and stays stored', () => {
  // These bytes lack the mark of a readable envelope, so they go to the secure storage, which
  // cannot open them.
  profile.settings.set('encryptedDbKey', Buffer.from('of another keyring').toString('base64'))
  assert.throws(getOrCreateDatabaseKey, /^Error: Failed to decrypt database encryption key\..* does not open/)
  assert.equal(getDatabaseEncryptionKey(), null)
  // The sealed key has to stay, as it may open again once its keyring is back.
  assert.ok(profile.settings.get('encryptedDbKey'))
})

test('a database from elsewhere opens with the first key that fits, and a failed restore goes back', () => {
  const [ours, theirs] = ['a'.repeat(64), 'b'.repeat(64)]
  // An undefined `storedKey` makes the restore delete the setting instead of writing a value.
  const before = { storedKey: undefined, activeFlag: false, cachedKey: null }
  restoreDatabaseKeyState(before)
  openConnection(path, theirs).exec('CREATE TABLE mails (pid)').close()
  // Our key does not fit, and the null and the malformed text are passed over without an error.
  assert.equal(findDatabaseFileKey(path, [ours, null, 'no key']), null)
  // The key is given in capitals and comes back in lower case.
  const fileKey = findDatabaseFileKey(path, [ours, theirs.toUpperCase()])
  assert.deepEqual(fileKey, { encrypted: true, key: theirs })
  adoptDatabaseFileKey(fileKey!)
  assert.equal(getOrCreateDatabaseKey(), theirs)
  restoreDatabaseKeyState(before)
  assert.deepEqual(snapshotDatabaseKeyState(), before)
})
