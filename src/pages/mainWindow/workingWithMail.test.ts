import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { mailProviderEnv } from '#test/app/mailProvider.ts'
import { startApp } from '#test/app.ts'
import { eventually } from '#test/pages/hands.ts'
import { createAuthority } from '#test/servers/certificates.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { startSmtpServer } from '#test/servers/smtp.ts'
import { testMail } from '#test/syncedAccount.ts'

const alice = 'alice@example.test'
const authority = createAuthority()
const certificate = authority.issue({ names: ['imap.example.test', 'smtp.example.test'] })
const [imap, smtp] = await Promise.all([startDovecot({ certificate }), startSmtpServer({ certificate })])
const app = await startApp({
  env: mailProviderEnv(authority, imap, smtp),
  displaySize: '1700x1000',
})
after(() => Promise.all([app.close(), imap.stop(), smtp.stop()]))

/** The list goes by the server's time of arrival, which has whole seconds. */
async function deliver(mail: string): Promise<void> {
  await imap.deliver(alice, mail)
  const second = Math.floor(Date.now() / 1000)
  await eventually(() => Date.now() / 1000 > second + 1.1, 'the next second')
}

async function serverHolds(count: number, folder: string, ...search: string[]): Promise<void> {
  const found = () => imap.doveadm('search', '-u', alice, 'mailbox', folder, ...search).catch(() => '')
  const holds = async () => (await found()).split('\n').filter(Boolean).length === count
  await eventually(holds, `${count} mails in ${folder}`)
}

test('mail is archived, brought back, flagged and filed into a new folder, on the server too', async () => {
  await deliver(testMail({ subject: 'Lease' }))
  await deliver(testMail({ subject: 'Stairs', headers: { 'Message-ID': '<stairs@example.org>' } }))
  await deliver(testMail({ subject: 'Re: Stairs', headers: { 'In-Reply-To': '<stairs@example.org>' } }))
  const setup = await app.window('#/setup-mailaccount')
  await setup.fill('Your name', 'Alice')
  await setup.fill('Email address', alice)
  await setup.fill('Password', 'secret')
  await setup.click('button', 'Continue')

  const main = await app.window()
  const subjects = `[...document.querySelectorAll('.mail-list .subject')].map(one => one.innerText).join()`
  const lists = (expected: string) => main.until(`${subjects} === '${expected}'`)
  await lists('Re: Stairs,Lease')
  await main.evaluate(`store.set('appSettings.mail.markAsReadMode', 'manual')`)

  await main.evaluate('document.querySelector(".mail-list").focus()')
  await main.press('Home')
  await main.click('button', 'Archive')
  await lists('Lease')
  await serverHolds(2, 'Archive')
  await main.press('Control+z')
  await lists('Re: Stairs,Lease')
  await serverHolds(2, 'INBOX', 'subject', 'Stairs', 'unseen')

  await main.press('End')
  await main.click('button', 'Flag')
  await main.click('menuitem', 'Blue')
  await serverHolds(1, 'INBOX', 'flagged')
  await main.sees('treeitem', 'Blue 1')

  await main.click('button', 'Folder options')
  await main.click('menuitem', 'New folder…')
  await main.fill('Name', 'a/b')
  await main.press('Enter')
  await main.until('document.querySelector("dialog").innerText.includes("separates folder levels")')
  await main.fill('Name', 'Verträge')
  await main.press('Enter')
  await main.sees('treeitem', 'Verträge')
  await main.click('button', 'Move to folder…')
  await main.fill('Find a folder', 'vertr', 'combobox')
  await main.press('Enter')
  await serverHolds(1, 'Verträge', 'flagged')

  await main.click('treeitem', 'Verträge 1 unread')
  await lists('Lease')
  await main.press('F2')
  await main.fill('Name', '契約')
  await main.press('Enter')
  await main.until('document.querySelector("h1").innerText === "契約"')
  await main.until('document.activeElement.innerText.startsWith("契約")')
  await lists('Lease')
  await serverHolds(1, '契約')
  assert.deepEqual(await main.accessibilityFaults(), [])
})
