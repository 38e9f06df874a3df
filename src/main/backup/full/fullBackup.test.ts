/*
 * Checks that a full backup made in one profile comes back whole in another, or not at all.
 * `before` fills a profile owned by 'new', backs it up to BACKUP, then fills PROFILE for 'old' and
 * keeps a copy in UNTOUCHED. A typical test stages a backup into the open profile, calls `start`
 * to apply it, and asks `owner` whose profile is there now. `afterEach` puts UNTOUCHED back, so
 * tests share the backup, its key and its page numbers but not the state of PROFILE. Database,
 * store and key state belong to the process, hence `closeDB` before folders are swapped.
 */
import assert from 'node:assert/strict'
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { after, afterEach, before, mock, test } from 'node:test'
import { getCacheStats } from '#main/attachments/stores/AttachmentCache.ts'
import { shutdownDBWorker } from '#main/database/dbWorkerPool.ts'
import {
  keyOfDatabaseFile,
  restoreDatabaseKeyState,
  snapshotDatabaseKeyState,
} from '#main/database/encryption/databaseKey.ts'
import { encryptToBase64 } from '#main/database/encryption/SecureStorage.ts'
import { closeDB, db, provideSchemaSetUp } from '#main/database/sqliteDatabase.ts'
import { endStartupDbWindow } from '#main/database/startupWindow.ts'
import { PROFILE_IMAGES_DIR_NAME } from '#main/database/storeFolders.ts'
import { getConfig } from '#main/integrations/configs.ts'
import { resolveRawPath } from '#main/localCopy/mails/LocalMailFiles.ts'
import {
  linkRawToPid,
  localMailStoreDir,
  rawSourceForPid,
  readRawForPid,
  storeRawMessage,
} from '#main/localCopy/mails/LocalMailStore.ts'
import { store } from '#main/runtime/Store.ts'
import { setUpSchema } from '#main/schema/setUpSchema.ts'
import { dialogs } from '#platform/dialogs.ts'
import { createTestProfile } from '#test/profile.ts'
import { FULL_BACKUP_SEPARATOR } from './backupFormat.ts'
import { fullBackupRequests } from './fullBackupRequests.ts'
import { readFullBackupSource } from './readBackup.ts'
import { withFile } from './records.ts'
import { stageBackup } from './stageBackup.ts'
import { applyStagedRestore, openDatabaseAndFinishRestore, takeRestoreReport } from './stagedRestore.ts'
import { writeFullBackupFile } from './writeBackup.ts'

const scratch = fs.mkdtempSync(join(tmpdir(), 'pendravell-backup-'))
const BACKUP = join(scratch, 'backup.json')
const PROFILE = join(scratch, 'profile')
const UNTOUCHED = join(scratch, 'untouched')
/** A file of the user's that no backup holds. */
const PRIVATE = join(scratch, 'private')
/**
 * No keyring can open this, so a backup that carries it looks as if its database key and passwords
 * were sealed on another computer.
 */
const FOREIGN_SEAL = Buffer.from('sealed by another keyring').toString('base64')

let recoveryKey: string
let leftOut: number
/** Pages of the backup's database, counted from 1: the one row of its offline queue, and some of its schema. */
let queuePage: number
let schemaPage: number

/** Forgets all that the process knew, and opens the profile as a start does. */
function start(folder = PROFILE): void {
  closeDB()
  // The store is pointed at `scratch` and read there first, so that it does not go on with what it
  // held when `folder` is the one already in use.
  createTestProfile({ folder: scratch, settings: store })
  store.snapshot()
  createTestProfile({ folder, settings: store })
  restoreDatabaseKeyState({ ...snapshotDatabaseKeyState(), cachedKey: null })
  // Staged files have to be in place before the database is opened; what must change inside a
  // restored database can follow only once it is open.
  applyStagedRestore()
  openDatabaseAndFinishRestore()
  endStartupDbWindow()
}

