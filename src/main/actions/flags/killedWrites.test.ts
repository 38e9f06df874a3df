/*
 * Kills the app just as a flag change goes out to a real IMAP server, then checks that the change
 * still arrives. Each case gets its own app and mail account on one shared server. A proxy between
 * the two stops the first attempt, so the flag found at the end must come from draining the queue.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { ProcessRow } from '#test/processes/mailWorldProcess.ts'
import { App, addAccount } from '#test/randomRun.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { testMail, until } from '#test/syncedAccount.ts'

const CHANGES: Record<string, { change(app: App, mail: ProcessRow): Promise<unknown>; flag: string }> = {
  'marked as read': {
    change: (app, { pid, uid, accountId }) =>
      app.run('ask', 'set-mails-as-seen-or-unseen', 'seen', [uid], accountId, 'INBOX', [pid]),
    flag: '\\Seen',
  },
  'marked as read on its way to the trash': {
    change: (app, { pid, uid, accountId }) =>
      app.run('ask', 'move-messages-to-trash-mailbox', [pid], [uid], [''], accountId, ['INBOX'], true),
    flag: '\\Seen',
  },
  flagged: {
    change: (app, { pid, uid, accountId }) =>
      app.run('ask', 'set-flag-color-for-mails', 'red', [uid], [pid], [accountId], ['INBOX'], 'add'),
    flag: '\\Flagged',
  },
  tagged: { change: (app, { pid }) => app.run('tagMail', 'Tax', true, pid), flag: 'Tax' },
}

/**
 * One mailbox user per case, so each INBOX holds a single mail and `1:*` fetches just that one.
 */
const users = Object.keys(CHANGES).map((_, index) => `reader${index}@example.test`)
const server = await startDovecot({ users: Object.fromEntries(users.map(user => [user, 'secret'])) })
after(server.stop)

for (const [name, { change, flag }] of Object.entries(CHANGES)) {
  test(`a mail that was ${name} right before a crash is so on the server, too`, async t => {
    const app = new App()
    t.after(() => app.remove())
    const { id, proxy, asOther, close } = await addAccount(app, server, users.pop()!)
    t.after(close)
    await asOther('INBOX', client => client.append('INBOX', testMail({ subject: 'News' })))
    await app.run('sync', [id])
    const [mail] = await app.insist('rows')

    // With STORE turned into NOOP, the server gets a valid command that changes nothing. Were
    // STORE let through, the last assertion would hold even if the queue had lost the change.
    const kill = (line: string) => {
      app.kill()
      return line.replace('STORE', 'NOOP')
    }
    proxy.onCommand(/ STORE /, { edit: kill }, 1)
    await change(app, mail!)

    // The change must already be on record when the app dies, as exactly one action.
    assert.equal((await app.insist('queue')).length, 1)
    await until(async () => {
      await app.run('drainQueue', id)
      return (await app.insist('queue')).length === 0
    })
    const [message] = await asOther('INBOX', client => client.fetchAll('1:*', { flags: true }))
    assert.ok([...message!.flags!].includes(flag))
  })
}
