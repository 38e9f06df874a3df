/*
 * Runs bulk jobs against a test mail server and the app's own database, and compares both sides
 * afterwards. Most tests describe mails by folder and flags, let runBulkScopeAction collect a
 * scope, and read the outcome from the job's answer and the folder counts. Two tests call
 * runBulkRefsJob themselves with invented mails and work, which lets them decide when and how a
 * chunk ends. One world serves all tests and most jobs share one id, so a test has to await its
 * jobs before it returns.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { countBlockedSenderMails, scheduleBlockedSenderMove } from '#main/contacts/blockedSenderMoves.ts'
import { setContactBlocked } from '#main/contacts/blocking.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { checkAndInsertChangelogMail } from '#main/desktop/changelog/changelogMail.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { createSmartFolder } from '#main/search/smartFolders/SmartFolderStore.ts'
import type { BulkJobResult, BulkScope, BulkScopeGrouping, BulkScopeRequest } from '#main/triage/channels.ts'
import { NOBODY } from '#test/mail/cryptoMail.ts'
import { ask, moveTo, selection, subjectsOf } from '#test/mailWorldActions.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { whileOffline } from '#test/tagging.ts'
import { cancelBulkScopeAction, runBulkRefsJob } from './bulkJob.ts'
import { bulkRequests, runBulkScopeAction } from './bulkRequests.ts'
import type { ChunkOutcome } from './bulkWork.ts'
import {
  collectScopeMailRefs,
  countScopeAccounts,
  countScopeGroups,
  countScopeMails,
  scopePidsInTrash,
} from './scopeCollection.ts'

const world = await startMailWorld()
after(world.close)

const jobId = 'job'
/**
 * Every job started by this helper has the same id, so a test whose undo must find one particular
 * job calls runBulkScopeAction with an id of its own.
 */
const run = (request: Omit<BulkScopeRequest, 'jobId'>) => runBulkScopeAction({ jobId, ...request })
/** For a user who agrees to lose what lies in Trash. */
const runDeleting = async (request: Omit<BulkScopeRequest, 'jobId' | 'action'>) => {
  // Asks with the same scope, tab and grouping that the job will use. A narrower question would
  // leave pids out of deletablePids, and the job would drop those mails instead of deleting them.
  // newestPid is no part of the question, so the list can hold newer mails that the job then
  // leaves alone.
  const { scope, filterTab, grouping } = request
  const deletablePids = await bulkRequests['bulk-scope-action:pids-in-trash'](
    NOBODY,
    scope,
    filterTab,
    grouping,
  )
  return run({ ...request, action: 'trash', deletablePids })
}

/** Mails by folder, as their flags. */
async function accountWith(mails: Record<string, string[][]>, headers = {}) {
  const account = await world.addAccount()
  for (const [path, list] of Object.entries(mails)) {
    // Appended one after the other, the mails of a folder get ascending UIDs in the order of the
    // list. Tests rely on that when they name a mail by its UID or its index.
    for (const flags of list) await account.append(path, testMail({ headers }), flags)
  }
  await account.sync()
  // Each call also asserts that the app's rows and the server agree on every folder asked for, so
  // a job that changed just one side fails here before its numbers are compared.
  const counts = async (...paths: string[]) => {
    const onServer = []
    for (const path of paths) onServer.push((await account.onServer(path)).length)
    assert.deepEqual(
      paths.map(path => account.rows(path).length),
      onServer,
    )
    return onServer
  }
  return { account, counts, inbox: { kind: 'mailbox', mailboxId: account.mailboxId('INBOX') } as const }
}

