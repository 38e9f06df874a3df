import assert from 'node:assert/strict'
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
