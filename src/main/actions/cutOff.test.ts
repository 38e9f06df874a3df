import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { App, addAccount } from '#test/randomRun.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { testMail, until } from '#test/syncedAccount.ts'

const MAILS = 500
const FOLDERS = { 'move-messages-to-archive-mailbox': 'Archive', 'delete-messages-from-mailbox': null }

const users = ['archiver@example.test', 'deleter@example.test']
const server = await startDovecot({ users: Object.fromEntries(users.map(user => [user, 'secret'])) })
after(server.stop)

for (const [index, [command, target]] of Object.entries(FOLDERS).entries()) {
  test(`"${command}" of many mails without a connection is whole after a crash in the middle`, async t => {
    const app = new App()
    t.after(() => app.remove())
    const { id, asOther, mailsIn, close } = await addAccount(app, server, users[index]!)
    t.after(close)
    await asOther('INBOX', async client => {
      for (let number = 0; number < MAILS; number++) await client.append('INBOX', testMail())
    })
    await app.run('sync', [id])
    await app.run('setOnline', false)
    const rows = await app.insist('rows')
    const [pids, uids] = [rows.map(row => row.pid), rows.map(row => row.uid)]
    assert.equal(pids.length, MAILS)

    const left = async () => (await app.insist('rows')).filter(row => row.path === 'INBOX').length
    if (target)
      void app.run(
        'ask',
        'move-messages-to-archive-mailbox',
        pids,
        uids,
        [],
        id,
        pids.map(() => 'INBOX'),
      )
    else void app.run('ask', 'delete-messages-from-mailbox', pids, uids, id, 'INBOX')
    // Nearly always in the middle; a quick machine may be done by then.
    await until(async () => (await left()) < MAILS)
    app.kill()

    await app.run('setOnline', false)
    await until(async () => (await left()) === 0)
    await app.run('setOnline', true)
    await until(async () => {
      await app.run('drainQueue', id)
      return (await app.insist('queue')).length === 0
    })
    assert.equal((await mailsIn('INBOX')).length, 0)
    if (target) assert.equal((await mailsIn(target)).length, MAILS)
  })
}
