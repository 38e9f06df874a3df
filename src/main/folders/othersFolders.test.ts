import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { snoozedFolderPaths } from '#main/triage/snooze/snoozedFolder.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { startMailWorld } from '#test/syncedAccount.ts'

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
    await other.mailboxCreate(`Public/${name}`)
  await account.sync()
  assert.deepEqual(roles(), [undefined, undefined, undefined])
  assert.deepEqual(snoozedFolderPaths(account.id), [])

  for (const path of ['Old/Archive', 'Mine/Old/Archive', 'Trash', 'Snoozed']) await other.mailboxCreate(path)
  await account.sync()
  assert.deepEqual(roles(), ['Old/Archive', 'Trash', undefined])
  assert.deepEqual(snoozedFolderPaths(account.id), ['Snoozed'])
})