/** An encrypted profile in which every kind of thing carries its owner's name. */
async function fillProfile(folder: string, owner: string): Promise<void> {
  const appSettings = { hasCompletedFirstRun: true, security: { databaseEncryption: true }, owner }
  const picture = join(folder, PROFILE_IMAGES_DIR_NAME, 'face.png')
  fs.mkdirSync(join(picture, '..'), { recursive: true })
  fs.writeFileSync(picture, owner)
  fs.writeFileSync(join(folder, 'config.json'), JSON.stringify({ appSettings }))
  start(folder)
  db.pragma('foreign_keys = OFF')
  db.prepare('INSERT INTO contacts (name, profile_image) VALUES (?, ?)').run(owner, picture)
  linkRawToPid(1, await storeRawMessage(Buffer.from(owner)))
}

/** Whose profile is open; fails for a mixture. */
async function owner(): Promise<unknown> {
  const owners = [
    store.get('appSettings.owner'),
    db.prepare('SELECT name FROM contacts').pluck().get(),
    String(await readRawForPid(1)),
    fs.readFileSync(join(PROFILE, PROFILE_IMAGES_DIR_NAME, 'face.png'), 'utf8'),
  ]
  // Had the database come over but not the settings and the picture, the list would be old, new,
  // new, old: two distinct values, so the assertion fails.
  assert.equal(new Set(owners).size, 1, `a mixture: ${owners}`)
  return owners[0]
}

/**
 * Returns a string in every case: the reader's refusal or the outcome of `stageBackup`. A null
 * `key` plays the user who gives no recovery key.
 */
function stage(path = BACKUP, key: string | null = recoveryKey) {
  return withFile(path, 'r', async file => {
    const source = await readFullBackupSource(file)
    if (typeof source === 'string') return source
    return stageBackup(file, source, {
      askForKey: async tryKey => (key ? tryKey(key) : null),
      isComposing: () => false,
    })
  })
}

function resetProfile(from = UNTOUCHED): void {
  closeDB()
  fs.rmSync(PROFILE, { recursive: true })
  fs.cpSync(from, PROFILE, { recursive: true })
}

const leftovers = () => fs.readdirSync(PROFILE).filter(name => /restore|\.bak-/.test(name))

before(async () => {
  for (const level of ['info', 'warn', 'error'] as const) mock.method(console, level, () => {})
  provideSchemaSetUp(setUpSchema)
  await fillProfile(join(scratch, 'elsewhere'), 'new')
  // Rows that a restore must not take at their word. Their paths name PRIVATE or PROFILE although
  // this database lies in `elsewhere`, so they fit the profile they will land in:
  // `draft_attachments/../../private` starts inside a store, climbs to PROFILE, then to `scratch`,
  // and ends at PRIVATE. The trigger sets `enabled` back to 1 after an update, so a plain UPDATE
  // cannot switch the script runner off, and the space and the quote in its name call for escaping
  // wherever it goes into SQL.
  db.exec(`
    INSERT INTO outbox (mail_account_id, from_address, to_addresses, mail_body, created_at, status, attachments_json)
      VALUES (1, '', '', '', 1, 'pending', '[{ "path": "${PRIVATE}" }]');
    INSERT INTO pending_actions (mail_account_id, action_type, payload, created_at, status)
      VALUES (1, 'move', '{}', 1, 'pending');
    INSERT INTO automation_deferred_actions (pid, mail_account_id, items_json) VALUES (1, 1, '[]');
    INSERT INTO mail_account_credentials (mail_account_id, incoming_server) VALUES (1, 'imap.new.example');
    INSERT INTO attachments (mail_pid, filename, size, filepath, draft_local)
      VALUES (1, 'a', 1, '${PRIVATE}', 1), (1, 'b', 1, '${PROFILE}/draft_attachments/../../private', 1);
    INSERT INTO attachments (mail_pid, filename, size, part_id, cached_path, cache_size)
      VALUES (1, 'c', 1, '2', '${PROFILE}/attachment_cache/3/c.bin', 1),
        (1, 'd', 1, 'TNEF:3:0', '${PROFILE}/attachment_cache/4/missing.bin', 1);
    INSERT INTO integration_configs (id, enabled, created_at, updated_at) VALUES ('script_runner', 1, 1, 1);
    CREATE TRIGGER "on ""again" AFTER UPDATE ON integration_configs
      BEGIN UPDATE integration_configs SET enabled = 1; END`)
  const takenBack = join(scratch, 'elsewhere', 'outbox_attachments', '5', '0', 'letter.txt')
  fs.mkdirSync(join(takenBack, '..'), { recursive: true })
  fs.writeFileSync(takenBack, 'Dear Ann')
  db.prepare(
    "INSERT INTO attachments (mail_pid, filename, size, filepath, draft_local) VALUES (1, 'letter', 8, ?, 1)",
  ).run(takenBack)
  recoveryKey = keyOfDatabaseFile()!
  // `dbstat` lists the pages of each table. The table with one row has a single page; for the
  // schema, whose first page also holds the file's header, the highest page is taken.
  const pageOf = db.prepare<[string], number>('SELECT max(pageno) FROM dbstat WHERE name = ?').pluck()
  queuePage = pageOf.get('pending_actions')!
  schemaPage = pageOf.get('sqlite_schema')!
  // A link to itself exists but cannot be followed, so `isThere` counts it as present and reading
  // it fails later. The `.gone` path of the second contact does not exist, so it is not listed and
  // not counted.
  const unreadable = join(scratch, 'elsewhere', PROFILE_IMAGES_DIR_NAME, 'loop.png')
  fs.symlinkSync('loop.png', unreadable)
  db.prepare("INSERT INTO contacts (name, profile_image) VALUES ('', ?), ('', ?)").run(
    unreadable,
    `${unreadable}.gone`,
  )
  linkRawToPid(2, await storeRawMessage(Buffer.from('lost')))
  fs.rmSync(resolveRawPath(localMailStoreDir(), rawSourceForPid(2)!.file))
  leftOut = (
    await writeFullBackupFile(BACKUP, {
      ...store.snapshot(),
      encryptedDbKey: FOREIGN_SEAL,
      mailCredentials: FOREIGN_SEAL,
      masterPasswordHash: 'hash',
    })
  ).leftOut
  await shutdownDBWorker()

  await fillProfile(PROFILE, 'old')
  // Sealed by this computer's own keyring, so the password tests have something that a restore
  // could keep.
  store.set('mailCredentials', encryptToBase64('[]'))
  closeDB()
  fs.cpSync(PROFILE, UNTOUCHED, { recursive: true })
  start()
})

