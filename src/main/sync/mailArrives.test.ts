import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { testMail } from '#test/syncedAccount.ts'

const { app, imap, shows, close } = await startAppWithMail({
  mails: [testMail({ subject: 'There before' })],
})
after(close)

test('mail arrives in the running app: after the set-up, live, and after a restart', async () => {
  await shows('There before')

  await imap.deliver(ALICE, testMail({ subject: 'Just in' }))
  await shows('Just in')
  await imap.doveadm('expunge', '-u', ALICE, 'mailbox', 'INBOX', 'subject', 'There before')
  await shows('There before', false)

  assert.equal(await app.kill(), 0)
  await imap.deliver(ALICE, testMail({ subject: 'While closed' }))
  await imap.doveadm('expunge', '-u', ALICE, 'mailbox', 'INBOX', 'subject', 'Just in')
  app.start()
  await shows('While closed')
  await shows('Just in', false)
})
