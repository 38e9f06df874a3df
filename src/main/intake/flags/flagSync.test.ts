/*
 * Checks what flag changes made by another program do to the stored rows, with a second client
 * playing that program. Each test that talks to the server adds its own account to one shared
 * world, stores two mails and then changes them on the server, so rows and server disagree at the
 * start. The refreshes run on a client that has the folder selected, and the rows are read
 * afterwards. The last test needs no server, since it plans windows from a made-up list of uids.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { openUserFlagWrite } from '#main/localCopy/queue/UserFlagWrites.ts'
import { inFolder, storeFolder } from '#test/storedFolder.ts'
import { type AccountOptions, startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { planFlagWindow, refreshFlagWindow } from './FlagWindow.ts'
import {
  applyCondstoreFlagChanges,
  makePendingFlagPidsGetter,
  refreshFlagsForUids,
  type SelectedFolderParams,
} from './flagSync.ts'
import { findChangedFlags } from './searchedFlags.ts'

const world = await startMailWorld()
after(world.close)

/** Two stored mails that another program has read since. */
async function changedElsewhere(options?: AccountOptions) {
  const account = await world.addAccount(options)
  await account.append('INBOX', testMail())
  await account.append('INBOX', testMail())
  await storeFolder(account, 'INBOX')
  // Must come after storing, or the rows would already have the flag and no refresh would find a
  // change.
  await (await account.other('INBOX')).messageFlagsAdd('1:2', ['\\Seen'])
  const pendingFlagPids = makePendingFlagPidsGetter(account.id)
  const run = <T>(work: (params: SelectedFolderParams) => Promise<T>) =>
    inFolder(account, 'INBOX', async client => {
      await client.noop()
      const uidValidity = selectedValidityIfPath(client, 'INBOX')
      return work({
        client,
        mailboxId: account.mailboxId('INBOX'),
        mailboxPath: 'INBOX',
        uidValidity,
        pendingFlagPids,
      })
    })
  return {
    account,
    run,
    pendingFlagPids,
    seen: () => account.rows('INBOX').map(row => row.flags.has('seen')),
  }
}

test('changes since a MODSEQ arrive, but not over a change that the user has queued during the run', async () => {
  const { account, run, seen, pendingFlagPids } = await changedElsewhere()
  // Fills the cache before the action is queued. The getter must then notice the new row in
  // pending_actions by itself, as the cached set would otherwise serve for 30 seconds.
  pendingFlagPids()
  db.prepare(
    `INSERT INTO pending_actions (mail_account_id, action_type, payload, status, created_at) VALUES (?, 'set_unseen', ?, 'failed', 0)`,
  ).run(account.id, JSON.stringify({ mail_pid: account.rows('INBOX')[1]!.pid }))
  const apply = () => run(params => applyCondstoreFlagChanges({ ...params, changedSince: '1' }))
  // Both mails are newer than MODSEQ 1. The first gets its flag; the second belongs to the queued
  // action, which counts although its status is failed, and is reported as deferred.
  assert.deepEqual(await apply(), { fetched: 2, changed: 1, deferredUids: [2] })
  assert.deepEqual(seen(), [true, false])
  // The first row now equals the server and the second is still held back, so nothing is written.
  assert.equal((await apply()).changed, 0)
})

test('what the user changes while the server answers is newer than the answer', async () => {
  const { account, run, seen } = await changedElsewhere()
  const [first] = account.rows('INBOX')
  // Holds the answer back long enough for the user's write to fall between asking and applying.
  account.proxy.onAnswer(/^\* 1 FETCH/, { delay: 300 })
  const markUnread = async () => {
    await until(() => account.proxy.commands.some(line => line.includes('UID FETCH')))
    const write = openUserFlagWrite()
    write.add([first!.pid])
    write.end()
  }
  // A UID FETCH recorded earlier would end the wait in markUnread at once, and the write could
  // come before the question.
  account.proxy.commands.length = 0
  await Promise.all([run(params => refreshFlagsForUids({ ...params, uids: [1, 2] })), markUnread()])
  assert.deepEqual(seen(), [false, true])
  // This time the server is asked after the write, and no action is queued for the mail, so the
  // server's flag wins.
  await run(params => refreshFlagsForUids({ ...params, uids: [1, 2] }))
  assert.deepEqual(seen(), [true, true])
})