afterEach(() => {
  resetProfile()
  start()
})

after(async () => {
  await shutdownDBWorker()
  closeDB()
  fs.rmSync(scratch, { recursive: true })
})

test('a backup tells how many files it could not read', () => {
  // The two are the picture that links to itself and the raw file of mail 2, which was deleted
  // after it was linked. Paths outside the profile's own stores are not listed, so they do not add
  // to the number.
  assert.equal(leftOut, 2)
})

test('a file that the disk cannot read costs no backup more than itself', async t => {
  const path = join(scratch, 'bad-file.json')
  const file = await fs.promises.open(BACKUP)
  const read = t.mock.method(Object.getPrototypeOf(file), 'read')
  await file.close()
  // One read fails and the later ones go to the original again, so a single file is left out.
  read.mock.mockImplementationOnce(() =>
    Promise.reject(Object.assign(new Error('i/o error'), { code: 'EIO' })),
  )
  assert.equal((await writeFullBackupFile(path, store.snapshot())).leftOut, 1)
  await shutdownDBWorker()
  assert.equal(await stage(path), 'staged')
})

test('a damaged database gives no backup that would pass for one, and the earlier file stays', async () => {
  db.exec('CREATE TABLE ballast AS SELECT randomblob(1000000) AS content')
  closeDB()
  const file = fs.openSync(join(PROFILE, 'mails'), 'r+')
  // The random blob of 1,000,000 bytes was written last, so a spot 500,000 bytes before the end
  // lies within it. The schema stays readable and the profile still opens; the damage shows only
  // when the content is checked.
  fs.writeSync(file, 'damage', fs.fstatSync(file).size - 500_000)
  fs.closeSync(file)
  start()
  const path = join(scratch, 'earlier.json')
  fs.writeFileSync(path, 'earlier')
  mock.method(dialogs, 'showSave', async () => path)
  assert.partialDeepStrictEqual(await fullBackupRequests['backup:export-full'](), {
    success: false,
    error:
      'Some of your data is damaged, so no backup was made. Restart Pendravell to repair it, then try again.',
  })
  await shutdownDBWorker()
  assert.equal(fs.readFileSync(path, 'utf8'), 'earlier')
  assert.deepEqual(
    fs.readdirSync(scratch).filter(name => name.endsWith('.partial')),
    [],
  )
})

