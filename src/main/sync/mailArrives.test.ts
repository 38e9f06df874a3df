import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { mailProviderEnv } from '#test/app/mailProvider.ts'
import { startApp } from '#test/app.ts'
import { createAuthority } from '#test/servers/certificates.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { startSmtpServer } from '#test/servers/smtp.ts'
import { testMail } from '#test/syncedAccount.ts'

const alice = 'alice@example.test'
const authority = createAuthority()
const certificate = authority.issue({ names: ['imap.example.test', 'smtp.example.test'] })
const [imap, smtp] = await Promise.all([
  startDovecot({ certificate }),
  startSmtpServer({ certificate, users: { [alice]: 'secret' } }),
])
const app = await startApp({ env: mailProviderEnv(authority, imap, smtp) })
after(() => Promise.all([app.close(), imap.stop(), smtp.stop()]))

async function shown(text: string, isShown = true): Promise<void> {
  const main = await app.window()
  await main.until(`document.body?.innerText.includes(${JSON.stringify(text)}) === ${isShown}`)
}

test('mail arrives in the running app: after the set-up, live, and after a restart', async () => {
  await imap.deliver(alice, testMail({ subject: 'There before' }))
  const setup = await app.window('#/setup-mailaccount')
  await setup.fill('Your name', 'Alice')
  await setup.fill('Email address', alice)
  await setup.fill('Password', 'secret')
  await setup.click('button', 'Continue')
  await shown('There before')

  await imap.deliver(alice, testMail({ subject: 'Just in' }))
  await shown('Just in')
  await imap.doveadm('expunge', '-u', alice, 'mailbox', 'INBOX', 'subject', 'There before')
  await shown('There before', false)

  assert.equal(await app.kill(), 0)
  await imap.deliver(alice, testMail({ subject: 'While closed' }))
  await imap.doveadm('expunge', '-u', alice, 'mailbox', 'INBOX', 'subject', 'Just in')
  app.start()
  await shown('While closed')
  await shown('Just in', false)
})
