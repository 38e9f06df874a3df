import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startApp } from '#test/app.ts'

test('the settings leave room for their title bar on a small display', async () => {
  const app = await startApp({ displaySize: '1280x720' })
  try {
    const main = await app.window()
    await main.evaluate('windowAPI.openSettingsWindow()')
    const settings = await app.window('#/settings')
    const [width, height] = await settings.evaluate<[number, number]>('[outerWidth, outerHeight]')
    assert.ok(width < 1280 && height < 720, `${width}x${height}`)
  } finally {
    await app.close()
  }
})
