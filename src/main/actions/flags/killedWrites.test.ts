import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { App, addAccount } from '#test/randomRun.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { testMail, until } from '#test/syncedAccount.ts'

const USER = 'reader@example.test'
const server = await startDovecot({ users: { [USER]: 'secret' } })
after(server.stop)

test('a mail that was marked as read right before a crash is read on the server, too', async t => {
  const app = new App()
  t.after(() => app.remove())
  const { id, proxy, asOther, close } = await addAccount(app, server, USER)
  t.after(close)
  await asOther('INBOX', client => client.append('INBOX', testMail({ subject: 'News' })))
  await app.run('sync', [id])
  const [mail] = await app.insist('rows')

  const kill = (line: string) => {
    app.kill()
    return line.replace('STORE', 'NOOP')
  }
  proxy.onCommand(/ STORE /, { edit: kill }, 1)
  await app.run('ask', 'set-mails-as-seen-or-unseen', 'seen', [mail!.uid], id, 'INBOX', [mail!.pid])

  assert.equal((await app.insist('queue')).length, 1)
  await until(async () => {
    await app.run('drainQueue', id)
    return (await app.insist('queue')).length === 0
  })
  const [message] = await asOther('INBOX', client => client.fetchAll('1:*', { flags: true }))
  assert.ok(message!.flags!.has('\\Seen'))
})
