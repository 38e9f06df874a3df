import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { after, before, test } from 'node:test'
import { startApp, type TestApp } from '#test/app.ts'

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
