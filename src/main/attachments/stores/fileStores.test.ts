import assert from 'node:assert/strict'
import childProcess, { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import path from 'node:path'
import { afterEach, beforeEach, describe, mock, test } from 'node:test'
import { storeReadKey, storeWriteKey } from '#main/database/encryption/storeKeys.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { noteAccountSynced } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { installSystemWake } from '#main/runtime/SystemWake.ts'
import { app } from '#platform/app.ts'
import { notifications } from '#platform/notifications.ts'
import { opener } from '#platform/opener.ts'
import { openTestDatabase, type TestDatabase } from '#test/database.ts'
import { storeManyMails } from '#test/mail/manyMails.ts'
import { getAppTempDir, sweepStaleAppTempDirs } from '../AppTempDir.ts'
import {
  discardOldPreviews,
  discardPlainCopies,
  discardSealedPreviews,
  writePreviewFile,
} from '../PreviewFiles.ts'
import {
  cacheDir,
  cacheFile,
  clearCache,
  evictIfNeeded,
  getCacheStats,
  hasCachedCopy,
  readCachedFile,
} from './AttachmentCache.ts'
import { rewriteCacheEntries } from './AttachmentCacheFiles.ts'
import { missingAttachmentName } from './missingAttachment.ts'
import { outboxAttachmentList, toMailAttachment } from './OutgoingFiles.ts'
import {
  outboxAttachmentsRoot,
  readStoredFile,
  storedFileSize,
  storeFileInSlot,
  storesForReading,
  withFilesCopied,
} from './OutgoingStores.ts'
import { rewriteOutgoingStores, sweepUnreferencedOutgoingFiles } from './outgoingUpkeep.ts'
import {
  readProfileImage,
  releaseProfileImages,
  rewriteProfileImages,
  sweepOrphanedProfileImages,
  writeProfileImage,
} from './ProfileImageStore.ts'
import { isInsideDir, removeQuietly, writeAtomically } from './storeFiles.ts'
import { sealAttachmentCacheAtStart, sealOutgoingStoresAtStart } from './storesAtStart.ts'

const SECRET = Buffer.from('nobody may read this on the disk')
const PNG = Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), SECRET])
const OUTBOX_ROW = { mail_account_id: 1, mail_body: '', from_address: '', to_addresses: '[]', created_at: 0 }
const SENT_ROW = { mail_account_id: 1, created_at: 0 }

let database: TestDatabase
beforeEach(() => {
  database = openTestDatabase({ encrypted: true })
  storeManyMails(1)
  db.exec('INSERT OR IGNORE INTO mail_accounts (id) VALUES (1)')
  for (const level of ['log', 'warn', 'error'] as const) mock.method(console, level, () => {})
})
afterEach(() => database.close())

function insert(table: string, values: Record<string, unknown>): number {
  const names = Object.keys(values)
  const sql = `INSERT INTO ${table} (${names}) VALUES (${names.map(name => `@${name}`)})`
  return Number(db.prepare(sql).run(values).lastInsertRowid)
}

const addAttachment = (values = {}) =>
  insert('attachments', { mail_pid: 1, filename: 'a.txt', size: 1, ...values })
const valueIn = (table: string, column: string, id: number) =>
  db.prepare(`SELECT ${column} FROM ${table} WHERE id = ?`).pluck().get(id) as string
const inProfile = (...segments: string[]) => path.join(database.folder, ...segments)

function storedFiles(): string[] {
  return fs
    .readdirSync(database.folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && entry.parentPath !== database.folder)
    .map(entry => path.join(entry.parentPath, entry.name))
}
const readableFiles = () => storedFiles().filter(file => fs.readFileSync(file).includes(SECRET))

function plainFile(...segments: string[]): string {
  writeAtomically(inProfile(...segments), SECRET, true)
  return inProfile(...segments)
}

test('the cache keeps one sealed copy of a file, and none of a decrypted one', async () => {
  const id = addAttachment()
  await cacheFile(id, Buffer.alloc(100_000), 'koi8-r')
  await cacheFile(id, SECRET, null)
  await cacheFile(addAttachment({ part_id: 'ENC:2' }), SECRET, null)
  assert.deepEqual(
    [await readCachedFile(id), valueIn('attachments', 'size', id)],
    [{ buf: SECRET, charset: 'koi8-r' }, SECRET.length],
  )
  assert.equal(storedFiles().length, 1)
  assert.deepEqual(readableFiles(), [])
})

