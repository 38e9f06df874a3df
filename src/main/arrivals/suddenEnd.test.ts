/*
 * Kills the app at chosen points of its IMAP traffic and checks that the automation rules still
 * finish their work. The proxy triggers each kill, and later `sync` and `settleArrivals` runs must
 * pick up what was left. Both tests share one server, account and app, so each sets its own rules
 * and subjects.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { App, addAccount } from '#test/randomRun.ts'
import { testRule } from '#test/rules.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { testMail, until } from '#test/syncedAccount.ts'

const server = await startDovecot()
const app = new App()
const { id, proxy, asOther, mailsIn, close } = await addAccount(app, server, 'alice@example.test')
after(async () => {
  app.remove()
  await close()
  await server.stop()
})

const subjectsIn = async (path: string) => (await mailsIn(path)).map(({ subject }) => subject).sort()
const kill = {
  edit() {
    app.kill()
    return ''
  },
}

test('rules act on every mail that arrived, wherever the app is killed', async () => {
  await app.run('sync', [id])
  await app.run('replaceAutomationRules', [
    testRule([['subject', 'starts_with', 'Offer']], [['notify', 'An offer'], ['move_to_trash']]),
  ])
  const offers: string[] = []
  const killPoints = [/ UID FETCH /, / UID MOVE /, /^\S+ (LOGOUT|CLOSE|SELECT|STATUS) /]
  // The closing null adds a round in which no kill is armed.
  for (const killPoint of [...killPoints, null]) {
    for (let count = 0; count < 3; count++) {
      // Counting from 10 keeps two digits up to 21, the last of four rounds of three, so sorting
      // as text gives the order of pushing.
      offers.push(`Offer ${offers.length + 10}`)
      await asOther('INBOX', client => client.append('INBOX', testMail({ subject: offers.at(-1)! })))
    }
    proxy.clear()
    if (killPoint) proxy.onCommand(killPoint, kill, 1)
    await app.run('sync', [id])
    await app.run('settleArrivals')
  }
  await until(async () => {
    await app.run('sync', [id])
    return (await subjectsIn('INBOX')).length === 0
  })
  // Comparing whole lists catches a mail that is missing as well as one that arrived twice.
  assert.deepEqual(await subjectsIn('Trash'), offers)
})

test('what follows on a move is still done when the app is killed in that or right after it', async () => {
  await app.run('sync', [id])
  await app.run('replaceAutomationRules', [
    testRule(
      [['subject', 'starts_with', 'Bill']],
      [['move_to_junk'], ['mark_as_read'], ['set_flag_color', 'red']],
    ),
  ])
  // At the answer the server has already moved the mail, so only the follow-up actions remain.
  const killPoints = [
    () => proxy.onCommand(/ UID MOVE /, kill, 1),
    () => proxy.onAnswer(/ OK .*Move completed/, kill, 1),
    () => proxy.onCommand(/ UID STORE .*Seen/, kill, 1),
  ]
  for (const [index, willBeKilled] of killPoints.entries()) {
    await asOther('INBOX', client => client.append('INBOX', testMail({ subject: `Bill ${index}` })))
    proxy.clear()
    willBeKilled()
    await until(async () => {
      await app.run('sync', [id])
      await app.run('settleArrivals')
      // Mails of earlier rounds stay in Junk, so index 2 needs three that are both read and
      // flagged.
      const done = await asOther('Junk', client => client.search({ seen: true, flagged: true }))
      return done && done.length > index
    })
  }
})
