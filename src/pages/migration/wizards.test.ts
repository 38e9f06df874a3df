import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { mailProviderEnv } from '#test/app/mailProvider.ts'
import { type AppWindow, startApp } from '#test/app.ts'
import { createAuthority } from '#test/servers/certificates.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { startSmtpServer } from '#test/servers/smtp.ts'
import { testMail } from '#test/syncedAccount.ts'
import { writeThunderbirdProfile } from '#test/thunderbirdProfile.ts'

const [ALICE, NEW] = ['alice@example.test', 'new@example.test']
const PATIENCE_MS = 60_000

const authority = createAuthority()
const certificate = authority.issue({ names: ['imap.example.test', 'smtp.example.test'] })
const imap = await startDovecot({ certificate, users: { [ALICE]: 'secret', [NEW]: 'another' } })
const smtp = await startSmtpServer({ certificate })
const app = await startApp({ built: true, env: mailProviderEnv(authority, imap, smtp) })
after(() => Promise.all([app.close(), imap.stop(), smtp.stop()]))
writeThunderbirdProfile(app.env.HOME!)
await imap.deliver(ALICE, testMail({ subject: 'Waiting on the server' }))

const shows = (window: AppWindow, text: string) =>
  window.until(`document.body?.innerText.includes(${JSON.stringify(text)})`, PATIENCE_MS)

async function looksRight(window: AppWindow, text: string): Promise<void> {
  await shows(window, text)
  assert.deepEqual(await window.accessibilityFaults(), [])
}

const select = (window: AppWindow, selector: string, label: string) =>
  window.evaluate(`{
    const select = document.querySelector('dialog ${selector}')
    select.selectedIndex = [...select.options].findIndex(({ text }) => text.includes('${label}'))
    select.dispatchEvent(new Event('change'))
  }`)

test('from the account set-up through the wizard to a working account', async () => {
  const setup = await app.window('#/setup-mailaccount')
  await looksRight(setup, 'Import from another program')
  await setup.click('button', 'Import from another program').catch(() => {})
  const main = await app.window()
  await looksRight(main, 'Mozilla Thunderbird')
  await main.click('button', 'Continue')
  await looksRight(main, 'Local Folders / Family / Letters')
  await main.click('button', 'Continue')
  await main.fill('Password', 'wrong')
  await main.click('button', 'Test and import')
  await looksRight(main, 'The server refused this password.')
  await main.fill('Password', 'secret')
  await main.click('button', 'Test and import')
  await looksRight(main, 'Rules: 2 of 3 imported')
  await shows(main, 'it would match more emails than before')
  await main.click('button', 'Finish')
  await shows(main, 'Waiting on the server')
  await shows(main, 'Family')
})

test('the File menu imports a dropped mail into a folder on the server', async () => {
  const main = await app.window()
  await main.click('button', 'Menu')
  await main.click('menuitem', 'File')
  await main.click('menuitem', 'Import…')
  await shows(main, 'drop them here')
  await main.evaluate(`{
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([${JSON.stringify(testMail({ subject: 'From a file' }))}], 'one.eml'))
    document.querySelector('dialog').dispatchEvent(new DragEvent('drop', { dataTransfer }))
  }`)
  await select(main, 'select', 'Inbox')
  await looksRight(main, 'one.eml')
  await main.click('button', 'Import')
  await shows(main, 'Imported: 1.')
  await shows(main, 'From a file')
})

test('the server migration copies an account, and shows its result again when reopened', async () => {
  const main = await app.window()
  const open = async () => {
    await main.click('button', 'Menu')
    await main.click('menuitem', 'Pendravell')
    await main.click('menuitem', 'Move emails to another server…')
  }
  await open()
  await shows(main, 'Copy from')
  await main.until(`document.querySelector('dialog select').options.length === 2`)
  await select(main, '.source select', ALICE)
  await main.fill('Server', 'imap.example.test')
  await main.fill('User name', NEW)
  await main.fill('Password', 'another')
  await looksRight(main, 'Copy to')
  await main.click('button', 'Test and continue')
  await looksRight(main, 'INBOX (2)')
  await main.click('button', 'Start copying')
  await looksRight(main, 'Copied: 2.')
  assert.match(
    await imap.doveadm('fetch', '-u', NEW, 'hdr.subject', 'mailbox', 'INBOX'),
    /Waiting on the server.*From a file/s,
  )
  await main.press('Escape')
  await main.misses('button', 'Finish')
  await open()
  await shows(main, 'Everything is copied')
  assert.deepEqual(main.errors, [])
})
