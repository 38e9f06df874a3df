import assert from 'node:assert/strict'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startApp, type TestApp } from './app.ts'
import { eventually } from './pages/hands.ts'

let app: TestApp | undefined
after(() => app?.close())

test('the app as users get it starts, hands over, survives its browser and leaves in order', async () => {
  app = await startApp()
  const main = await app.window()
  await main.until(`document.title === 'Pendravell' && document.readyState === 'complete'`)
  assert.equal(await app.startSecond(['mailto:anna@example.test']), 0)

  app.killBrowser()
  await eventually(() => !app?.windows().includes(main), 'the end of the window')
  const again = await app.window()
  assert.notEqual(again, main)
  await again.until(`document.readyState === 'complete' && window.channelAPI`)

  assert.equal(await app.kill('SIGTERM'), 0)
  assert.doesNotMatch(app.log(), /\[error\]/)
})

test('an app whose browser ends and cannot start again says why it leaves', async () => {
  const running = app!
  running.start([])
  await running.window()
  // As on a full disk, the browser's settings can't be written.
  const settings = join(running.profile, 'browser/Default/Preferences')
  rmSync(settings)
  mkdirSync(settings)
  running.killBrowser()
  assert.equal(await running.ended(), 69)
  assert.match(running.output(), /cannot open its windows: .*Preferences/)
})
