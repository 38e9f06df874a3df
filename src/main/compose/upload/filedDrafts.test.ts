/*
 * Puts drafts through uploads that are slow, cut or held back offline, moves or deletes them
 * meanwhile, and checks which text ends up in which folder. The tests share one mail world, but
 * each adds its own account, so what they assert about folders concerns that account's mails
 * alone. A save returns before its upload has finished, so the tests wait for a uid or for the
 * upload's end where the next step depends on it. Work that is left over is then driven by hand,
 * through the queue, the retry pass and a sync.
 */
import assert from 'node:assert/strict'
import { after, describe, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { processQueue } from '#main/queue/run/processQueue.ts'
import {
  ask,
  assertFolder,
  goOffline,
  moveTo,
  queuedActions,
  selection,
  subjectsOf,
} from '#test/mailWorldActions.ts'
import { startMailWorld, type TestAccount, testMail, until } from '#test/syncedAccount.ts'
import { deleteDraftEverywhere } from '../drafts/deleteDraft.ts'
import { writeDraftUpdate, writeNewDraft } from '../drafts/saveDraft.ts'
import { prepareDraftForEditing } from '../windows/editDraftGate.ts'
import { runDraftRetryPass } from './draftRetry.ts'
import { countDraftsOwedToServer } from './owedDrafts.ts'
import { isUploadRunning } from './uploadState.ts'

const world = await startMailWorld()
after(world.close)

/**
 * With a pid it saves over that draft, without one it creates a draft. The subject doubles as the
 * body, so comparing subjects tells which text survived.
 */
function save({ id }: TestAccount, subject: string, pid?: number): number {
  const payload = { mail_account_id: id, subject, mail_body: subject, to: [], forceAppend: true }
  return (pid ? writeDraftUpdate({ ...payload, pid }, null) : writeNewDraft(payload, null)).pid!
}

/** Each ends with a draft whose newest text the server lacks, or may lack. */
const STATES = {
  async 'while its upload runs'(account: TestAccount) {
    // Without the delay the upload could be over before `isUploadRunning` is ever seen to be true.
    account.proxy.onCommand(/ APPEND /, { delay: 500 }, 1)
    const pid = save(account, 'new')
    await until(() => isUploadRunning(pid))
  },
  async 'after an upload without an answer'(account: TestAccount) {
    account.proxy.onCommand(/ APPEND /, { cut: 'after' }, 1)
    const pid = save(account, 'new')
    // Both halves are needed: before the APPEND goes out no upload may be running yet, and once it
    // is out the upload may still be waiting for its answer.
    await until(() => account.proxy.commands.some(line => line.includes(' APPEND ')) && !isUploadRunning(pid))
  },
  async 'with a text written offline'(account: TestAccount, goOffline: () => void) {
    const pid = save(account, 'old')
    // The server must hold 'old' first, so that 'new' is a later revision of a known copy, while
    // 'never up' has no copy at all.
    await until(() => account.rows('Drafts')[0]!.uid && !isUploadRunning(pid))
    goOffline()
    save(account, 'new', pid)
    save(account, 'never up')
    await delay(50)
  },
}

const WAYS = {
  trash: (account: TestAccount) => {
    const [pids, uids, ids, , paths] = selection(account, 'Drafts')
    return ask('move-messages-to-trash-mailbox', pids, uids, ids, account.id, paths)
  },
  'delete for good': (account: TestAccount) => {
    const [pids, uids] = selection(account, 'Drafts')
    return ask('delete-messages-from-mailbox', pids, uids, account.id, 'Drafts')
  },
}

describe('a draft that the user takes out of the list of drafts stays out, and goes with its newest text', () => {
  // Two ways times three states give six tests.
  for (const [way, leave] of Object.entries(WAYS))
    for (const [state, prepare] of Object.entries(STATES))
      test(`${way}, ${state}`, async t => {
        const account = await world.addAccount()
        await account.sync()
        let goOnline = () => {}
        // Only the offline state calls this; for the others `goOnline` stays a function that does
        // nothing.
        await prepare(account, () => {
          goOnline = goOffline(t)
        })
        assert.ok(await leave(account))
        goOnline()
        // The queue runs first in each round, so a removal that the first retry pass leaves to it
        // is replayed in the second.
        for (let round = 0; round < 2; round++) {
          await processQueue()
          await runDraftRetryPass()
          await account.sync()
        }
        // The key in `STATES` decides what is expected: the offline state leaves two drafts,
        // 'never up' and 'new', the others one.
        const texts = state.includes('offline') ? 'never up new' : 'new'
        for (const mailsOf of [account.rows, account.onServer]) {
          assert.equal(subjectsOf(await mailsOf('Drafts')), '')
          assert.equal(subjectsOf(await mailsOf('Trash')), way === 'trash' ? texts : '')
        }
        // The count is not limited to this account, so no test may leave a debt behind.
        assert.equal(countDraftsOwedToServer(), 0)
      })
})

// A UID counts only within its own folder, so one kept from Drafts could name a different mail in
// Trash.
test('a draft that is filed while its copy is gone keeps no number of the folder that it left', async t => {
  const account = await world.addAccount()
  await account.sync()
  const pid = save(account, 'old')
  await until(() => account.rows('Drafts')[0]!.uid && !isUploadRunning(pid))
  const goOnline = goOffline(t)
  save(account, 'new', pid)
  assert.ok(await WAYS.trash(account))
  await (await account.other('Drafts')).messageDelete('1:*')
  goOnline()

  await processQueue()
  // Set only after the queue has replayed the move, so that the cut falls into the retry pass.
  account.proxy.onCommand(/ UID FETCH /, { cut: 'before' }, 1)
  await runDraftRetryPass()
  await processQueue()
  assert.deepEqual(queuedActions(account), [])
  await assertFolder(account, 'Trash', 'new')
})

test('a received mail that was moved to Drafts is not written on, but a draft that another program left unmarked is', async () => {
  const account = await world.addAccount()
  await account.append('INBOX', testMail())
  // The sender is the account's own address in capitals, so recognising the draft must not depend
  // on case.
  await account.append('Drafts', testMail({ headers: { From: account.user.toUpperCase() } }))
  await account.sync()
  const [draft] = account.rows('Drafts')
  const [received] = account.rows('INBOX')
  await moveTo(selection(account, 'INBOX'), account.id, 'Drafts')
  assert.equal(await prepareDraftForEditing(received!.pid), false)
  assert.equal(await prepareDraftForEditing(draft!.pid), true)
})

test('a draft that was written on after the user had deleted it goes for good once it is sent or discarded', async () => {
  const account = await world.addAccount()
  await account.sync()
  const pid = save(account, 'first')
  await until(() => account.rows('Drafts')[0]!.uid && !isUploadRunning(pid))
  assert.ok(await WAYS.trash(account))
  // Its upload waits, as the last one has just been.
  writeDraftUpdate({ mail_account_id: account.id, subject: 'sent', to: [], pid }, null)
  await delay(50)
  assert.equal(await deleteDraftEverywhere(pid), true)
  await runDraftRetryPass()
  await account.sync()
  for (const path of ['Drafts', 'Trash']) await assertFolder(account, path, '')
})

test('a draft that was discarded while it lay in another folder keeps its text, and takes new words once it is back', async t => {
  const account = await world.addAccount()
  await account.sync()
  const pid = save(account, 'first')
  await until(() => account.rows('Drafts')[0]!.uid && !isUploadRunning(pid))
  const goOnline = goOffline(t)
  save(account, 'old', pid)
  await moveTo(selection(account, 'Drafts'), account.id, 'Archive')
  // False because the draft now lies in Archive; in the test above, the draft written on after its
  // deletion gives true.
  assert.equal(await deleteDraftEverywhere(pid), false)
  goOnline()
  await processQueue()
  await runDraftRetryPass()
  await account.sync()
  await assertFolder(account, 'Archive', 'old')
  await moveTo(selection(account, 'Archive'), account.id, 'Drafts')
  assert.equal(await prepareDraftForEditing(pid), true)
  save(account, 'new', pid)
  // Matches only once 'old' has left the server too, as its subject would otherwise be listed as
  // well.
  await until(async () => subjectsOf(await account.onServer('Drafts')) === 'new')
})
