/*
 * Switches the test secure storage off and on around the sealing functions, so that values are
 * first written readable and then have to be sealed. The first test goes through the settings
 * store and the master password record, the second through a private key in the database and
 * through single secrets. The switch is shared state that decides how each later write turns out,
 * so its calls must stay exactly where they are between the steps.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { storeDatabaseKey } from '#main/database/encryption/databaseKey.ts'
import {
  decryptFromStorage,
  encryptForStorage,
  encryptToBase64,
  readPlaintextEnvelope,
} from '#main/database/encryption/SecureStorage.ts'
import { openSecret, sealSecret } from '#main/database/encryption/sealedSecrets.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { provideSettings } from '#main/foundation/settings.ts'
import { store } from '#main/runtime/Store.ts'
import { openTestDatabase } from '#test/database.ts'
import { useTestSecureStorage } from '#test/profile.ts'
import { persistMasterPassword, verifyMasterPasswordInternal } from './masterPassword/masterPassword.ts'
import { sealReadableKeys, sealReadableSecrets } from './sealReadableSecrets.ts'

const PASSWORD = 'a long master password'
/**
 * Looks through the whole store at the time of the call, not just the names that the sealing
 * knows, so a readable value under a new name shows up here as well.
 */
const readable = () =>
  Object.entries(store.snapshot())
    .filter(([, value]) => readPlaintextEnvelope(Buffer.from(String(value), 'base64')) !== null)
    .map(([name]) => name)

test('what was stored readable is sealed once the keyring is back, and the password still opens', async t => {
  const database = openTestDatabase({ encrypted: true })
  t.after(() => database.close())
  provideSettings(store)

  // In the first round the database key is stored readable too. In the second it is already
  // sealed, and only the credentials and the password record are readable beside it.
  for (const isKeyReadable of [true, false]) {
    useTestSecureStorage(!isKeyReadable)
    storeDatabaseKey('ab'.repeat(32))
    useTestSecureStorage(false)
    store.set('mailCredentials', encryptToBase64('[]'))
    await persistMasterPassword(PASSWORD)
    useTestSecureStorage(true)
    sealReadableSecrets()
    assert.deepEqual(readable(), [])
    assert.deepEqual(await verifyMasterPasswordInternal(PASSWORD), { valid: true })
  }

  // A record that somebody put beside the sealed key gains nothing by it.
  useTestSecureStorage(false)
  await persistMasterPassword('the password of an intruder')
  // Without its proof, the record written here is one that the sealing must leave unaccepted.
  store.delete('masterPasswordProof')
  useTestSecureStorage(true)
  sealReadableSecrets()
  assert.equal((await verifyMasterPasswordInternal('the password of an intruder')).valid, false)
})

test('private keys and the secrets of services are sealed then too', t => {
  const database = openTestDatabase()
  t.after(() => database.close())
  useTestSecureStorage(false)
  const secret = sealSecret('token')
  // As long as there is no secure storage, sealing a value again returns it unchanged.
  assert.equal(sealSecret(secret), secret)
  db.prepare('INSERT INTO pgp_keys (encrypted_private_key) VALUES (?)').run(encryptForStorage('KEY'))
  const storedKey = () => db.prepare<[], Buffer>('SELECT encrypted_private_key FROM pgp_keys').pluck().get()!
  const noted = t.mock.fn()
  // Without secure storage this returns before it reads a row, so the key stays readable and the
  // callback is not called.
  sealReadableKeys(noted)
  assert.equal(readPlaintextEnvelope(storedKey()), 'KEY')

  useTestSecureStorage(true)
  // The loop stands for two starts. The first seals the key and calls back; the second finds
  // nothing readable, so the count stays at 1.
  for (let start = 0; start < 2; start++) sealReadableKeys(noted)
  assert.deepEqual([readPlaintextEnvelope(storedKey()), decryptFromStorage(storedKey())], [null, 'KEY'])
  assert.equal(noted.mock.callCount(), 1)
  // The same value that came back unchanged before is now really sealed, and only a further call
  // leaves it alone.
  const sealed = sealSecret(secret)
  assert.notEqual(sealed, secret)
  assert.deepEqual([sealSecret(sealed), openSecret(sealed)], [sealed, 'token'])
})
