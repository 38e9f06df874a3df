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
  for (const killPoint of [...killPoints, null]) {
    for (let count = 0; count < 3; count++) {
      offers.push(`Offer ${offers.length + 10}`)
      await asOther('INBOX', client => client.append('INBOX', testMail({ subject: offers.at(-1)! })))
    }
    proxy.clear()
    if (killPoint) proxy.onCommand(killPoint, kill, 1)
    await app.run('sync', [id])
    await app.run('settleArrivals')
  }
  await until(async () => (await subjectsIn('INBOX')).length === 0)
  assert.deepEqual(await subjectsIn('Trash'), offers)
})

test('what follows on a move is still done, and once, when the app is killed in that or right after it', async () => {
  await app.run('replaceAutomationRules', [
    testRule(
      [['subject', 'starts_with', 'Bill']],
      [['move_to_junk'], ['mark_as_read'], ['copy_to_mailbox', `${id}-Archive`]],
    ),
  ])
  const killPoints = [
    () => proxy.onCommand(/ UID MOVE /, kill, 1),
    () => proxy.onAnswer(/ OK .*Move completed/, kill, 1),
    () => proxy.onCommand(/ UID STORE .*Seen/, kill, 1),
  ]
  const bills: string[] = []
  for (const willBeKilled of killPoints) {
    bills.push(`Bill ${bills.length + 1}`)
    await asOther('INBOX', client => client.append('INBOX', testMail({ subject: bills.at(-1)! })))
    proxy.clear()
    willBeKilled()
    for (let start = 0; start < 2; start++) {
      await app.run('sync', [id])
      await app.run('settleArrivals')
    }
    await until(async () => (await subjectsIn('Archive')).length >= bills.length)
  }
  const read = await asOther('Junk', client => client.search({ seen: true }))
  assert.deepEqual([await subjectsIn('Archive'), await subjectsIn('Junk')], [bills, bills])
  assert.equal(Array.isArray(read) && read.length, bills.length)
})
