import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { settleArrivals } from '#main/arrivals/arrivalSteps.ts'
import { replaceAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { countBlockedSenderMails } from '#main/contacts/blockedSenderMoves.ts'
import { setContactBlocked } from '#main/contacts/blocking.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { snoozedFolderPaths } from '#main/triage/snooze/snoozedFolder.ts'
import { testRule } from '#test/rules.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { startMailWorld, testMail } from '#test/syncedAccount.ts'

const world = await startMailWorld()
const server = await startDovecot({ publicFolders: true })
after(async () => {
  await world.close()
  await server.stop()
})
const login = { port: server.port, user: 'alice@example.test', password: 'secret' }
const account = await world.addAccount({ own: login })
const roles = () => ['archive', 'trash', 'sent'].map(role => findBySpecialUse(account.id, role)?.path)

test('the Archive, Trash or Snoozed of everybody never becomes the own one', async () => {
  const other = await account.other()
  for (const name of ['Archive', 'Trash', 'Sent', 'Snoozed', 'News'])
    await other.mailboxCreate(`Öffentlich/${name}`)
  await account.sync()
  assert.deepEqual(roles(), [undefined, undefined, undefined])
  assert.deepEqual(snoozedFolderPaths(account.id), [])

  for (const path of ['Old/Archive', 'Mine/Old/Archive', 'Trash', 'Snoozed']) await other.mailboxCreate(path)
  await account.sync()
  assert.deepEqual(roles(), ['Old/Archive', 'Trash', undefined])
  assert.deepEqual(snoozedFolderPaths(account.id), ['Snoozed'])
})

test('blocks take nothing out of a folder of everybody, and rules only when they name it', async () => {
  const spammer = 'spam@example.net'
  await setContactBlocked(spammer, true)
  replaceAutomationRules([
    testRule([['subject', 'starts_with', 'Offer']], [['move_to_trash']]),
    testRule(
      [
        ['mailbox', 'equals', account.mailboxId('Öffentlich/News')],
        ['subject', 'starts_with', 'Old'],
      ],
      [['move_to_trash']],
    ),
  ])
  await (await account.other()).mailboxCreate('Junk')
  await account.sync()
  for (const path of ['INBOX', 'Öffentlich/News']) {
    await account.append(path, testMail({ subject: 'Spam', headers: { From: spammer } }))
    for (const subject of ['Offer', 'Old']) await account.append(path, testMail({ subject }))
  }
  await account.sync()
  await settleArrivals()
  const subjects = async (path: string) => (await account.onServer(path)).map(({ subject }) => subject).sort()
  assert.deepEqual(await subjects('INBOX'), ['Old'])
  assert.deepEqual(await subjects('Öffentlich/News'), ['Offer', 'Spam'])
  assert.deepEqual(await subjects('Trash'), ['Offer', 'Old'])
  assert.equal(await countBlockedSenderMails({ kind: 'addresses', addresses: [spammer] }), 0)
})
