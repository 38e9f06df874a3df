/*
 * Drives the started app through its windows to check the lock from outside. Both tests share one
 * app and profile: the first sets the master password, and the second restarts the app with it, so
 * they can't be swapped.
 */
import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { type AppWindow, startApp } from '#test/app.ts'

const PASSWORD = 'correct horse battery'
const FIELD = 'Master password'

const app = await startApp()
after(() => app.close())

async function enter(main: AppWindow, password: string): Promise<void> {
  // The button is disabled during a forced wait, and Enter would do nothing then.
  await main.until(`document.querySelector('[type=submit]:enabled')`)
  await main.fill(FIELD, password)
  await main.press('Enter')
}

test('a locked app shows and opens nothing', async () => {
  const main = await app.window()
  const setup = await app.window('#/setup-mailaccount')
  await main.evaluate(`securityAPI.setMasterPassword({ password: '${PASSWORD}' })`)
  await main.evaluate(`windowAPI.openSettingsWindow('security')`)
  const settings = await app.window('#/settings')
  await settings.click('button', 'Lock')

  await main.sees('textbox', FIELD)
  assert.doesNotMatch(await main.text(), /All Inboxes/)
  for (const window of [setup, settings]) {
    await window.until('!document.body.checkVisibility()')
    assert.equal(await window.evaluate('document.title'), 'Pendravell')
  }
  // One window is closed after this count, so `opened - 1` below proves that neither the setup
  // request nor the mailto link opened a new one.
  const opened = app.windows().length
  await setup.close()
  assert.equal(await main.evaluate('windowAPI.openMailAccountSetupWindow()'), false)
  const { error } = await main.evaluate<{ error: string }>('securityAPI.getDatabaseKey()')
  assert.equal(error, 'The app is locked')
  assert.equal(await app.startSecond(['mailto:ann@example.com']), 0)
  assert.equal(app.windows().length, opened - 1)

  await enter(main, PASSWORD)
  await main.misses('textbox', FIELD)
  await settings.until('document.body.checkVisibility()')
  assert.match(await main.text(), /All Inboxes/)
})

test('guessing is slowed, also by restarts and a clock set back', async () => {
  await app.kill()
  app.start()
  let main = await app.window()
  for (let left = 6; left > 0; left--) {
    await enter(main, 'wrong password')
    // 'tr' fits both "tries" and "try". Six wrong entries count down from 6 to 1, and the seventh
    // starts the wait.
    await main.until(`document.body.innerText.includes('${left} tr')`)
  }
  await enter(main, 'wrong password')
  await main.until(`document.querySelector('[type=submit]:disabled')`)
  // SIGKILL leaves no chance to save on exit, so the failed attempts must already be in the file.
  await app.kill('SIGKILL')

  const file = join(app.profile, 'config.json')
  const settings = JSON.parse(readFileSync(file, 'utf8'))
  // Moving the end a day ahead looks to the app like a clock set back by a day. The wait must
  // still be at most 30 seconds.
  settings.masterPasswordAttempts.lockedUntil += 24 * 3_600_000
  writeFileSync(file, JSON.stringify(settings))
  app.start()
  main = await app.window()
  await main.until(`document.querySelector('[type=submit]:disabled')`)
  const status = () => main.evaluate<{ retryAfterMs: number }>('securityAPI.isMasterPasswordSet()')
  const { retryAfterMs } = await status()
  assert.ok(retryAfterMs > 0 && retryAfterMs <= 30_000, String(retryAfterMs))
  // Even the right password is refused during the wait.
  const early = await main.evaluate<{ valid: boolean }>(`securityAPI.verifyMasterPassword('${PASSWORD}')`)
  assert.equal(early.valid, false)
})
