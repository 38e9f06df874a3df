/*
 * Runs the conversion of an encrypted database to a plain one against real files. Each test starts
 * from a file encrypted with a fixed key and settings that say encryption is off while the key is
 * still stored. One test lets a child process convert that file, ends it at staggered moments and
 * then finishes the job here, where the settings and all rows must come out right. The other has a
 * file store report failures, after which the key and the encrypted file must both remain.
 */
import assert from 'node:assert/strict'
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import type { InterruptedConversionOptions } from '#test/processes/interruptedConversion.ts'
import { createTestProfile, type TestProfile } from '#test/profile.ts'
import { openConnection } from '../connection.ts'
import { isPlaintextSqliteFile } from '../databaseFile.ts'
import {
  migrateEncryptedDatabaseToPlaintext,
  needsDecryptToPlaintextMigration,
  provideFileStores,
} from './conversionToPlain.ts'
import { opensWithSqlCipherKey } from './databaseKey.ts'
import { isOrphanedEncryptedDatabase } from './lostKey.ts'

/** How often a conversion is killed; set PENDRAVELL_TEST_KILLS for more. */
const KILLS = Number(process.env.PENDRAVELL_TEST_KILLS ?? 8)

const CONVERSION = fileURLToPath(import.meta.resolve('#test/processes/interruptedConversion.ts'))
const KEY = 'fedcba9876543210'.repeat(4)
/**
 * The readable envelope holds the key, so `decryptFromBase64` returns it without asking the
 * keyring.
 */
const SEALED = Buffer.from(`QXRPLAINv1:${KEY}`).toString('base64')
const SETTINGS = {
  appSettings: { hasCompletedFirstRun: true, security: { databaseEncryption: false } },
  encryptedDbKey: SEALED,
  dbEncryptionActive: true,
}
/**
 * Enough rows for a conversion that takes measurable time: the texts come to about 13.9 million
 * characters.
 */
const ROWS = 3000

let profile: TestProfile
let path: string

beforeEach(() => {
  profile = createTestProfile()
  for (const [key, value] of Object.entries(SETTINGS)) profile.settings.set(key, value)
  path = join(profile.folder, 'mails')
  const conn = openConnection(path, KEY)
  conn.pragma('journal_mode = WAL')
  conn.exec('CREATE TABLE letters (id INTEGER PRIMARY KEY, text TEXT)')
  const insert = conn.prepare('INSERT INTO letters (text) VALUES (?)')
  conn.transaction(() => {
    for (let id = 1; id <= ROWS; id++) insert.run(textOf(id))
  })()
  conn.close()
})

afterEach(() => profile.remove())

/**
 * The text follows from the id, so a row can be checked without keeping a second copy: 12 gives
 * '12 ' a thousand times, 3000 characters.
 */
function textOf(id: number): string {
  return `${id} `.repeat(1000)
}

function assertConverted(): void {
  assert.ok(isPlaintextSqliteFile(path))
  assert.deepEqual(
    ['encryptedDbKey', 'dbEncryptionActive'].map(key => profile.settings.get(key)),
    [undefined, false],
  )
  const conn = openConnection(path, null)
  assert.deepEqual(conn.pragma('integrity_check'), [{ integrity_check: 'ok' }])
  const rows = conn.prepare('SELECT id, text FROM letters ORDER BY id').all() as {
    id: number
    text: string
  }[]
  assert.equal(rows.length, ROWS)
  assert.ok(rows.every(({ id, text }) => text === textOf(id)))
  conn.close()
}

/** Converts in a process that lives that long; returns how long the conversion took, if it got through. */
async function convertAndKill(lifetimeMs: number): Promise<number | undefined> {
  const options: InterruptedConversionOptions = { folder: profile.folder, settings: SETTINGS, lifetimeMs }
  const conversion = fork(CONVERSION, [JSON.stringify(options)], { silent: true, timeout: 60_000 })
  let tookMs: number | undefined
  // The duration arrives as a message; a process that ends before sending one leaves `tookMs`
  // undefined.
  conversion.on('message', ms => {
    tookMs = ms as number
  })
  await once(conversion, 'close')
  return tookMs
}

test('a conversion that is killed at any moment goes on at the next start', async () => {
  copyFileSync(path, `${path}.before`)
  // The uninterrupted run measures the whole duration, from which the lifetimes below are derived.
  const wholeMs = await convertAndKill(30_000)
  assert.ok(wholeMs)
  let interrupted = 0
  for (let kill = 1; kill <= KILLS; kill++) {
    copyFileSync(`${path}.before`, path)
    // The lifetimes are spread evenly: with 8 kills and 800 ms, they are 100, 200 and so on up to
    // 800 ms.
    await convertAndKill(wholeMs * (kill / KILLS))
    if (existsSync(`${path}-rewritten`)) interrupted++

    // The round before ended with `storePlainMode` in this process, which deleted the key, so the
    // starting settings are put back.
    for (const [key, value] of Object.entries(SETTINGS)) profile.settings.set(key, value)
    assert.equal(isOrphanedEncryptedDatabase(), false)
    assert.equal(needsDecryptToPlaintextMigration(), true)
    assert.equal(await migrateEncryptedDatabaseToPlaintext(), true)
    assertConverted()
  }
  // Without this, the test would pass even if each process had ended before the copy began or
  // after it was finished.
  assert.ok(interrupted > 0, `no conversion of ${Math.round(wholeMs)} ms was interrupted half-way`)
})

test('a stored file that cannot be rewritten keeps everything encrypted', async () => {
  const done = async () => ({ renames: [], replaced: [], failed: 0, unreadable: 1 })
  const removed: unknown[] = []
  // The stores stay in a module variable, so a conversion in a later test would meet these stubs
  // too.
  provideFileStores({
    rewriteStoreToPlain: async () => ({ ...(await done()), renames: [{ from: 'a', to: 'b' }] }),
    removeStoreFiles: (_, names) => removed.push(names),
    // One unreadable file only gives a warning; the two failed copies make `refuseFailed` throw.
    rewriteCacheEntries: async () => ({ ...(await done()), failed: 2 }),
    removeCacheFile: () => {},
    rewriteOutgoingStores: done,
    rewriteProfileImages: done,
  })
  await assert.rejects(migrateEncryptedDatabaseToPlaintext(), {
    message: '2 cached attachments could not be rewritten as plain files.',
  })
  // The first store had already reported a rename, yet its sealed file 'a' must not be removed,
  // since the key is still needed.
  assert.deepEqual([removed, profile.settings.get('encryptedDbKey')], [[], SEALED])
  assert.equal(opensWithSqlCipherKey(path, KEY), true)
})
