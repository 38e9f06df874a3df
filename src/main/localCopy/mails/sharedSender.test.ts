/*
 * Puts mails on test accounts, syncs them, and asks isFromSharedAlias about the stored rows. The
 * first test moves mails of two accounts into a local folder, where the addresses of both count as
 * the user's own; the second keeps to one account and varies recipients, Reply-To and folder.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { moveMailsToLocalFolder } from '#main/actions/move/localMove.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { startMailWorld, testMail } from '#test/syncedAccount.ts'
import { createLocalMailbox } from '../accounts/LocalFolders.ts'
import { isFromSharedAlias } from './sharedSender.ts'

const world = await startMailWorld()
after(world.close)

test('what one of two people who share the app has got from the other is not taken for sent in Local Folders', async () => {
  const [anna, bob] = [await world.addAccount(), await world.addAccount()]
  const made = createLocalMailbox('Kept')
  assert.ok(made.ok)
  const inLocalFolders = async (account: typeof bob, folder: string, to: string) => {
    await account.append(folder, testMail({ headers: { From: anna.user, To: to } }))
    await account.sync()
    const { pid } = account.rows(folder)[0]!
    // Stands for the verdict of a receiving server, which Local Folders need besides an own
    // recipient other than the sender.
    if (folder === 'INBOX') db.prepare(`UPDATE mails SET auth_spf_result = 'pass' WHERE pid = ?`).run(pid)
    assert.ok((await moveMailsToLocalFolder([pid], made.mailbox.id)).success)
    return pid
  }
  // Anna is the sender each time. The first mail has a verdict and goes to Bob, so it counts; the
  // second has no verdict, and the third names no own address as recipient.
  for (const [account, folder, to, expected] of [
    [bob, 'INBOX', bob.user, true],
    [anna, 'Sent', bob.user, false],
    [anna, 'INBOX', 'walks@lists.example.org', false],
  ] as const)
    assert.equal(isFromSharedAlias(await inLocalFolders(account, folder, to)), expected, `${folder} ${to}`)
})

test('what a web form sends in the name of the user is not from the user, also where the provider puts a copy into Sent', async () => {
  const account = await world.addAccount()
  const send = (folder: string, subject: string, headers: Record<string, string>) =>
    account.append(folder, testMail({ subject, headers: { From: account.user, ...headers } }))
  // The customer is neither an own address nor in To, so answers are wanted elsewhere.
  const form = { 'Reply-To': 'customer@example.org', To: 'orders@example.test' }
  await send('INBOX', 'Form', form)
  // Outside the inbox and without a verdict, the own address in To is what tells this from the
  // next mail.
  await send('Archive', 'Read form', { ...form, To: `boss@example.test, ${account.user}` })
  await send('Archive', 'Sent and filed', form)
  // Only To is compared with Reply-To, so a Cc to the customer changes nothing.
  await send('INBOX', 'Form that the customer gets too', { ...form, Cc: 'customer@example.org' })
  const list = 'walks@lists.example.org'
  await send('INBOX', 'Own post', { To: list, Cc: account.user, 'Reply-To': list })
  const ofList = { 'Reply-To': list, 'List-Id': '<walks.lists.example.org>' }
  await send('INBOX', 'Post of another', { ...ofList, From: 'ann@example.org', To: list })
  // The list is not in To here, so it has to be known by the List-Id of the post before.
  await send('INBOX', 'Copied to a list', { ...ofList, To: 'boss@example.test', Cc: list })
  await send('INBOX', 'To a colleague', { To: `boss@example.test, ${account.user}` })
  // The same Message-ID in both folders makes two copies of one mail. With a copy in Sent, only an
  // own address in To counts, not one in Cc.
  for (const folder of ['INBOX', 'Sent']) {
    await send(folder, 'Form with a copy', { ...form, To: account.user, 'Message-ID': '<form@example.test>' })
    const copied = { To: 'bob@example.org', Cc: account.user, 'Message-ID': '<copied@example.test>' }
    await send(folder, 'Copied to oneself', { ...form, ...copied })
  }
  await send('Sent', 'Sent', { ...form, Cc: account.user })
  await send('Archive', 'Sent for the team', { ...form, Cc: 'customer@example.org' })
  await account.sync()
  const received = ['INBOX', 'Archive', 'Sent'].flatMap(folder => account.rows(folder))
  // 'Form with a copy' appears twice, once for its row in each folder.
  assert.deepEqual(
    received.filter(({ pid }) => isFromSharedAlias(pid)).map(({ subject }) => subject),
    ['Form', 'Form that the customer gets too', 'Form with a copy', 'Read form', 'Form with a copy'],
  )
})