test('a backup for which the disk has no room says what to check', async t => {
  // /proc accepts no new files, so the write fails whatever room the disk has.
  t.mock.method(dialogs, 'showSave', async () => '/proc/backup.json')
  assert.partialDeepStrictEqual(await fullBackupRequests['backup:export-full'](), {
    error: 'No backup was made. Check whether the disk has enough free space and can be written to.',
  })
})

test('a backup from under another keyring is restored with the recovery key, and its queues wait for the user', async () => {
  assert.equal(await stage(BACKUP, null), 'keyRequired')
  assert.deepEqual(leftovers(), [])

  assert.equal(await stage(), 'staged')
  assert.equal(await owner(), 'old')
  start()
  assert.equal(await owner(), 'new')
  assert.partialDeepStrictEqual(takeRestoreReport(), {
    ok: true,
    credentialsNotTransferred: true,
    hasOtherKey: true,
    lacksMasterPassword: true,
    outboxHeld: 1,
    queueHeld: 1,
    scriptsSwitchedOff: true,
  })
  assert.equal(getConfig('script_runner').enabled, false)
  assert.equal(db.prepare('SELECT count(*) FROM automation_deferred_actions').pluck().get(), 0)
  const states = db.prepare('SELECT status FROM outbox UNION ALL SELECT status FROM pending_actions')
  assert.deepEqual(states.pluck().all(), ['failed', 'failed'])
  assert.equal(takeRestoreReport(), null)
  assert.deepEqual(leftovers(), [])
})

test('a power failure right after a restore does not let its queues go', async () => {
  assert.equal(await stage(), 'staged')
  start()
  const cut = join(scratch, 'cut')
  // Nothing has made sure that the log is on the disk.
  fs.cpSync(PROFILE, cut, { recursive: true, filter: path => !/-(wal|shm)$/.test(path) })
  // Were the change to 'failed' in the log alone, this copy without the log would still say
  // 'pending', and the old mail could go out.
  start(cut)
  assert.equal(db.prepare('SELECT status FROM outbox').pluck().get(), 'failed')
})

test('the question before a restore tells what it costs', async () => {
  const [folder, path] = [join(scratch, 'plain'), join(scratch, 'plain.json')]
  const appSettings = { hasCompletedFirstRun: true, security: { databaseEncryption: false } }
  fs.mkdirSync(folder)
  fs.writeFileSync(join(folder, 'config.json'), JSON.stringify({ appSettings }))
  start(folder)
  await writeFullBackupFile(path, store.snapshot())
  await shutdownDBWorker()
  start()
  db.pragma('foreign_keys = OFF')
  db.exec(`INSERT INTO outbox (mail_account_id, from_address, to_addresses, mail_body, created_at)
    VALUES (1, '', '', '', 1)`)
  // The open profile is encrypted, so the plain backup would end that and BACKUP would not.
  // `unsent` counts the outbox of the open profile: it is 1 for the plain backup too, whose own
  // outbox is empty.
  for (const [chosen, endsEncryption] of [
    [path, true],
    [BACKUP, false],
  ] as const) {
    mock.method(dialogs, 'showOpen', async () => [chosen])
    const picked = await fullBackupRequests['backup:import-full-pick']()
    assert.partialDeepStrictEqual(picked, { meta: { unsent: 1, endsEncryption } })
  }
})

test('the drafts and waiting mails of a backup carry no other file of this computer', async () => {
  fs.writeFileSync(PRIVATE, 'a key')
  assert.equal(await stage(), 'staged')
  start()
  const named = db
    .prepare<[], string>(
      "SELECT filepath FROM attachments WHERE filename IN ('a', 'b') UNION ALL SELECT attachments_json ->> '$[0].path' FROM outbox",
    )
    .pluck()
    .all()
  assert.equal(named.length, 3)
  // PRIVATE exists during this test, so a path that still led there would be found. The file name
  // survives while the folder before it has changed.
  for (const file of named) {
    assert.equal(basename(file), 'private')
    assert.ok(!fs.existsSync(file), file)
  }
  assert.deepEqual([getCacheStats().itemCount, getCacheStats().totalSize], [0, 0])
})