test('the least recently read copies are evicted, and an only copy survives everything', async () => {
  const ids = ['TNEF:2:0', '2', '3'].map(part_id => addAttachment({ part_id }))
  const [only, old, recent] = ids as [number, number, number]
  for (const [age, id] of ids.entries()) {
    await cacheFile(id, SECRET, null)
    db.prepare('UPDATE attachments SET cached_at = ? WHERE id = ?').run(age, id)
  }
  const ofTwo = (getCacheStats().totalSize * 2) / 3
  await evictIfNeeded(ofTwo)
  assert.equal(getCacheStats().itemCount, 3)
  await evictIfNeeded(ofTwo - 1)
  assert.deepEqual([only, old, recent].map(hasCachedCopy), [true, false, true])

  for (const file of storedFiles()) fs.appendFileSync(file, 'damage')
  assert.deepEqual(await Promise.all([only, recent].map(readCachedFile)), [null, null])
  await clearCache()
  assert.deepEqual([only, recent].map(hasCachedCopy), [true, false])
})

test('the copies of an account that no longer syncs are kept, since its server may be gone', async () => {
  const id = addAttachment({ part_id: '2' })
  await cacheFile(id, SECRET, null)
  db.exec('UPDATE mail_accounts SET synced_at = unixepoch() - 3 * 24 * 3600')
  await evictIfNeeded(0)
  await clearCache()
  assert.equal(hasCachedCopy(id), true)
  noteAccountSynced(1)
  await evictIfNeeded(0)
  assert.equal(hasCachedCopy(id), false)
})

test('a row cannot make the cache read or remove a file elsewhere', async () => {
  const outside = plainFile('elsewhere', 'file')
  const [read] = [1, 2].map(() =>
    addAttachment({ cached_path: inProfile('attachment_cache', '..', 'elsewhere', 'file') }),
  )
  assert.equal(await readCachedFile(read!), null)
  await clearCache()
  assert.deepEqual(storedFiles(), [outside])
})

test('a stored file of outgoing mail is sealed, and only its content is ever handed out', async () => {
  const file = storeFileInSlot(
    inProfile('outbox_attachments', '1', '0'),
    plainFile('picked', 'a.txt'),
    'a.txt',
  )
  assert.ok(!readableFiles().includes(file))
  assert.equal(storedFileSize(file), SECRET.length)
  const { roots, key } = storesForReading()
  assert.deepEqual(toMailAttachment({ path: file, cid: 'x' }, roots, key), {
    cid: 'x',
    content: SECRET,
    filename: 'attachment',
  })

  // The user may have been given a folder with one that is called a photo; reading it would never end.
  const pipe = inProfile('photo.jpg')
  execFileSync('mkfifo', [pipe])
  await assert.rejects(readStoredFile(pipe), /regular/)
  assert.equal(missingAttachmentName([{ filePath: pipe }]), 'photo.jpg')

  const renamed = path.join(path.dirname(file), `${randomUUID()}.zvseal`)
  fs.renameSync(file, renamed)
  assert.throws(() => toMailAttachment({ path: renamed }, roots, key))
  assert.equal(missingAttachmentName([{ path: 'https://x.test/a' }, { filePath: file }]), 'attachment')
})

test('files that a thread copied move to their place, and one that it could not copy says why', async () => {
  const file = inProfile('long.bin')
  const content = Buffer.alloc(200_000, 'x')
  fs.writeFileSync(file, content)
  const root = outboxAttachmentsRoot()
  const copies = await withFilesCopied(root, [file, file, inProfile('gone')], () => {
    fs.rmSync(file)
    assert.throws(() => storeFileInSlot(path.join(root, '7', '2'), inProfile('gone'), 'gone'), /ENOENT/)
    return [0, 1].map(slot => storeFileInSlot(path.join(root, '7', String(slot)), file, 'long.bin'))
  })
  assert.deepEqual(await Promise.all(copies.map(readStoredFile)), [content, content])
  assert.deepEqual(fs.readdirSync(root), ['7'])
  assert.deepEqual(storedFiles(), copies)

  // One that lies in a store is there under a second name, and outlives the first.
  const { ino } = fs.statSync(copies[0]!)
  const slot = path.join(root, '8', '0')
  const again = await withFilesCopied(root, copies, () => storeFileInSlot(slot, copies[0]!, 'long.bin'))
  fs.rmSync(copies[0]!)
  assert.deepEqual([fs.statSync(again).ino, await readStoredFile(again)], [ino, content])
})