test('a job works on what the tab shows, and reports its progress', async () => {
  const { account, counts, inbox } = await accountWith({ INBOX: [[], [], ['\\Seen']] })
  assert.deepEqual(await run({ scope: inbox, action: 'archive', filterTab: 'read' }), {
    jobId,
    total: 1,
    done: 1,
    failed: 0,
    cancelled: false,
  })
  // The single mail makes a single chunk: one report opens the job at 0, one follows the chunk,
  // and the last carries the final state.
  assert.deepEqual(
    world.sent('bulk-scope-action-progress').map(({ state, done }) => `${state} ${done}`),
    ['running 0', 'running 1', 'done 1'],
  )
  // Without a filterTab the job covers the whole folder, here the two unread mails that the
  // archive job left.
  await run({ scope: inbox, action: 'seen' })
  assert.ok((await account.onServer('INBOX')).every(mail => mail.flags.has('\\Seen')))

  const second = await accountWith({})
  await run({
    scope: inbox,
    action: 'move',
    target: { toMailAccountId: second.account.id, toMailboxPath: 'Junk' },
  })
  // The archived mail stays in the first account and the other two cross over. No mail-moved event
  // is sent, because buildGroups sets skipMoveBroadcast for the moves of a job.
  assert.deepEqual(
    [await counts('INBOX', 'Archive'), await second.counts('Junk'), world.sent('mail-moved')],
    [[0, 1], [2], []],
  )
})

test('the undo of a job returns its mails to the folder, unread if they were, but none that was moved on since', async () => {
  const account = await world.addAccount()
  for (const [subject, flags] of Object.entries({ a: [], b: ['\\Seen'], c: [] }))
    await account.append('Archive', testMail({ subject }), flags)
  await account.sync()
  const scope = { kind: 'mailbox', mailboxId: account.mailboxId('Archive') } as const
  // The job id becomes the actionId in the move history, by which the moved scope below finds the
  // mails. markAsReadFirst leaves all three read, so their flags on the server no longer tell that
  // a and c were unread.
  await runBulkScopeAction({ jobId: 'emptied', scope, action: 'trash', markAsReadFirst: true })
  // c is no longer where the job put it, so the undo has to pass it over although the history of
  // the job still names it.
  await moveTo(selection(account, 'Trash', 'c'), account.id, 'Junk')
  const target = { toMailAccountId: account.id, toMailboxPath: 'Archive' }
  await run({ scope: { kind: 'moved', jobId: 'emptied' }, action: 'move', target })
  const back = await account.onServer('Archive')
  const unread = back.filter(mail => !mail.flags.has('\\Seen'))
  assert.deepEqual([subjectsOf(back), subjectsOf(unread)], ['a b', 'a'])
})

test('the undo of a job in Local Folders returns its mails as they were', async () => {
  const { inbox } = await accountWith({ INBOX: [[], ['\\Seen']] })
  const folder = ensureLocalMailboxPath(['Emptied'])
  assert.ok(folder.ok)
  const target = { toMailAccountId: folder.accountId, toMailboxPath: folder.path }
  await run({ scope: inbox, action: 'move', target })
  const scope = { kind: 'mailbox', mailboxId: formatMailboxId(folder.path, folder.accountId) } as const
  // Local Folders have no server side to compare with, so these counts come from the scope queries
  // alone.
  const counts = () => Promise.all([countScopeMails(scope, 'all'), countScopeMails(scope, 'unread')])
  await runBulkScopeAction({ jobId: 'emptied here', scope, action: 'trash', markAsReadFirst: true })
  assert.deepEqual(await counts(), [0, 0])
  await run({ scope: { kind: 'moved', jobId: 'emptied here' }, action: 'move', target })
  assert.deepEqual(await counts(), [2, 1])
})

test('mails that are in Trash already are deleted only when the request says so', async () => {
  const { counts } = await accountWith({ INBOX: [['\\Flagged'], []], Trash: [['\\Flagged']] })
  const scope: BulkScope = { kind: 'virtual', specialUse: 'flagged' }
  assert.deepEqual([await countScopeMails(scope), (await scopePidsInTrash(scope)).length], [2, 1])
  // Without deletablePids, collect drops the flagged mail in Trash and keeps the one in INBOX.
  // Trash grows from 1 to 2, and the unflagged mail stays where it is.
  await run({ scope, action: 'trash' })
  assert.deepEqual(await counts('INBOX', 'Trash'), [1, 2])
  // Both flagged mails lie in Trash by now and both are named as deletable, so the same action
  // deletes them for good.
  assert.partialDeepStrictEqual(await runDeleting({ scope }), {
    done: 2,
    deleted: 2,
  })
  assert.deepEqual(await counts('INBOX', 'Trash'), [1, 0])
})

