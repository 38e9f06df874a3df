/*
 * Exercises the mail store with real files on disk and an encrypted test database that all tests
 * share. The first two tests work in folders of their own, while the later ones go through the
 * store's own folder and its link table, so their files and rows meet there. Ageing is simulated
 * by handing the cleanup a later time or by moving a mocked clock, never by waiting.
 */
import assert from 'node:assert/strict'
import { copyFileSync, existsSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { noteLocalDataReset } from '#main/database/encryption/localDataReset.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { installSystemWake } from '#main/runtime/SystemWake.ts'
import { openTestDatabase } from '#test/database.ts'
import {
  listStoreEntries,
  readRawFile,
  resolveRawPath,
  rewriteStoreToPlain,
  writeRawFile,
} from './LocalMailFiles.ts'
import {
  cleanupOrphanedLocalMailFiles,
  discardUnreferencedRaw,
  keepingRawFiles,
  linkRawToPid,
  listReferencedRawFiles,
  localMailStoreDir,
  readRawForPid,
  storeRawMessage,
} from './LocalMailStore.ts'

const database = openTestDatabase({ encrypted: true })
after(() => database.close())

const KEY = 'ab'.repeat(32)
const MESSAGE = Buffer.from('Subject: Secret\r\n\r\nNobody must read this.\r\n')
const HOUR = 3_600_000
const storeNamed = (name: string) => join(database.folder, name)

test('a sealed file shows nothing, and opens under its own name only', async () => {
  const dir = storeNamed('sealed')
  const [one, other, plain] = [
    await writeRawFile(dir, KEY, MESSAGE),
    await writeRawFile(dir, KEY, [MESSAGE]),
    await writeRawFile(dir, null, MESSAGE),
  ]
  // Size and hash describe the message, not the bytes on disk, so sealing does not change them.
  assert.deepEqual([one.size, one.sha256], [plain.size, plain.sha256])
  assert.equal(readFileSync(resolveRawPath(dir, one.file)).includes('Nobody'), false)
  assert.deepEqual(await readRawFile(dir, KEY, one.file), MESSAGE)
  await assert.rejects(readRawFile(dir, null, one.file), /has no key/)
  // The key fits both files, so only the name can cause the refusal.
  copyFileSync(resolveRawPath(dir, one.file), resolveRawPath(dir, other.file))
  await assert.rejects(readRawFile(dir, KEY, other.file), /does not belong/)
  // A plain file has no seal that could reveal the cut; the recorded size does.
  truncateSync(resolveRawPath(dir, plain.file), 5)
  await assert.rejects(readRawFile(dir, KEY, plain.file, { expectedSize: plain.size }), /wrong size/)
  await assert.rejects(readRawFile(dir, KEY, `../${one.file}`), /Invalid local mail file name/)

  // The second run finds the same file to rewrite, since the first leaves the sealed original in
  // place. The unreadable one is the copy under the wrong name.
  for (const _run of [1, 2]) {
    const { renames, ...counts } = await rewriteStoreToPlain(dir, KEY)
    assert.deepEqual([renames.map(({ from }) => from), counts], [[one.file], { failed: 0, unreadable: 1 }])
    assert.deepEqual(await readRawFile(dir, null, renames[0]!.to), MESSAGE)
  }
})

test('a message that breaks off leaves no file', async () => {
  const dir = storeNamed('broken')
  async function* breaking() {
    yield MESSAGE
    throw new Error('cut')
  }
  await assert.rejects(writeRawFile(dir, KEY, breaking()), /cut/)
  assert.deepEqual(listStoreEntries(dir), { files: [], tmp: [] })
})

test('the cleanup takes only old files that no mail names, and waits after a reset, for a backup and a rebuild', async () => {
  const pid = Number(db.prepare("INSERT INTO mails (subject) VALUES ('kept')").run().lastInsertRowid)
  const [named, orphan] = [await storeRawMessage(MESSAGE), await storeRawMessage(MESSAGE)]
  linkRawToPid(pid, named)
  // Lies among the store's files and ends like a temp file, but must survive every cleanup.
  const foreign = join(localMailStoreDir(), named.file.slice(0, 2), 'notes.tmp')
  for (const path of [foreign, `${resolveRawPath(localMailStoreDir(), orphan.file)}.tmp`])
    writeFileSync(path, '')
  const cleanAfter = (hours: number) => cleanupOrphanedLocalMailFiles({ now: Date.now() + hours * HOUR })

  assert.equal(discardUnreferencedRaw(named.file), false)
  // Below both grace periods; at 71 hours the temp file is past its one hour, the orphan still
  // short of its 72.
  assert.partialDeepStrictEqual(await cleanAfter(0.9), { removed: 0, tmpRemoved: 0 })
  assert.partialDeepStrictEqual(await cleanAfter(71), { removed: 0, tmpRemoved: 1 })
  // Age counts from the later of file time and reset: 171 - 100 leaves 71 hours, too few, while
  // 173 leaves 73.
  noteLocalDataReset(Date.now() + 100 * HOUR)
  assert.equal((await cleanAfter(171)).removed, 0)
  // The lookup of named files now fails, which must end the cleanup instead of making every file
  // look orphaned.
  db.exec('ALTER TABLE local_mail_sources RENAME TO unreadable')
  assert.equal((await cleanAfter(173)).removed, 0)
  db.exec('ALTER TABLE unreadable RENAME TO local_mail_sources')
  assert.equal(await keepingRawFiles(async () => (await cleanAfter(173)).removed), 0)
  db.exec('CREATE TABLE mails_old (pid INTEGER)')
  assert.equal((await cleanAfter(173)).removed, 0, 'mails are missing')
  db.exec('DROP TABLE mails_old')
  // The same hour as in the blocked attempts, so their zeros came from the obstacles and not from
  // the file's age.
  assert.equal((await cleanAfter(173)).removed, 1)
  assert.deepEqual([await readRawForPid(pid), existsSync(foreign)], [MESSAGE, true])
  assert.deepEqual(
    listReferencedRawFiles().files.map(({ file }) => file),
    [named.file],
  )
})

test('a file that was written before the computer slept for days waits on for its mail', async t => {
  t.mock.timers.enable({ apis: ['Date', 'setInterval'], now: Date.now() })
  // No wake event ever arrives, so the sleep can show only in the clock.
  installSystemWake({ on: () => () => {} })
  const { file } = await storeRawMessage(MESSAGE)
  // Moves the date without firing the mocked interval, as a sleep would. By the clock alone, 200
  // hours would exceed the grace period.
  t.mock.timers.setTime(Date.now() + 200 * HOUR)
  await cleanupOrphanedLocalMailFiles()
  assert.ok(existsSync(resolveRawPath(localMailStoreDir(), file)!))
})
