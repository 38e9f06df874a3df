import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { App, addAccount } from '#test/randomRun.ts'
import { testRule } from '#test/rules.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { testMail } from '#test/syncedAccount.ts'

const server = await startDovecot()
const app = new App()
const { id, proxy, asOther, mailsIn, close } = await addAccount(app, server, 'alice@example.test')
after(async () => {
  app.remove()
  await close()
  await server.stop()
})

const subjectsIn = async (path: string) => (await mailsIn(path)).map(({ subject }) => subject).sort()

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
    const kill = () => {
      app.kill()
      return ''
    }
    if (killPoint) proxy.onCommand(killPoint, { edit: kill }, 1)
    await app.run('sync', [id])
    await app.run('settleArrivals')
  }
  assert.deepEqual([await subjectsIn('INBOX'), await subjectsIn('Trash')], [[], offers])
})