test('nothing is deleted for good that came into Trash while the user was asked', async () => {
  const { account, counts } = await accountWith({ INBOX: [['\\Flagged']], Trash: [['\\Flagged']] })
  const scope: BulkScope = { kind: 'virtual', specialUse: 'flagged' }
  const deletablePids = await scopePidsInTrash(scope)
  // As many leave it as come into it.
  await moveTo(selection(account, 'Trash'), account.id, 'Archive')
  await moveTo(selection(account, 'INBOX'), account.id, 'Trash')
  // The mail that was named lies in Archive now, and the one in Trash was never named. collect
  // keeps the first, which just moves to Trash, and drops the second, so total is 1. Comparing
  // numbers would not notice the exchange, for Trash held one mail both times.
  assert.partialDeepStrictEqual(await run({ scope, action: 'trash', deletablePids }), { total: 1, done: 1 })
  assert.deepEqual(await counts('INBOX', 'Trash', 'Archive'), [0, 2, 0])
  assert.partialDeepStrictEqual(await runDeleting({ scope }), { deleted: 2 })
})

test('what was deleted from a view that still holds it is in no job over the others', async () => {
  const { account, counts } = await accountWith({ INBOX: [['\\Flagged']], Trash: [['\\Flagged']] })
  const excludePids = account.rows('Trash').map(({ pid }) => pid)
  const scope: BulkScope = { kind: 'virtual', specialUse: 'flagged', excludePids }
  assert.deepEqual([await countScopeMails(scope), await scopePidsInTrash(scope)], [1, []])
  // Grouping makes the job gather whole conversations, and the excluded mail must not come back in
  // that way.
  await run({ scope, action: 'archive', grouping: { mode: 'thread' } })
  assert.deepEqual(await counts('INBOX', 'Trash', 'Archive'), [0, 1, 1])
})

test('everything that a search finds goes as one job', async () => {
  const { account, counts } = await accountWith({ INBOX: [[], []], Archive: [[]] }, { Subject: 'Gazette' })
  const scope: BulkScope = { kind: 'search', criteria: { text: 'gazette', mailAccountId: account.id } }
  const excludePids = [account.rows('INBOX')[0]!.pid]
  assert.deepEqual(await countScopeAccounts(scope), [{ accountId: account.id, count: 3 }])
  // Of the 3 mails found, one is excluded by its pid. The other two go together although they lie
  // in different folders.
  assert.partialDeepStrictEqual(await run({ scope: { ...scope, excludePids }, action: 'trash' }), { done: 2 })
  assert.deepEqual(await counts('INBOX', 'Archive', 'Trash'), [1, 0, 2])
})

test('a job over a whole view leaves alone what has come since the user was asked', async () => {
  const { account, counts } = await accountWith({ INBOX: [[], ['\\Seen']], Trash: [[]] })
  // Must be read before the changes below: mails stored later get higher pids, and that is how the
  // job tells them apart.
  const newestPid = bulkRequests['bulk-scope-action:newest-pid']()
  // Another device throws one mail away, and an answer to the other one brings their conversation into the tab.
  await (await account.other('INBOX')).messageMove('1', 'Trash')
  // Read before the sync, while the app's rows still hold both mails. Afterwards the first one is
  // gone from INBOX and index 1 would no longer point to the read mail.
  const answered = `<${account.rows('INBOX')[1]!.message_id}>`
  await account.append('INBOX', testMail({ headers: { 'In-Reply-To': answered } }))
  await account.sync()
  const grouping = { mode: 'thread' as const, senderEmails: [] }
  const remove = (path: string, filterTab: string) => {
    const scope = { kind: 'mailbox', mailboxId: account.mailboxId(path) } as const
    return runDeleting({ scope, filterTab, grouping, newestPid })
  }
  // Trash holds two mails now, and runDeleting names both as deletable since it asks only at this
  // point. newestPid alone keeps the newly arrived one from being deleted.
  assert.partialDeepStrictEqual(await remove('Trash', 'all'), { total: 1, deleted: 1 })
  // The unread answer puts the conversation on this tab, but the answer is too new for the job.
  // The older mail must not go in its place, so nothing is left to do.
  assert.partialDeepStrictEqual(await remove('INBOX', 'unread'), { total: 0 })
  assert.deepEqual(await counts('INBOX', 'Trash'), [2, 1])
})

