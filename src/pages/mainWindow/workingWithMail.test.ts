import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { ALICE, setUpAccount, startAppWithServers } from '#test/appWithMail.ts'
import { eventually } from '#test/pages/hands.ts'
import { testMail } from '#test/syncedAccount.ts'

const { app, imap, close } = await startAppWithServers({ displaySize: '1700x1000' })
after(close)

/** The list goes by the server's time of arrival, which has whole seconds. */
async function deliver(mail: string): Promise<void> {
  await imap.deliver(ALICE, mail)
  const second = Math.floor(Date.now() / 1000)
  await eventually(() => Date.now() / 1000 > second + 1.1, 'the next second')
}

async function serverHolds(count: number, folder: string, ...search: string[]): Promise<void> {
  const found = () => imap.doveadm('search', '-u', ALICE, 'mailbox', folder, ...search).catch(() => '')
  const holds = async () => (await found()).split('\n').filter(Boolean).length === count
  await eventually(holds, `${count} mails in ${folder}`)
}

test('mail is archived, brought back, flagged and filed into a new folder, on the server too', async () => {
  await deliver(testMail({ subject: 'Lease' }))
  await deliver(testMail({ subject: 'Stairs', headers: { 'Message-ID': '<stairs@example.org>' } }))
  await deliver(testMail({ subject: 'Re: Stairs', headers: { 'In-Reply-To': '<stairs@example.org>' } }))
  await setUpAccount(app)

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