describe('plain files beside an encrypted database', () => {
  function storePlainFiles() {
    const queued = plainFile('outbox_attachments', '1', '0', 'q.txt')
    const attachments_json = JSON.stringify([
      { path: queued, filename: 'q.txt' },
      { path: queued, filename: 'again.txt' },
    ])
    plainFile('sent_pending', 'copy.eml')
    plainFile('draft_attachments', '9', 'slot', 'orphan')
    addAttachment({ part_id: '2', cached_path: plainFile('attachment_cache', '1', 'a.txt') })
    return {
      only: addAttachment({ part_id: 'TNEF:2:0', cached_path: plainFile('attachment_cache', '2', 'a.txt') }),
      draft: addAttachment({
        draft_local: 1,
        filepath: plainFile('draft_attachments', '1', 'slot', 'a.txt'),
      }),
      takenBack: addAttachment({
        draft_local: 1,
        filepath: plainFile('outbox_attachments', '2', '0', 'a.txt'),
      }),
      outbox: insert('outbox', { ...OUTBOX_ROW, attachments_json }),
      sent: insert('pending_sent_copies', { ...SENT_ROW, raw_file: 'copy.eml' }),
    }
  }

  async function contentsOf(ids: ReturnType<typeof storePlainFiles>) {
    const queued = outboxAttachmentList(valueIn('outbox', 'attachments_json', ids.outbox))!.map(entry =>
      String(entry?.path),
    )
    const drafts = [ids.draft, ids.takenBack].map(id => valueIn('attachments', 'filepath', id))
    const sent = inProfile('sent_pending', valueIn('pending_sent_copies', 'raw_file', ids.sent))
    return [
      (await readCachedFile(ids.only))?.buf,
      ...(await Promise.all([...drafts, ...queued, sent].map(readStoredFile))),
    ]
  }

  test('are sealed at start, and become plain again without loss', async () => {
    const ids = storePlainFiles()
    await sealAttachmentCacheAtStart()
    await sealOutgoingStoresAtStart()
    assert.deepEqual([readableFiles().length, storedFiles().length], [0, 5])
    assert.deepEqual(await contentsOf(ids), Array(6).fill(SECRET))

    const keys = { readKey: storeReadKey(), writeKey: null }
    const rewrites = [
      await rewriteCacheEntries(db, cacheDir(), keys),
      await rewriteOutgoingStores(db, database.folder, keys),
    ]
    for (const { replaced } of rewrites) replaced.forEach(removeQuietly)
    assert.deepEqual([readableFiles().length, storedFiles().length], [5, 5])
    assert.deepEqual(await contentsOf(ids), Array(6).fill(SECRET))
  })

  test('stay as they were when the rows cannot be changed', async () => {
    const ids = storePlainFiles()
    const files = storedFiles()
    db.exec(
      `CREATE TRIGGER refuse BEFORE UPDATE ON pending_sent_copies BEGIN SELECT RAISE(ABORT, 'full'); END`,
    )
    await sealOutgoingStoresAtStart()
    assert.deepEqual(storedFiles(), files)
    assert.deepEqual(await contentsOf(ids), Array(6).fill(SECRET))
  })
})

test('the sweep spares what a moved profile or an unreadable outbox row may name', () => {
  const kept = [
    plainFile('draft_attachments', '1', 'slot', 'a.txt'),
    plainFile('outbox_attachments', '1', '0', 'b.txt'),
  ]
  addAttachment({ filepath: 'C:\\Users\\old\\draft_attachments\\1\\slot\\a.txt' })
  insert('outbox', { ...OUTBOX_ROW, attachments_json: '[{"path":' })
  plainFile('sent_pending', 'orphan.eml')
  assert.equal(sweepUnreferencedOutgoingFiles(db, database.folder), 1)
  assert.deepEqual(storedFiles().sort(), kept)
})

test('a photo lives while a dialog holds it or a contact names it', async () => {
  const key = storeWriteKey()
  const [saved, cancelled] = [1, 2].map(() => writeProfileImage(database.folder, PNG, 'me.png', key)!)
  assert.equal(writeProfileImage(database.folder, Buffer.from('<svg/>'), 'me.png', key), null)
  assert.deepEqual(readableFiles(), [])
  assert.equal(sweepOrphanedProfileImages(db, database.folder), 0)

  const contact = insert('contacts', { profile_image: saved })
  releaseProfileImages([saved!, cancelled!])
  await rewriteProfileImages(db, database.folder, { readKey: key, writeKey: null })
  assert.equal(sweepOrphanedProfileImages(db, database.folder), 2)
  assert.deepEqual(readProfileImage(valueIn('contacts', 'profile_image', contact), null), PNG)
})

