/*
 * Runs the start-up checks, key recovery and reset for an encrypted database on real files in a
 * throwaway profile. A table of cases pairs a file and key state with the expected verdict, and
 * two longer tests follow a restored key and a reset. Files are written and closed before a check
 * runs, because the checks expect that nothing holds the database open.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { createTestProfile, type TestProfile, useTestSecureStorage } from '#test/profile.ts'
import { openConnection } from '../connection.ts'
import { probeDatabaseLock } from '../upkeep/lockProbe.ts'
import { needsDecryptToPlaintextMigration } from './conversionToPlain.ts'
import { forgetDatabaseKey, getOrCreateDatabaseKey, restoreDatabaseKeyState } from './databaseKey.ts'
import { isNewKeyNoticePending, localDataResetAt } from './localDataReset.ts'
import { isOrphanedEncryptedDatabase, resetOrphanedDatabase, tryRestoreDatabaseKey } from './lostKey.ts'
import { encryptToBase64 } from './SecureStorage.ts'

const KEY = '00112233445566778899aabbccddeeff'.repeat(2)

let profile: TestProfile
let path: string

beforeEach(() => {
  profile = createTestProfile()
  path = join(profile.folder, 'mails')
  profile.settings.set('appSettings.hasCompletedFirstRun', true)
})

afterEach(() => {
  forgetDatabaseKey()
  profile.remove()
})

/**
 * With no cached key, the code under test has to unseal the stored text.
 */
function storeKey(key: string): void {
  restoreDatabaseKeyState({ storedKey: encryptToBase64(key), activeFlag: true, cachedKey: null })
}

/**
 * The 50,000-character row makes the file far longer than the 20,000 bytes that the cut case
 * leaves, so the cut goes through its content.
 */
function createDatabase(key: string | null): void {
  const conn = openConnection(path, key)
  conn.exec('CREATE TABLE letters (text)')
  conn.prepare('INSERT INTO letters VALUES (?)').run('x'.repeat(50_000))
  conn.close()
}

/**
 * Order matters within a case: the key is sealed before secure storage is switched off, as a
 * keyring that gets lost later would leave it. A cut file counts as orphaned even with its right
 * key.
 */
const CASES: [name: string, prepare: () => void, isOrphaned: boolean][] = [
  ['no file', () => {}, false],
  ['an empty file', () => writeFileSync(path, ''), false],
  ['a plain database without a key', () => createDatabase(null), false],
  ['its key', () => [createDatabase(KEY), storeKey(KEY)], false],
  ['another key', () => [createDatabase(KEY), storeKey('f'.repeat(64))], true],
  ['half a key', () => [createDatabase(KEY), storeKey(KEY.slice(1))], true],
  ['no key', () => createDatabase(KEY), true],
  [
    'a key that the keyring lost',
    () => [createDatabase(KEY), storeKey(KEY), useTestSecureStorage(false)],
    true,
  ],
  ['a file that was cut', () => [createDatabase(KEY), storeKey(KEY), truncateSync(path, 20_000)], true],
  [
    'a file of another program',
    () => [writeFileSync(path, 'Dear diary, '.repeat(1000)), storeKey(KEY)],
    true,
  ],
]

for (const [name, prepare, isOrphaned] of CASES) {
  test(`the start with ${name} ${isOrphaned ? 'asks the user' : 'goes on'} and leaves the file as it was`, () => {
    prepare()
    // A missing file counts as empty. The last read throws without a file, so that case passes
    // only if a probe has left an empty one.
    const before = existsSync(path) ? readFileSync(path) : Buffer.alloc(0)
    assert.equal(probeDatabaseLock(), null)
    assert.equal(isOrphanedEncryptedDatabase(), isOrphaned)
    assert.equal(needsDecryptToPlaintextMigration(), false)
    if (isOrphaned) assert.equal(tryRestoreDatabaseKey('e'.repeat(64)), false)
    assert.ok(readFileSync(path).equals(before))
  })
}

test('the recovery key opens the database again, however it was pasted', () => {
  createDatabase(KEY)
  // Eight groups of eight capitals, each followed by a soft hyphen, a space, a zero-width space
  // and a line break. One more digit makes 65, which must be refused.
  const pasted = `0x${KEY.toUpperCase().replace(/.{8}/g, '$&\u00AD \u200B\n')}`
  assert.equal(tryRestoreDatabaseKey(`${pasted}0`), false)
  assert.equal(tryRestoreDatabaseKey(pasted), true)
  assert.equal(isOrphanedEncryptedDatabase(), false)
  assert.equal(getOrCreateDatabaseKey(), KEY)
})

test('giving up a lost key keeps the messages of Local Folders and gives the next database a new key', () => {
  createDatabase(KEY)
  for (const store of ['attachment_cache', 'sent_pending', 'local_mail']) {
    mkdirSync(join(profile.folder, store))
    writeFileSync(join(profile.folder, store, 'file'), 'sealed')
  }
  resetOrphanedDatabase()
  // The database and `sent_pending` are gone, while `attachment_cache` stays as an empty folder.
  assert.deepEqual(readdirSync(profile.folder).sort(), ['attachment_cache', 'local_mail'])
  assert.deepEqual(readdirSync(join(profile.folder, 'attachment_cache')), [])
  assert.deepEqual(readdirSync(join(profile.folder, 'local_mail')), ['file'])
  assert.ok(Date.now() - localDataResetAt()! < 5000)
  assert.equal(isNewKeyNoticePending(), true)
  assert.match(getOrCreateDatabaseKey()!, /^[0-9a-f]{64}$/)
  assert.notEqual(getOrCreateDatabaseKey(), KEY)
})
