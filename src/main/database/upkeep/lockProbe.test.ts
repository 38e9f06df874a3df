/*
 * Probes the database file while a second process holds it, then with a keyring that fails, to
 * tell a lock from other trouble. Both tests share one profile, and the first waits for the holder
 * to exit before it ends.
 */
import assert from 'node:assert/strict'
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { after, mock, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { secureStorage } from '#platform/secureStorage.ts'
import { createTestProfile } from '#test/profile.ts'
import { isOrphanedEncryptedDatabase } from '../encryption/lostKey.ts'
import { probeDatabaseLockWithRetry } from './lockProbe.ts'

const HOLDER = fileURLToPath(import.meta.resolve('#test/processes/databaseHolder.ts'))

const profile = createTestProfile()
after(() => profile.remove())

test('a file that another process holds is asked for again, then reported, and never taken for a lost key', async () => {
  const warn = mock.method(console, 'warn', () => {})
  assert.equal(await probeDatabaseLockWithRetry(), null)
  const holder = fork(HOLDER, [join(profile.folder, 'mails')])
  // `fork` returns before the holder has run, so a probe without this wait could find the file
  // still free.
  await once(holder, 'message')
  // Two attempts make one pause of 1 ms and thus one warning; the second failure is returned
  // without another.
  assert.match((await probeDatabaseLockWithRetry(2, 1))!.message, /locked/)
  assert.equal(isOrphanedEncryptedDatabase(), false)
  assert.deepEqual(
    warn.mock.calls.map(({ arguments: [text] }) => text),
    ['[DB] Lock held (attempt 1/2): database is locked. Retrying in 1ms…'],
  )

  // Not awaited yet: the first probe runs within this call, while the holder is still there.
  // Pauses of 100, 200, 400 and 800 ms then leave it time to go.
  const retry = probeDatabaseLockWithRetry(5, 100)
  holder.disconnect()
  await once(holder, 'exit')
  assert.equal(await retry, null)
})

test('a locked keyring is no file in use', async () => {
  profile.settings.set('encryptedDbKey', Buffer.from('sealed').toString('base64'))
  // The message says 'locked' as SQLite's does, but the error has no SQLite code, and the probe
  // goes by the code.
  mock.method(secureStorage, 'decrypt', () => {
    throw new Error('The keyring is locked')
  })
  mock.method(console, 'error', () => {})
  assert.equal(await probeDatabaseLockWithRetry(1), null)
})
