/*
 * Removes the target account while a move into it is still fetching from the source, then checks
 * that the source keeps its mails and has nothing queued.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { accountWithMails, assertFolder, moveTo, queuedActions, selection } from '#test/mailWorldActions.ts'
import { startMailWorld, until } from '#test/syncedAccount.ts'
import { removeMailAccountInSteps } from './AccountRemoval.ts'

const world = await startMailWorld()
after(world.close)

test('mails on their way into an account that is removed meanwhile stay where they came from', async () => {
  const [source, target] = [await accountWithMails(world, 'a b c'), await accountWithMails(world, '')]
  const isFetch = / UID FETCH .*BODY/
  // Forgets the commands of the setup, so that the wait below cannot match an earlier fetch.
  source.proxy.commands.length = 0
  // The delay holds the move open while the account is removed.
  source.proxy.onCommand(isFetch, { delay: 500 }, 1)
  const moving = moveTo(selection(source, 'INBOX'), target.id, 'Archive')
  await until(() => source.proxy.commands.some(line => isFetch.test(line)))
  assert.equal(await removeMailAccountInSteps(target.id), true)
  await moving
  // Anything left in the queue gets its chance to act before the result is checked.
  await processQueue()
  await source.sync()
  assert.deepEqual(queuedActions(source), [])
  await assertFolder(source, 'INBOX', 'a b c')
})
