/*
 * Starts the app in a profile of its own and checks what it leaves on disk, writes to its log and
 * asks of the user when the database, the settings or the keyring are not as expected. Each test
 * puts its app into the shared `app`, which the helpers read and `afterEach` closes, so the
 * helpers work only after `startApp` has returned and the tests must not overlap. Several tests
 * start once to get a real profile, end the app, change its files and start again.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import fs from 'node:fs'
import { connect } from 'node:net'
import path from 'node:path'
import { afterEach, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import Database from 'better-sqlite3-multiple-ciphers'
import { isInUse } from '#platform/singleInstance.ts'
import { type AppWindow, startApp, type TestApp } from '#test/app.ts'

let app: TestApp

afterEach(() => app.close())

const fileOf = (name: string) => path.join(app.profile, name)

/** Warnings and errors in the log, but for what is owed to the tests' own build and desktop. */
function complaints(): string[] {
  // `match` gives null, not an empty list, when no line fits.
  const lines = app.log().match(/^.*\[(?:error|warn)\].*$/gm) ?? []
  return lines.filter(line => !/Sleep is not noticed|running UNENCRYPTED|No feed is set/.test(line))
}

/** The window in which the app asks before it has a page of its own. */
async function firstWindow(): Promise<AppWindow> {
  const window = await app.window('data:')
  await window.until("document.title === 'Pendravell'")
  return window
}

/** Without the window's place: the window manager may still have been moving it. */
function readSettings() {
  const settings = JSON.parse(fs.readFileSync(fileOf('config.json'), 'utf8'))
  delete settings.appSettings.windowState
  return settings
}

test('the first start makes what it needs, and the next one goes on with it', async () => {
  app = await startApp({ settings: {} })
  await app.window()
  assert.equal(await app.kill('SIGTERM'), 0)
  // SQLite deletes its write-ahead log when the last connection closes properly, so a missing file
  // shows that the app closed the database before it ended.
  assert.equal(fs.existsSync(fileOf('mails-wal')), false, 'the database is closed')
  const settings = readSettings()
  assert.match(settings.mailCredentials, /./)

  app.start()
  await app.window()
  assert.equal(await app.kill('SIGHUP'), 0)
  // The second run must find everything it needs in the settings, and so leave them unchanged.
  assert.deepEqual(readSettings(), settings)

  // With the whole folder gone, the app has to create the profile again by itself.
  fs.rmSync(app.profile, { recursive: true })
  app.start()
  await app.window()
  assert.equal(await app.kill('SIGINT'), 0)
  assert.deepEqual(complaints(), [])
})

test('a second start hands over to the running one', async () => {
  app = await startApp()
  const main = await app.window()
  assert.equal(await app.startSecond(), 0)
  // One that was ended halfway.
  const broken = connect(fileOf('instance')).end('{"argv":["a')
  // `resume` throws away whatever arrives, without which the socket might not get as far as
  // `close`. The next start shows that the half message did not stop the running app from
  // listening.
  await once(broken.resume(), 'close')
  assert.equal(await app.startSecond(['mailto:ann@example.com']), 0)
  // The link may open a window of its own; what counts is that the main page is not open twice.
  assert.equal(app.windows().filter(({ url }) => url === main.url).length, 1)
  assert.equal(await isInUse(app.profile), true)
  assert.deepEqual(complaints(), [])
  await app.kill()
  assert.equal(await isInUse(app.profile), false)
})

test('a start while the last run is still ending waits for its turn', async () => {
  app = await startApp({ secretService: false })
  await app.window()
  const ended = app.kill()
  // Started before the end of the last run is awaited, so that the two overlap.
  app.start()
  assert.equal(await ended, 0)
  await app.window()
})

test('a database that another program holds waits for the user', async () => {
  app = await startApp({ secretService: false })
  await app.window()
  await app.kill()
  const other = new Database(fileOf('mails'))
  // In WAL mode `BEGIN EXCLUSIVE` alone would still let others read. With the exclusive locking
  // mode this connection keeps the whole file to itself until it is closed.
  other.pragma('locking_mode = EXCLUSIVE')
  other.exec('BEGIN EXCLUSIVE')

  app.start()
  const first = await firstWindow()
  while (!app.log().includes('Lock held (attempt 4/5)')) await delay(100)
  // Four more seconds after the fourth of five attempts, so that the last one is over as well and
  // the app is left waiting for an answer.
  await delay(2_000 + 2_000)
  await first.sees('button', 'Quit')
  // The lock goes before the click, so the same run can open the database without being started
  // again.
  other.close()
  await first.click('button', 'Try again')
  await app.window()
})

