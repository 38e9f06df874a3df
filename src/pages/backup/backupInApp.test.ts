import assert from 'node:assert/strict'
import { chmodSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { type AppWindow, startApp, type TestApp } from '#test/app.ts'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'

const folder = mkdtempSync(join(tmpdir(), 'pendravell-files-'))
chmodSync(folder, 0o777)
writeFileSync(join(folder, 'zenity'), `#!/bin/sh\ncat '${folder}/answer'\n`, { mode: 0o755 })
const env = { PATH: `${folder}:${process.env.PATH}` }

/** What the next file dialog answers. */
function choose(name: string): string {
  writeFileSync(join(folder, 'answer'), join(folder, name))
  return join(folder, name)
}

const mail = (subject: string) =>
  `From: bob@example.org\r\nTo: ${ALICE}\r\nSubject: ${subject}\r\nMessage-ID: <${subject}@example.org>\r\n\r\nHello\r\n`

const shows = (window: AppWindow, text: string) =>
  window.until(`document.body?.innerText.includes(${JSON.stringify(text)})`)

async function openDataPage(app: TestApp): Promise<AppWindow> {
  const main = await app.window()
  await main.until('window.windowAPI')
  await main.evaluate(`windowAPI.openSettingsWindow('data')`)
  return app.window('#/settings')
}

const { app, main, openMail, smtp, close } = await startAppWithMail({ mails: [mail('Stairs')], env })
after(async () => {
  await close()
  rmSync(folder, { recursive: true })
})

async function openFromFileMenu(item: string): Promise<void> {
  await main.press('F10')
  await main.click('menuitem', 'File')
  await main.click('menuitem', item)
}

test('mail is imported from an Apple Mail folder and exported again', async () => {
  await shows(main, 'Stairs')
  writeFileSync(join(folder, '1.emlx'), `${mail('Handrail').length}\n${mail('Handrail')}`)
  choose('.')
  await openFromFileMenu('Import…')
  await main.click('button', 'Apple Mail folder…')
  await main.evaluate(`{
    const select = document.querySelector('dialog select')
    select.selectedIndex = [...select.options].findIndex(option => option.text.endsWith(': Inbox'))
    select.dispatchEvent(new Event('change'))
  }`)
  assert.deepEqual(await main.accessibilityFaults(), [])
  await main.click('button', 'Import')
  await shows(main, 'Imported: 1.')
  await shows(main, 'Handrail')

  const exported = choose('export')
  await openFromFileMenu('Export…')
  await main.click('checkbox', 'Inbox')
  await main.click('button', 'Export')
  await main.misses('dialog', 'Export folders')
  const file = readdirSync(exported, { recursive: true, encoding: 'utf8' }).find(name =>
    name.endsWith('.mbox'),
  )
  const subjects = readFileSync(join(exported, file!), 'utf8').match(/(?<=^Subject: ).*/gm)
  assert.deepEqual(subjects, ['Stairs', 'Handrail'])
})

test('the source of a mail is fetched and shown', async () => {
  await openMail('Stairs')
  await main.sees('heading', 'Stairs')
  await main.press('Control+Alt+u')
  await shows(main, 'Message-ID: <Stairs@example.org>')
  await main.press('Escape')
})

test('a backup is restored under another keyring, with a restart', async t => {
  const settings = await openDataPage(app)
  const backup = choose('backup.json')
  await settings.click('button', 'Back up')
  await shows(settings, `Saved as ${backup}`)
  assert.deepEqual(await settings.accessibilityFaults(), [])
  const revealed = settings.evaluate<{ key: string }>('securityAPI.getDatabaseKey()')
  await settings.click('button', 'Show key')
  const { key } = await revealed

  const other = await startApp({ env })
  t.after(other.close)
  const setup = await other.window('#/setup-mailaccount')
  await setup.click('button', 'Restore a backup')
  await setup.click('button', 'Restore and restart')
  for (const typed of [key.slice(1), key]) {
    const prompt = await other.window('document.pendravell.invalid')
    await prompt.fill('Recovery key', typed)
    // The window closes under the key.
    await prompt.press('Enter').catch(() => {})
    if (typed !== key) await setup.click('button', 'OK')
  }
  assert.equal(await other.ended(), 0)

  const restored = await other.window()
  await shows(restored, 'The backup was restored')
  await shows(restored, 'Your recovery key is now that of the backup')
  await shows(restored, 'sign in to your accounts again')
  await shows(restored, 'Stairs')
  await restored.click('button', 'Sign in again')
  await (await other.window('#/settings')).until(`document.activeElement.type === 'password'`)
})

test('a mail that can still be taken back leaves before a restore', async () => {
  choose('backup.json')
  const late = { mail_account_id: 1, from: ALICE, to: '["bob@example.org"]', subject: 'Late', mail_body: 'x' }
  await main.evaluate(`smtpAPI.scheduleDelayedSend(${JSON.stringify({ ...late, delaySeconds: 600 })})`)
  const settings = await app.window('#/settings')
  await settings.click('button', 'Restore')
  await shows(settings, 'Emails waiting to be sent: 1')
  await settings.click('button', 'Restore and restart')
  assert.equal(await app.ended(), 0)
  assert.deepEqual(
    smtp.received.map(({ raw }) => /^Subject: (.*)$/m.exec(String(raw))?.[1]?.trim()),
    ['Late'],
  )
  await shows(await app.window(), 'The backup was restored')
})
