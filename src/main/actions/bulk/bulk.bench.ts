/*
 * Measures how long bulk jobs block the event loop on a synchronised inbox, and checks that
 * server, folder counters and mail rows agree afterwards. The steps build on each other: marking
 * all as read comes first, so every later check expects no unseen mail, and the second archiving
 * job takes what the cancelled one left.
 */
import assert from 'node:assert/strict'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { db } from '#main/database/sqliteDatabase.ts'
import type { BulkAction } from '#main/triage/channels.ts'
import { reportRatio } from '#test/bench.ts'
import { fillInbox } from '#test/mail/generatedMail.ts'
import { startMailWorld, until } from '#test/syncedAccount.ts'
import { cancelBulkScopeAction } from './bulkJob.ts'
import { runBulkScopeAction } from './bulkRequests.ts'

const MAILS = 50_000
/** Every window waits while the main thread is busy. */
const LONGEST_TURN_MS = 250

const world = await startMailWorld({ encrypted: true })
try {
  const account = await world.addAccount()
  await fillInbox(await world.server(), account.user, MAILS)
  await account.sync()

  const scope = { kind: 'mailbox', mailboxId: account.mailboxId('INBOX') } as const
  const run = async (jobId: string, action: BulkAction) => {
    const turns = monitorEventLoopDelay()
    turns.enable()
    const result = await runBulkScopeAction({ jobId, scope, action })
    turns.disable()
    assert.ok('done' in result && result.failed === 0)
    const name = `the longest turn while ${jobId} (${result.done} of ${result.total} mails), against its bound`
    // The histogram counts in nanoseconds, so a maximum of 180,000,000 is reported as 180 ms
    // against the bound of 250.
    reportRatio(name, turns.max / 1e6, LONGEST_TURN_MS, 1)
    return result
  }
  const assertHolds = async (path: string, messages: number) => {
    const counts = (sql: string) => db.prepare(sql).get(account.mailboxId(path))
    const onServer = await (await account.other()).status(path, { messages: true, unseen: true })
    const expected = { messages, unseen: 0 }
    assert.partialDeepStrictEqual(onServer, expected)
    assert.deepEqual(
      counts('SELECT amount_messages AS messages, amount_unseen AS unseen FROM mailboxes WHERE id = ?'),
      expected,
    )
    // For an emptied folder total() gives 0, where sum() would give null and fail the comparison.
    assert.deepEqual(
      counts('SELECT count(*) AS messages, total(NOT is_seen) AS unseen FROM mails WHERE mailbox_id = ?'),
      expected,
    )
  }

  await run('marking as read', 'seen')
  // Not awaited yet, so that the cancel below reaches the job while it runs.
  const firstPart = run('archiving until canceled', 'archive')
  await until(() =>
    world.sent('bulk-scope-action-progress').some(job => job.action === 'archive' && job.done),
  )
  cancelBulkScopeAction('archiving until canceled')
  // The chunk in progress still finishes after the cancel, so only the final result has the right
  // count: with 2,000 done, 48,000 stay in the inbox.
  const { done, cancelled } = await firstPart
  assert.ok(cancelled)
  await assertHolds('INBOX', MAILS - done)
  await assertHolds('Archive', done)

  await run('archiving the rest', 'archive')
  await assertHolds('INBOX', 0)
  await assertHolds('Archive', MAILS)
} finally {
  await world.close()
}