test('everything in a view goes into Local Folders as one job, which outlives a cut line', async () => {
  // Sixty mails are more than the 50 that buildGroups allows in a chunk for another account, so
  // the job needs two chunks, of 50 and 10.
  const { account, counts, inbox } = await accountWith({ INBOX: Array(60).fill([]) })
  const kept = ensureLocalMailboxPath(['Kept'])
  assert.ok(kept.ok)
  const { accountId: toMailAccountId, path: toMailboxPath } = kept
  account.proxy.onCommand(/ UID FETCH .*BODY/, { cut: 'before' }, 1)
  // moveChunk repeats the move once for the mails that a broken attempt reports as kept. The cut
  // therefore shows neither in done nor in failed.
  assert.partialDeepStrictEqual(
    await run({ scope: inbox, action: 'move', target: { toMailAccountId, toMailboxPath } }),
    { done: 60, failed: 0 },
  )
  assert.deepEqual(await counts('INBOX'), [0])
})

test('a mail that is deleted while its job waits for it makes no failure of the others', async () => {
  const { account, counts } = await accountWith({ Trash: [[], []] })
  account.proxy.onCommand(/ UID STORE /, { delay: 1_000 }, 1)
  const { pid, uid } = account.rows('Trash')[0]!
  // Not awaited, so that this delete is still waiting for the delayed STORE when the job collects
  // the same mail.
  const deleting = ask('delete-messages-from-mailbox', [pid], [uid], account.id, 'Trash')
  const scope = { kind: 'mailbox', mailboxId: account.mailboxId('Trash') } as const
  const answer = await runDeleting({ scope })
  // If a chunk does not end as deleted, deleteChunk counts as failed just the mails that are still
  // in the folder. The one that the other request removed is not there any more, so both count as
  // done.
  assert.partialDeepStrictEqual(answer, { done: 2, failed: 0 })
  assert.deepEqual([await deleting, await counts('Trash')], [true, [0]])
})

test("everything in the combined inbox includes the app's own mail about an update, which can't be archived", async () => {
  await accountWith({ INBOX: [[]] })
  world.database.settings.set('appSettings.hasCompletedFirstRun', true)
  world.database.settings.set('lastSeenChangelogVersion', '0.0.8')
  checkAndInsertChangelogMail('0.0.9')
  const scope: BulkScope = { kind: 'virtual', specialUse: 'inbox' }
  // The order matters. archive takes the account's mail out of the inbox, while mailsToChange
  // drops the app's own mail without a failure. trash does accept that mail, so it empties the
  // view and the count below reaches 0.
  for (const action of ['seen', 'archive', 'trash'] as const)
    assert.partialDeepStrictEqual(await run({ scope, action }), { failed: 0 }, action)
  assert.equal(await countScopeMails(scope), 0)
})