test('a draft keeps the files that it shares with the mail it was taken back from', async () => {
  assert.equal(await stage(), 'staged')
  start()
  const file = db.prepare<[], string>("SELECT filepath FROM attachments WHERE filename = 'letter'").pluck()
  assert.equal(fs.readFileSync(file.get()!, 'utf8'), 'Dear Ann')
})

/**
 * Latin-1 maps each byte to one character and back, so the binary parts survive the detour through
 * a string. In the header the text may change its length, since sections are located from the
 * separator on; behind it the length has to stay the same.
 */
const replaced = (bytes: Buffer, text: string | RegExp, by: string) =>
  Buffer.from(bytes.toString('latin1').replace(text, by), 'latin1')

// BACKUP's account uses imap.new.example and leaves `incoming_secure` at its default. Passwords of
// the open profile stay only where its server and its TLS setting both agree with that, since they
// would otherwise be sent somewhere, or in a way, that they were not meant for.
for (const [server, secure, isKept] of [
  ['imap.new.example', 0, true],
  ['imap.old.example', 0, false],
  ['imap.new.example', 1, false],
] as const) {
  test(`passwords for ${server} ${secure ? 'with' : 'without'} TLS ${isKept ? 'stay with' : 'never reach'} the server of a backup without any`, async () => {
    const path = join(scratch, 'without-passwords.json')
    fs.writeFileSync(path, replaced(fs.readFileSync(BACKUP), /"mailCredentials":"[^"]*"/, '"none":0'))
    db.prepare(
      'INSERT INTO mail_account_credentials (mail_account_id, incoming_server, incoming_secure) VALUES (1, ?, ?)',
    ).run(server, secure)
    assert.equal(await stage(path), 'staged')
    start()
    assert.equal(await owner(), 'new')
    assert.equal(store.has('mailCredentials'), isKept)
    assert.partialDeepStrictEqual(takeRestoreReport(), { credentialsNotTransferred: !isKept })
  })
}

function withBadPage(bytes: Buffer, page: number): Buffer {
  // SQLite counts pages from 1, here with 4096 bytes each: page 3 covers bytes 8192 to 12287 after
  // the separator. `fill` changes the given buffer in place and keeps its length, so the sizes in
  // the header still add up.
  const database = bytes.indexOf(FULL_BACKUP_SEPARATOR) + FULL_BACKUP_SEPARATOR.length
  return bytes.fill(7, database + (page - 1) * 4096, database + page * 4096)
}

test('a backup with a bad block is restored without what lay there', async () => {
  const path = join(scratch, 'bad-block.json')
  fs.writeFileSync(path, withBadPage(fs.readFileSync(BACKUP), queuePage))
  assert.equal(await stage(path), 'staged')
  start()
  assert.equal(await owner(), 'new')
  // The one row of `pending_actions` lay on the bad page and is lost, while the outbox row on
  // another page is kept and held.
  assert.partialDeepStrictEqual(takeRestoreReport(), { ok: true, outboxHeld: 1, queueHeld: 0 })
  assert.deepEqual(leftovers(), [])
})

/**
 * The edits inside a section keep its length, so that the sizes still add up and the record itself
 * is what gets refused. `face.png` and `../../xy` both have 8 bytes. The lying size replaces the 8
 * bytes after the name, highest byte first: 3, the length of 'new', becomes 127 * 2^32, about 545
 * GB.
 */
const SPOILED: [string, (bytes: Buffer) => Buffer, string][] = [
  ['cut short', bytes => bytes.subarray(0, -1), 'damaged'],
  ['made longer', bytes => Buffer.concat([bytes, Buffer.from('x')]), 'damaged'],
  ['of a newer format', bytes => replaced(bytes, '"format":3', '"format":4'), 'newerFormat'],
  ['of another kind', () => Buffer.from('Dear Ann'), 'invalidFile'],
  [
    'with a path that leads outside',
    bytes => replaced(bytes, `${PROFILE_IMAGES_DIR_NAME}/face.png`, `${PROFILE_IMAGES_DIR_NAME}/../../xy`),
    'storeFilesFailed',
  ],
  [
    'with a lying size',
    bytes => replaced(bytes, /face\.png\0{7}./s, 'face.png\0\0\0\x7f\0\0\0\0'),
    'storeFilesFailed',
  ],
  ['whose database no longer tells what it holds', bytes => withBadPage(bytes, schemaPage), 'damaged'],
]

for (const [name, spoil, refusal] of SPOILED) {
  test(`a backup ${name} is refused and nothing is touched`, async () => {
    const path = join(scratch, 'spoiled.json')
    fs.writeFileSync(path, spoil(fs.readFileSync(BACKUP)))
    assert.equal(await stage(path), refusal)
    assert.deepEqual(leftovers(), [])
    start()
    assert.equal(await owner(), 'old')
  })
}

test('the oldest backups, one JSON document, are read, but not one that would hold the app', async () => {
  const path = join(scratch, 'oldest.json')
  const read = (document: unknown) => {
    fs.writeFileSync(path, JSON.stringify(document, null, 2))
    return withFile(path, 'r', readFullBackupSource)
  }
  const sqlite = { base64: Buffer.from('the database').toString('base64') }
  const source = await read({ version: '1', data: { store: { appSettings: null }, sqlite } })
  assert.partialDeepStrictEqual(source, {
    db: Buffer.from('the database'),
    store: { appSettings: null },
    meta: { version: '1' },
  })
  assert.equal(await read({ data: { store: {} } }), 'noDatabase')
  // Indented like this, each of the million zeros takes a line of 7 bytes. That makes about 7 MB,
  // more than the 5,242,880 bytes of MAX_FULL_BACKUP_HEADER_BYTES.
  assert.equal(await read({ sqlite, store: Array(1_000_000).fill(0) }), 'invalidFile')
})

const WRITES = ['writeFileSync', 'writeSync'] as const
/**
 * A full disk still lets files be renamed and removed, so that mishap uses the shorter list.
 */
const CHANGES = [...WRITES, 'renameSync', 'rmSync', 'unlinkSync'] as const

/** Starts with these file operations failing from the given one on; returns whether it came to that. */
function startFailing(operations: readonly (typeof CHANGES)[number][], from: number): boolean {
  let count = 0
  const mocks = operations.map(name => {
    const real = fs[name] as (...args: unknown[]) => unknown
    return mock.method(fs, name, (...args: unknown[]) => {
      // The count runs across all the mocked functions together. With `from` at 2 the first two
      // calls work, and the third and all later ones throw, as if nothing could be changed from
      // that moment on.
      if (count++ >= from) throw Object.assign(new Error('No space left on device'), { code: 'ENOSPC' })
      return real(...args)
    })
  })
  // Replacing a method on `fs` does not reach modules that imported it by name; this call carries
  // the change over to them. It is needed again after the mocks are restored, or those modules
  // would keep the failing versions.
  syncBuiltinESMExports()
  try {
    start()
  } catch (error) {
    // `count` passes `from` only when a call was made to fail. An error before that has another
    // cause and must not be swallowed.
    if (count <= from) throw error
  } finally {
    for (const one of mocks) one.mock.restore()
    syncBuiltinESMExports()
  }
  return count > from
}

for (const [mishap, operations] of [
  ['the app ends', CHANGES],
  ['the disk is full', WRITES],
] as const) {
  test(`wherever in a restore ${mishap}, the next start has one profile, whole`, async () => {
    assert.equal(await stage(), 'staged')
    closeDB()
    const staged = fs.mkdtempSync(join(scratch, 'staged-'))
    fs.cpSync(PROFILE, staged, { recursive: true })

    const outcomes = new Set()
    // Moves the point of failure on by one operation per round, from the same staged profile,
    // until a start gets through without reaching it. That last round also proves that the
    // undisturbed restore works.
    for (let operation = 0, wasReached = true; wasReached; operation++) {
      resetProfile(staged)
      // The start after this one fails at a point from 0 to 6: in round 9 the restore breaks at
      // its tenth operation and the repair at its third.
      wasReached = startFailing(operations, operation)
      // The start that repairs may be cut off too.
      startFailing(operations, operation % 7)
      start()
      const whose = await owner()
      outcomes.add(whose)
      if (whose === 'new') assert.equal(db.prepare('SELECT status FROM outbox').pluck().get(), 'failed')
      assert.deepEqual(leftovers(), [], `after operation ${operation}`)
    }
    // Both must occur, or the rounds would not have covered failures before as well as after the
    // point where the restore takes hold.
    assert.deepEqual(outcomes, new Set(['old', 'new']))
  })
}