test('on Windows a copy with a long name has a path that programs open, and its whole ending', async t => {
  const own = process.platform
  t.after(() => Object.defineProperty(process, 'platform', { value: own }))
  t.mock.method(app, 'getPath', () => database.folder)
  Object.defineProperty(process, 'platform', { value: 'win32' })
  for (const ending of ['.pdf', `.exe${'x'.repeat(30)}`]) {
    const filename = 'a'.repeat(200 - ending.length) + ending
    const copy = await writePreviewFile({ sealed: true, attachmentId: 1, filename, bytes: SECRET })
    assert.deepEqual([copy.length, path.extname(copy)], [259, ending])
  }
})

test('temporary copies are private, never share a name, and go when their secret must', async t => {
  t.mock.method(app, 'getPath', () => database.folder)
  const copy = (sealed: boolean) =>
    writePreviewFile({ sealed, attachmentId: 1, filename: '../a.pdf', bytes: SECRET })
  const first = await copy(false)
  fs.chmodSync(path.dirname(getAppTempDir('previews')), 0o755)
  const files = [await copy(false), await copy(false), await copy(true)]
  assert.ok(!isInsideDir(getAppTempDir('previews'), first))
  assert.equal(fs.statSync(files[0]!).mode & 0o777, 0o600)

  await sweepStaleAppTempDirs()
  discardSealedPreviews('locked')
  assert.deepEqual([first, ...files].map(fs.existsSync), [false, true, true, false])
  // The second one is still being worked on.
  const longAgo = new Date(Date.now() - 8 * 86_400_000)
  for (const entry of [files[0]!, ...files.slice(0, 2).map(path.dirname)])
    fs.utimesSync(entry, longAgo, longAgo)
  discardOldPreviews()
  assert.deepEqual(files.map(fs.existsSync), [false, true, false])
  discardPlainCopies('quit')
  assert.deepEqual(storedFiles(), [])
})

test('what other programs save beside an opened attachment, or over it, moves to the downloads', async t => {
  const downloads = path.join(database.folder, 'downloads')
  t.mock.method(app, 'getPath', (name: string) => (name === 'downloads' ? downloads : database.folder))
  const show = t.mock.method(notifications, 'create', () => ({ on() {}, show() {} }))
  const copy = () => writePreviewFile({ sealed: false, attachmentId: 1, filename: 'a.txt', bytes: SECRET })
  const [unchanged, beside, over] = [await copy(), path.dirname(await copy()), await copy()]
  // An archive that is unpacked there brings its own dates.
  fs.mkdirSync(path.join(beside, 'photos'))
  fs.writeFileSync(path.join(beside, 'photos/1.jpg'), 'photo')
  fs.utimesSync(path.join(beside, 'photos'), 1, 1)
  fs.writeFileSync(path.join(beside, '.~lock.a.txt#'), '')
  fs.writeFileSync(over, 'edited')
  discardPlainCopies('quit')
  assert.equal(fs.readFileSync(path.join(downloads, 'a.txt'), 'utf8'), 'edited')
  assert.deepEqual(fs.readdirSync(downloads, { recursive: true }).sort(), ['a.txt', 'photos', 'photos/1.jpg'])
  assert.equal(show.mock.callCount(), 2)
  assert.ok(!fs.existsSync(unchanged))
  fs.rmSync(downloads, { recursive: true })
})

test('the preview panel of a file closes when the app locks', async t => {
  const panel = childProcess.spawn('sleep', ['60'])
  t.mock.method(childProcess, 'spawn', () => panel)
  syncBuiltinESMExports()
  await opener.quickLook('/report.pdf')
  t.mock.restoreAll()
  syncBuiltinESMExports()
  discardSealedPreviews('locked')
  assert.deepEqual(await once(panel, 'exit'), [null, 'SIGTERM'])
})

test('an opened attachment is still there after the computer has slept for days', async t => {
  t.mock.method(app, 'getPath', () => database.folder)
  t.mock.timers.enable({ apis: ['Date', 'setInterval'], now: Date.now() })
  installSystemWake({ on: () => () => {} })
  const copy = await writePreviewFile({ sealed: false, attachmentId: 1, filename: 'a.pdf', bytes: SECRET })
  t.mock.timers.setTime(Date.now() + 8 * 86_400_000)
  discardOldPreviews()
  assert.ok(fs.existsSync(copy))
})