test('a row of a grouped list stands for its whole conversation', async () => {
  const { account, inbox } = await accountWith({ INBOX: [['\\Seen']] })
  await account.append('INBOX', testMail({ subject: 'Plan', headers: { 'Message-ID': '<plan@x>' } }))
  await account.append('INBOX', testMail({ subject: 'Re: Plan', headers: { 'In-Reply-To': '<plan@x>' } }), [
    '\\Seen',
  ])
  await account.sync()
  const grouping = { mode: 'thread' as const, senderEmails: [], excludeReactions: true }
  const bySender = { ...grouping, mode: 'hybrid' as const, senderEmails: ['bob@example.org'] }
  const collect = async (action: 'trash' | 'seen', rows: BulkScopeGrouping = grouping) =>
    (await collectScopeMailRefs(inbox, 'unread', action, rows)).map(ref => `${ref.uid} ${ref.is_rep}`).sort()
  // Only UID 2 is unread, but its row stands for the conversation, so trash also takes the read
  // reply with UID 3. is_rep marks the mail that the row shows. seen needs no more than the unread
  // mail itself.
  assert.deepEqual([await collect('trash'), await collect('seen')], [['2 true', '3 false'], ['2 true']])
  assert.deepEqual(await collect('trash', bySender), ['2 true'], 'of a sender only what the tab shows')
  // By thread there are two rows, the single mail and the conversation. With the sender grouped,
  // all three mails fall into one.
  assert.deepEqual(
    [await countScopeGroups(inbox, 'all', grouping), await countScopeGroups(inbox, 'all', bySender)],
    [2, 1],
  )
  // The address matches in spite of its space and capitals. The read mails are those with UIDs 1
  // and 3.
  assert.equal(await countScopeMails({ kind: 'sender', email: ' BOB@example.org', within: inbox }, 'read'), 2)

  await run({ scope: inbox, action: 'trash' })
  const rows = {
    scope: { kind: 'mailbox', mailboxId: account.mailboxId('Trash') } as const,
    filterTab: 'unread',
    grouping,
  }
  // The Trash tab shows the unread mail, and its read reply goes with it. The question has to use
  // the same grouping, or the reply would be missing from deletablePids and stay. The third mail
  // in Trash is read and belongs to no unread row.
  const { deleted } = (await runDeleting(rows)) as BulkJobResult
  assert.equal(deleted, 2, 'the question names what goes for good')
})

test('a conversation moves without what was sent or deleted, unless its row shows such a mail', async () => {
  const { account, counts } = await accountWith({})
  for (const [subject, paths] of [
    ['Lease', ['Trash', 'Sent', 'INBOX']],
    ['Choir', ['Trash', 'Sent', 'Sent']],
  ] as const) {
    for (const [hour, path] of paths.entries()) {
      const headers = { 'Message-ID': `<${subject}${hour}@x>`, References: `<${subject}0@x>` }
      // Later hours make the last path of each list the newest mail: Lease ends in INBOX and Choir
      // in Sent.
      const receivedAt = new Date(Date.UTC(2025, 4, 5, hour))
      await account.append(path, testMail({ subject, headers }), [], receivedAt)
    }
  }
  await account.sync()
  // Matches every sender address, so that both conversations are in the smart folder with all
  // their mails.
  const conditions = [{ field: 'from', operator: 'contains', value: '@' }]
  const { id: folderId } = createSmartFolder({
    mail_account_id: account.id,
    criteria: { matchMode: 'ALL', conditions },
  })
  const grouping = { mode: 'thread' as const, senderEmails: [], excludeReactions: true }
  await run({ scope: { kind: 'smartFolder', folderId }, action: 'archive', grouping })
  // Lease gives up its INBOX mail and keeps the one in Sent. The row of Choir shows a sent mail,
  // so its two mails in Sent go as well, which makes 3 in Archive and leaves 1 in Sent. Both mails
  // in Trash stay.
  assert.deepEqual(await counts('INBOX', 'Sent', 'Trash', 'Archive'), [0, 1, 2, 3])
})

