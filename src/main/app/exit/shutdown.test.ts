import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { after, before, test } from 'node:test'
import { startApp, type TestApp } from '#test/app.ts'
import { TAKES_KEYS } from '#test/composeWindows.ts'

let app: TestApp

before(async () => {
  app = await startApp()
})

after(() => app.close())

test('a settings window that never gets done saving holds the quit for its limit only', async () => {
  const main = await app.window()
  await main.until('window.windowAPI')
  await main.evaluate('void windowAPI.openSettingsWindow()')
  const settings = await app.window('#/settings')
  await settings.until('window.windowAPI')
  await settings.evaluate('void windowAPI.onSaveForQuit(() => new Promise(() => {}))')

  const started = Date.now()
  assert.equal(await app.kill(), 0)
  assert.ok(Date.now() - started < 15_000)
  assert.match(app.log(), /1 of 1 window\(s\) did not save within 1500ms/)
  assert.equal(existsSync(path.join(app.profile, 'mails-wal')), false, 'the database is closed')
})

test('a mail that cannot be saved keeps the app open, unless the system ends it', async () => {
  app.start()
  const main = await app.window()
  await main.until('window.windowAPI')
  // Without an account there is no folder for drafts.
  await main.evaluate(
    `void windowAPI.openComposeMailWindow({ type: 'new', to: ['zoe@example.org'], subject: 'Long' })`,
  )
  const compose = await app.window('compose-mail')
  await compose.until(TAKES_KEYS)
  await compose.type('Written for an hour')
  await compose.press('Control+q')
  await compose.sees('dialog', 'Close without saving?')
  await compose.click('button', 'Cancel')
  await compose.misses('dialog', 'Close without saving?')
  await compose.type(', and more')
  assert.match((await compose.frameTexts()).join(), /Written for an hour, and more/)
  assert.equal(await app.kill(), 0)
})

test('a restart comes back by itself with its window', async () => {
  app.start()
  const main = await app.window()
  await main.until('window.windowAPI')
  // The answer may be lost with the page.
  main.evaluate('windowAPI.restartApp()').catch(() => {})
  assert.equal(await app.ended(), 0)
  const again = await app.window()
  await again.until('window.windowAPI')
})
