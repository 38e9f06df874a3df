/*
 * Compares one synced account's stored mails with three mailboxes on the test server, reached
 * under another host name: its own, one with a different mail, and an empty one.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { startMailWorld, testMail } from '#test/syncedAccount.ts'
import { isSameMailbox } from './sameMailbox.ts'

const world = await startMailWorld()
after(world.close)

test('a mailbox is known again under a new name of its server, and never taken for another’s', async () => {
  const [account, other, empty] = [
    await world.addAccount(),
    await world.addAccount(),
    await world.addAccount(),
  ]
  for (const subject of ['One', 'Two', 'Three']) await account.append('INBOX', testMail({ subject }))
  await other.append('INBOX', testMail({ subject: 'Another' }))
  await account.sync()
  const client = await account.other('INBOX')
  // Deleted after the sync, so the stored copy knows a mail that the server lacks; the remaining
  // ones must still suffice for a match.
  await client.messageDelete('2', { uid: true })

  const stored = getStoredCredentialsForMailAccount(account.id)!
  const opens = (user: string) =>
    isSameMailbox({ ...stored, incoming_server: 'localhost', incoming_username: user })
  // The empty inbox gives false because no fetched mail means no proof.
  assert.deepEqual(
    [await opens(account.user), await opens(other.user), await opens(empty.user)],
    [true, false, false],
  )
})