test('without CONDSTORE the window finds them, in the right generation only', async () => {
  const { run, seen } = await changedElsewhere({ withoutExtensions: true })
  await assert.rejects(
    run(params => applyCondstoreFlagChanges({ ...params, changedSince: 1 })),
    /CONDSTORE is not active/,
  )
  // The generation differs from the selected one, so nothing is fetched.
  assert.equal(await run(params => refreshFlagWindow({ ...params, uidValidity: 1 })), null)
  // Two mails do not fill the newest 500, so there is no slice and no search: the window alone
  // finds both.
  assert.deepEqual(await run(refreshFlagWindow), { fetched: 2, changed: 2 })
  assert.deepEqual(seen(), [true, true])
})

test('searches alone find the mails whose flags changed either way', async () => {
  const { account, run } = await changedElsewhere({ withoutExtensions: true })
  const find = (everyFlag: boolean) =>
    run(async ({ client, mailboxId }) => {
      // The server names its keywords to who opens the folder.
      await client.mailboxOpen('INBOX')
      return [...(await findChangedFlags(client, mailboxId, { everyFlag }))]
    })
  const refresh = () => run(params => refreshFlagsForUids({ ...params, uids: [1, 2] }))
  const other = await account.other('INBOX')
  assert.deepEqual((await find(false)).sort(), [1, 2])
  await refresh()
  assert.deepEqual(await find(true), [])
  for (const [flag, everyFlag] of [
    ['\\Flagged', false],
    ['\\Answered', true],
    ['Travel', true],
  ] as const) {
    // Adding leaves a flag that only the server has, removing one that only the row has. The
    // refresh after each makes both agree again, so that the next search can find nothing but the
    // next change.
    for (const change of ['messageFlagsAdd', 'messageFlagsRemove'] as const) {
      await other[change]('2', [flag])
      assert.deepEqual(await find(everyFlag), [2], `${change} ${flag}`)
      await refresh()
      assert.deepEqual(await find(true), [])
    }
  }
})

test('a keyword that another program sets and removes brings and takes its tag', async () => {
  const { account, run } = await changedElsewhere()
  const tagged = db.prepare('SELECT 1 FROM mail_tag_metadata WHERE mail_account_id = ?')
  // The order matters: the first refresh stores the keyword with its tag, and only against that
  // row can the second see it gone.
  for (const [change, count] of [
    ['messageFlagsAdd', 1],
    ['messageFlagsRemove', 0],
  ] as const) {
    await (await account.other('INBOX'))[change]('1', ['Travel'])
    await run(params => refreshFlagsForUids({ ...params, uids: [1] }))
    assert.equal(tagged.all(account.id).length, count)
  }
})

test('flags that could not be fetched are not reported as refreshed', async () => {
  const { account, run } = await changedElsewhere()
  account.proxy.onCommand(/UID FETCH/, { refuse: 'NO [SERVERBUG] Later' })
  // A refused chunk is otherwise just logged, and the result would look like a folder without
  // changes.
  await assert.rejects(run(params => refreshFlagsForUids({ ...params, uids: [1, 2] })))
})

test('the window always has the newest mails and moves down through the older ones', () => {
  const read = (below: number | null, limit: number) =>
    [7, 6, 5, 4, 3, 2, 1].filter(uid => uid < (below ?? 99)).slice(0, limit)
  const plan = (uidValidity: number) =>
    planFlagWindow('1-INBOX', uidValidity, read, { newest: 2, slice: 2 }).uids.join('')
  // The first pass reads 7 and 6, then 5 and 4 below them; the second goes on below 4. The third
  // finds only 1, less than a full slice, so the position is dropped and the fourth starts over.
  // The fifth has another uidValidity, which makes the remembered position void.
  assert.deepEqual([1, 1, 1, 1, 2].map(plan), ['7654', '7632', '761', '7654', '7654'])
})