test('without the settings, which hold the key, the database is left to the user', async () => {
  app = await startApp()
  await app.window()
  await app.kill()
  const before = fs.readFileSync(fileOf('mails'))
  // The text breaks off inside a string, so it cannot be parsed as JSON.
  fs.writeFileSync(fileOf('config.json'), '{"encryptedDbKey": "')

  app.start()
  const first = await firstWindow()
  await first.sees('button', 'Enter recovery key…')
  // The browser may be gone before it has told of the click.
  await first.click('button', 'Quit').catch(() => {})
  assert.equal(await app.ended(), 0)
  // Compared byte for byte: the start must neither change the database nor put a new one in its
  // place.
  assert.ok(before.equals(fs.readFileSync(fileOf('mails'))))
  assert.match(app.log(), /settings file was damaged and is kept as config\.damaged-\d+\.json/)
})

test('a master password that went with the keyring locks nobody out of mail that anybody can read', async () => {
  // Proper base64, but nothing that the keyring of this run has sealed, so it cannot be unsealed
  // here.
  const sealedElsewhere = Buffer.alloc(200, 1).toString('base64')
  const appSettings = { hasCompletedFirstRun: true, security: { databaseEncryption: false } }
  app = await startApp({
    settings: { masterPasswordHash: sealedElsewhere, masterPasswordSalt: sealedElsewhere, appSettings },
  })
  const main = await app.window()
  await main.sees('button', 'Open security settings')
  assert.deepEqual(
    await main.evaluate('securityAPI.isMasterPasswordSet().then(({ locked }) => locked)'),
    false,
  )
})

test('without any keyring the user decides whether the master password is lost', async () => {
  const sealed = Buffer.alloc(200, 1).toString('base64')
  app = await startApp({
    secretService: false,
    settings: {
      masterPasswordHash: sealed,
      masterPasswordSalt: sealed,
      appSettings: { hasCompletedFirstRun: true },
    },
  })
  const first = await firstWindow()
  // There is still no keyring, so trying again leads back to the same question, which the second
  // click answers.
  await first.click('button', 'Try again')
  await first.click('button', 'Remove password')
  await (await app.window()).sees('button', 'Open security settings')
})

test('a damaged database is told from a lost key, and the user can start over', async () => {
  app = await startApp({ secretService: false })
  await app.window()
  await app.kill()
  // Its first page opens, and nothing else of it can be read.
  fs.truncateSync(fileOf('mails'), 4096)
  // SQLite would read newer pages from a leftover write-ahead log and so hide the damage. `force`
  // accepts that the file may already be gone.
  fs.rmSync(fileOf('mails-wal'), { force: true })

  app.start()
  let first: AppWindow
  let buttons: string[]
  do {
    // Before the question, a splash tells that the database is being read.
    first = await firstWindow()
    // A splash has no buttons, and it may close during the call; both cases give an empty list and
    // another round.
    buttons = await first.names('button').catch(() => [])
  } while (buttons.length === 0)
  // Sorted, because the order on the page does not matter. No button for a recovery key is
  // offered, unlike in the test of the lost settings.
  assert.deepEqual(buttons.sort(), ['Delete local data…', 'Quit'])
  await first.click('button', 'Delete local data…')
  await first.click('button', 'Delete and start over')
  await app.window()
})

test('a database that cannot be opened ends the start with a message', async () => {
  // A folder stands where the database file should be, so it cannot be opened as one.
  app = await startApp({ prepare: profile => fs.mkdirSync(path.join(profile, 'mails')) })
  assert.equal(await app.ended(), 0)
  assert.match(app.output(), /Pendravell could not start properly/)
})

test('a quit at any moment of the start leaves a sound database', async () => {
  app = await startApp({ secretService: false })
  for (const ms of [100, 400, 700, 1_000, 1_300, 1_600, 2_000, 3_000]) {
    await delay(ms)
    const end = await app.kill()
    // A signal that comes before the app listens for it ends the process directly and is reported
    // as `SIGTERM`; later the app ends by itself with 0.
    assert.ok(end === 0 || end === 'SIGTERM', `${end} after ${ms} ms`)
    // An early end can come before the file exists, and then there is nothing to check.
    if (fs.existsSync(fileOf('mails'))) {
      // Opened without a key, which works because this profile was started without a keyring and
      // its database is not encrypted.
      const db = new Database(fileOf('mails'), { readonly: true })
      assert.equal(db.pragma('integrity_check', { simple: true }), 'ok')
      db.close()
    }
    app.start()
  }
  await app.window()
  // A page that has just loaded cannot say yet that it holds nothing to save.
  const isExpected = (line: string) => line.includes('did not save within')
  assert.deepEqual(
    complaints().filter(line => !isExpected(line)),
    [],
  )
})
