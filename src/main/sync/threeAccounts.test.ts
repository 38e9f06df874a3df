/*
 * Puts three accounts side by side, one cut off, one slowed down and one healthy, and gives each
 * the same work: a move, a read mark and a mail to send. The healthy one must finish while the
 * slow one is still syncing. Then an hour passes on a shifted clock while the queue jobs keep
 * running, the faults are lifted, and the jobs go on until nothing is owed. At the end each server
 * must hold every change exactly once.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { isEmailSyncActive } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { processOutbox } from '#main/sending/outbox/processOutbox.ts'
import { sendMailOrQueue } from '#main/sending/sendMailOrQueue.ts'
import { processSentCopies } from '#main/sending/sentCopies/processSentCopies.ts'
import { ask, moveTo, selection, subjectsOf } from '#test/mailWorldActions.ts'
import { addSendingAccount, sourcesOnServer } from '#test/sending.ts'
import { assertSameAsServer, startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { runSafetySync } from './recovery/AccountCatchUp.ts'

const HALF_A_MINUTE = 30_000

const world = await startMailWorld()
after(world.close)

test('beside a dead and a slow account a third one works as if alone, and both lose nothing in an hour', async t => {
  let ahead = 0
  // The real function is taken before the mock replaces it, or the mock would call itself. Only
  // Date.now moves with `ahead`; timers still run in real time.
  const { now } = Date
  t.mock.method(Date, 'now', () => now() + ahead)

  const accounts = await Promise.all([1, 2, 3].map(() => addSendingAccount(world, t)))
  const [dead, slow, well] = accounts as [Account, Account, Account]
  for (const account of accounts) {
    for (const subject of ['Filed', 'Read']) await account.append('INBOX', testMail({ subject }))
    await account.sync()
  }
  // Cuts each new connection at the server's greeting, "* OK" for IMAP and "220" for SMTP; the
  // cut() below ends those already open.
  dead.proxy.onAnswer(/^\* OK/, { cut: 'before' })
  dead.line.onAnswer(/^220/, { cut: 'before' })
  dead.proxy.cut()
  // Slower still at first, so that it cannot end by chance before the third one has.
  for (const line of [slow.proxy, slow.line]) line.slowDown(100)
  // 13 characters 10,000 times make 130,000, which keeps the slowed sync busy until the check that
  // it is still active.
  await slow.append('INBOX', testMail({ subject: 'Large', body: 'A long text. '.repeat(10_000) }))

  // Not awaited, because the slow account is meant to be still syncing during the steps that
  // follow.
  void runSafetySync()
  await until(() => isEmailSyncActive(slow.id) && !isEmailSyncActive(well.id))
  // Starts the work of all three at once, but only the third is waited for; what the others owe is
  // checked through the tables and servers later.
  const work = accounts.map(useIt)
  await work[2]
  await well.append('INBOX', testMail({ subject: 'New' }))
  assert.equal(await well.sync(), true)
  assert.equal(subjectsOf(well.rows('INBOX')), 'New Read')
  await until(() => well.smtp.received.length === 1)
  assert.ok(isEmailSyncActive(slow.id), 'the slow account was still at it')
  for (const line of [slow.proxy, slow.line]) line.slowDown(1000)

  // 120 rounds of 30 seconds, each taking about 100 ms of real time. The safety sync starts in 6
  // of them, at 0, 600,000 and so on up to 3,000,000.
  for (let elapsed = 0; elapsed < 3_600_000; elapsed += HALF_A_MINUTE) {
    ahead += HALF_A_MINUTE
    runJobs(elapsed)
    await delay(100)
  }
  assert.deepEqual(givenUp(), [])
  await Promise.all([dead, slow].flatMap(({ proxy, line }) => [proxy.clear(), line.clear()]))
  // The clock must go on moving here, so that retries set for a later time come due.
  await until(async () => {
    ahead += HALF_A_MINUTE
    runJobs(ahead)
    await delay(100)
    return owed() === 0
  })

  for (const account of accounts) {
    await account.sync()
    // Exactly one: a retry after the outage must not send the mail twice.
    assert.equal(account.smtp.received.length, 1)
    assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
    assert.equal(subjectsOf(await account.onServer('Archive')), 'Filed')
    const read = (await account.onServer('INBOX')).find(mail => mail.subject === 'Read')
    assert.ok(read?.flags.has('\\Seen'))
    for (const path of ['INBOX', 'Archive', 'Sent']) await assertSameAsServer(account, path)
  }
})

type Account = Awaited<ReturnType<typeof addSendingAccount>>

/** Files a mail, reads another and writes a third. */
async function useIt(account: Account): Promise<void> {
  const [pids, uids, , id, paths] = selection(account, 'INBOX', 'Read')
  await Promise.all([
    moveTo(selection(account, 'INBOX', 'Filed'), account.id, 'Archive'),
    ask('set-mails-as-seen-or-unseen', 'seen', uids, id, paths, pids),
    sendMailOrQueue(account.mail()),
  ])
}

/** As the app does all the time. */
function runJobs(elapsed: number): void {
  void processQueue()
  void processOutbox()
  void processSentCopies()
  if (elapsed % 600_000 === 0) void runSafetySync()
}

/**
 * UNION ALL keeps equal rows. With UNION, entries of the same status and error would merge and the
 * count in owed() would be too low.
 */
const OWED = `
  SELECT status, last_error FROM pending_actions UNION ALL
  SELECT status, last_error FROM outbox UNION ALL SELECT status, last_error FROM pending_sent_copies`

function givenUp(): unknown[] {
  return db.prepare(`SELECT * FROM (${OWED}) WHERE status = 'failed'`).all()
}

function owed(): number {
  return db.prepare<[], number>(`SELECT count(*) FROM (${OWED})`).pluck().get()!
}
