import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startAppWithMail } from '#test/appWithMail.ts'
import { eventually } from '#test/pages/hands.ts'

test('every open window, its title and the menu follow the language', async t => {
  const { app, main, close } = await startAppWithMail({ mails: [] })
  t.after(close)
  await main.click('treeitem', 'Dashboard')
  assert.ok(await main.sees('heading', 'Unread in the inbox'))
  await main.evaluate(`windowAPI.openComposeMailWindow({ type: 'new' })`)
  const compose = await app.window('#/compose-mail')
  await main.evaluate(`windowAPI.openSettingsWindow('general')`)
  const settings = await app.window('#/settings')
  await settings.until(`document.title === 'Pendravell: Settings' && document.querySelector('select')`)

  await settings.evaluate(`{
    const language = document.querySelector('select')
    language.value = 'de'
    language.dispatchEvent(new Event('change'))
  }`)
  await settings.until(`document.title === 'Pendravell: Einstellungen'`)
  assert.ok(await settings.sees('heading', 'Allgemein'))
  await main.until(`document.body.innerText.includes('Ungelesen im Posteingang')`)
  await compose.until(`document.title === 'Pendravell: Neue E-Mail'`)
  assert.ok(await compose.sees('button', 'Senden'))
  await settings.press('Control+w').catch(() => {}) // The window may go before it answers.
  await eventually(() => !app.windows().includes(settings), 'the settings close')
  await main.click('button', 'Menü')
  assert.ok(await main.sees('menuitem', 'Datei'))
})