test('a job is refused when invalid or offline, and skips an account that cannot sign in', async () => {
  const { counts, inbox } = await accountWith({ INBOX: [[]] })
  assert.deepEqual(await run({ scope: inbox, action: 'move' }), { jobId, error: 'invalid' })
  assert.deepEqual(await whileOffline(() => run({ scope: inbox, action: 'junk' })), {
    jobId,
    error: 'offline',
  })
  // Uses the port of the running server, so that the connection succeeds and the sign-in is what
  // fails.
  const locked = await world.addAccount({
    own: { port: (await world.server()).port, user: 'nobody', password: 'x' },
  })
  // The mail lies in an account that works, and the target is the one that fails. The skip
  // therefore names the target account, and the mail stays in INBOX.
  assert.partialDeepStrictEqual(
    await run({
      scope: inbox,
      action: 'move',
      target: { toMailAccountId: locked.id, toMailboxPath: 'INBOX' },
    }),
    { done: 0, failed: 1, skipped: [{ accountId: locked.id, reason: 'sign-in', count: 1 }] },
  )
  assert.deepEqual(await counts('INBOX'), [1])
})

/**
 * Stands for no stored mail, which is enough where custom work replaces the mail actions. The uid
 * repeats the pid, so one number identifies a mail.
 */
const refOf = (pid: number, accountId = 1) => ({
  pid,
  uid: pid,
  message_id: '',
  mail_account_id: accountId,
  mailbox_id: `${accountId}-A`,
  mailbox_path: 'A',
  special_use: null,
})

test('a job that hangs holds up no other account and no other job, but keeps its mails', async () => {
  const silent = Promise.withResolvers<boolean>()
  const done: number[] = []
  const job = (jobId: string, pids: number[], origin?: 'blockedSender') =>
    runBulkRefsJob({
      jobId,
      origin,
      action: 'applyRule',
      // The odd ones lie in the account that does not answer.
      collect: async () => pids.map(pid => refOf(pid, 1 + (pid % 2))),
      custom: {
        chunkSize: 1,
        // Mail 1 waits here until the test releases it, and mail 3 waits behind it because both
        // belong to account 2. Mails 2 and 4 belong to account 1 and run meanwhile.
        run: async ([ref]) => {
          if (ref!.pid === 1) await silent.promise
          done.push(ref!.pid)
          return true
        },
      },
    })
  const hanging = job('hanging', [1, 3, 2, 4])
  await until(() => done.length === 2)
  // Mail 1 is still held by the first job and is passed over. Mail 2 is free again since its chunk
  // has ended, and mail 5 runs even though another job hangs in the same account.
  assert.partialDeepStrictEqual(await job('beside', [1, 2, 5]), { total: 2, done: 2, passedOver: 1 })
  // The first of these finds all its mails held. The background job is refused too, although mail
  // 6 is free.
  assert.deepEqual(
    [await job('same', [1, 3]), await job('background', [3, 6], 'blockedSender')].map(
      answer => 'error' in answer && answer.error,
    ),
    ['busy', 'busy'],
  )
  silent.resolve(true)
  assert.partialDeepStrictEqual(await hanging, { total: 4, done: 4 })
  // 2 and 4 come from the first job, 2 and 5 from the one beside it, and 1 and 3 follow once the
  // promise is resolved.
  assert.deepEqual(done, [2, 4, 2, 5, 1, 3])
  assert.partialDeepStrictEqual(await job('same', [1, 3]), { done: 2 })
})

test('a job counts each chunk as it ended, and stops when cancelled', async () => {
  const refs = Array.from({ length: 12 }, (_, pid) => refOf(pid))
  // The outcomes of successive chunks, taken from the front. There are three for the four chunks
  // that 12 mails make, since the cancel inside the third must keep the fourth from starting.
  const chunks: (() => ChunkOutcome)[] = [
    () => assert.fail('The server broke'),
    () => ({ notRun: 1, queued: 1, failed: 9 }),
    () => cancelBulkScopeAction(jobId).ok,
  ]
  const custom = { chunkSize: 3, run: async () => chunks.shift()!() }
  const job = { jobId, action: 'applyRule', collect: async () => refs, custom } as const
  const running = runBulkRefsJob(job)
  assert.deepEqual(
    [await runBulkRefsJob(job), cancelBulkScopeAction('other')],
    [{ jobId, error: 'busy' }, { ok: false }],
  )
  // The first chunk throws and counts as 3 failed. In the second, 1 not run and 1 queued leave
  // room for just 1 failure, so the reported 9 is cut to 1 and failed becomes 4. The third chunk
  // still counts as 3 done, although the job was cancelled during it.
  assert.deepEqual(await running, { jobId, total: 12, done: 3, failed: 4, queued: 1, cancelled: true })
})

