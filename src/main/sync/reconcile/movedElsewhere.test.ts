/*
 * Runs the app against a real Dovecot server, ends it partway through a sync, and checks that a
 * change survives when another device has moved the mail in between. Each test syncs once, kills
 * the app, lets the other client act, syncs only some folders, kills it again and then does whole
 * syncs.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { App, addAccount } from '#test/randomRun.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { testMail } from '#test/syncedAccount.ts'

/**
 * One user per test, because the tests address the mail by its number 1 in INBOX.
 */
const server = await startDovecot({
  users: { 'one@example.test': 'secret', 'both@example.test': 'secret', 'late@example.test': 'secret' },
})
after(server.stop)

/** The folders that had been visited when the app ended. */
const VISITED = { one: ['INBOX'], both: ['INBOX', 'Archive'] }

for (const [name, folders] of Object.entries(VISITED)) {
  test(`a tag that another device takes off before it files the mail goes here too, although the app ends after ${folders.join(' and ')}`, async t => {
    const app = new App()
    t.after(() => app.remove())
    const { id, asOther, close } = await addAccount(app, server, `${name}@example.test`)
    t.after(close)
    const countTagged = () => app.run('count', 'mail_identity IN (SELECT identity FROM mail_tag_metadata)')
    await asOther('INBOX', client => client.append('INBOX', testMail(), ['Errand']))
    await app.run('sync', [id])
    assert.equal(await countTagged(), 1)
    app.kill()

    // The tag goes before the move, so the copy in Archive arrives without it and no sync sees the
    // INBOX mail untagged.
    await asOther('INBOX', async client => {
      await client.messageFlagsRemove('1', ['Errand'])
      await client.messageMove('1', 'Archive')
    })
    await app.run('sync', [id], { folders })
    // After INBOX alone the row is gone and its copy unknown, which gives 0; with Archive visited
    // too it is 1.
    assert.equal(await app.run('count', 'TRUE'), folders.length - 1)
    for (let round = 0; round < 2; round++) {
      app.kill()
      await app.run('sync', [id])
    }
    assert.deepEqual([await app.run('count', 'TRUE'), await countTagged()], [1, 0])
  })
}

test('a mark reaches its mail where another device has filed that, although the app ended between its folders', async t => {
  const app = new App()
  t.after(() => app.remove())
  const { id, asOther, proxy, close } = await addAccount(app, server, 'late@example.test')
  t.after(close)
  await asOther('INBOX', client => client.append('INBOX', testMail()))
  await app.run('sync', [id])
  app.kill()

  await asOther('INBOX', client => client.messageMove('1', 'Archive'))
  await app.run('sync', [id], { folders: ['Archive'] })
  app.kill()
  // Keeps this sync from opening folders, so that the mark below is still set on the INBOX row,
  // whose mail is already in Archive.
  proxy.onCommand(/ SELECT/, { cut: 'before' })
  await app.run('sync', [id])
  await app.run('setOnline', false)
  await app.run('ask', 'set-mails-as-seen-or-unseen', 'seen', [1], id, 'INBOX', [1])
  await app.run('setOnline', true)
  proxy.clear()
  for (let round = 0; round < 2; round++) {
    await app.run('sync', [id])
    await app.run('drainQueue', id)
  }
  const [mail] = await asOther('Archive', client => client.fetchAll('1', { flags: true }))
  assert.ok(mail!.flags!.has('\\Seen'))
})