test('the next start does not go on with a job that was cancelled, even if the app ends before its last chunk', async () => {
  const { account, inbox } = await accountWith({ INBOX: [[], []] })
  account.proxy.onCommand(/ MOVE /, { delay: 4_000 })
  const begun = () => db.prepare("SELECT 1 FROM begun_changes WHERE kind = 'job'").all().length
  const running = run({ scope: inbox, action: 'archive' })
  // Waits until the MOVE has reached the proxy, so that the cancel comes in the middle of a chunk
  // and not before it.
  await until(() => account.proxy.commands.some(command => / MOVE /.test(command)))
  assert.equal(begun(), 1)
  cancelBulkScopeAction(jobId)
  const ended = running.then(() => 'ended')
  // The record has to be gone while the delayed MOVE still keeps the job running. If it were
  // removed only at the end of the job, 'ended' would win the race.
  assert.notEqual(await Promise.race([ended, until(() => begun() === 0)]), 'ended')
  await ended
})

test("a block moves the stored mails, but not out of the user's own folders, nor once it is taken back", async () => {
  const { account, counts } = await accountWith(
    { INBOX: [[]], Archive: [[]], Sent: [[]] },
    { From: 'ad_s@spam.example' },
  )
  const matches = (pattern: string, matchType: string) =>
    countBlockedSenderMails({ kind: 'pattern', pattern, matchType })
  // The domain matches regardless of case and leaves out the mail in Sent, hence 2 of 3. The
  // underscores count as plain characters: as SQL wildcards, a__s would match ad_s. An unknown
  // match type finds nothing.
  assert.deepEqual(
    [await matches('Spam.example', 'domain'), await matches('a__s', 'contains'), await matches('ad', 'odd')],
    [2, 0, 0],
  )
  await account.append('INBOX', testMail({ headers: { From: 'ann@friend.example' } }))
  await account.sync()
  await setContactBlocked('ad_s@spam.example', true)

  world.database.settings.set('appSettings.blockedContacts.moveWhen', 'new_and_immediate')
  // Neither this address nor the domain in the next call is blocked, which is also how things
  // stand once a block is taken back. Ann's mail therefore stays in INBOX.
  scheduleBlockedSenderMove({ kind: 'addresses', addresses: ['ann@friend.example'] })
  scheduleBlockedSenderMove({ kind: 'pattern', pattern: 'friend.example', matchType: 'domain' })
  scheduleBlockedSenderMove({ kind: 'addresses', addresses: [' AD_S@spam.example'] })
  assert.partialDeepStrictEqual(await until(() => world.sent('blocked-sender-move-finished')[0]), {
    action: 'junk',
    result: { done: 2 },
  })
  assert.deepEqual(await counts('INBOX', 'Archive', 'Sent', 'Junk'), [1, 0, 1, 2])
})

test('stored mails of a blocked sender that go to Trash for want of Junk are marked as the user has it for Trash', async () => {
  const { account } = await accountWith({ INBOX: [[]] }, { From: 'eve@spam.example' })
  // With its role cleared in the app's database, the folder no longer counts as Junk, even though
  // it still exists on the server.
  db.prepare('UPDATE mailboxes SET special_use = NULL WHERE id = ?').run(account.mailboxId('Junk'))
  world.database.settings.set('appSettings.blockedContacts.moveWhen', 'new_and_immediate')
  world.database.settings.set('appSettings.mail.markAsReadWhenMovingToTrash', false)
  // The setting is on already, so blocking the sender is enough to start the move and nothing is
  // scheduled by hand.
  await setContactBlocked('eve@spam.example', true)
  const moved = await until(async () => (await account.onServer('Trash'))[0])
  assert.equal(moved.flags.has('\\Seen'), false)
})
