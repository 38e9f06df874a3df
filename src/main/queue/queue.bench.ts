/*
 * Fills a test database with one mail and one waiting action per number, then takes the CPU time
 * of several lookups and of one enqueue against that queue. The median of the runs is reported
 * beside the limit. All questions share the one database, so the filling has to be finished before
 * the first is asked.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { enqueueAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { pidsWithPendingFlagActions } from '#main/localCopy/queue/PendingFlagActions.ts'
import {
  invalidateQueuedMovePidsForSync,
  isAwaitedByQueuedMove,
  uidsKnownForFetch,
} from '#main/localCopy/queue/PendingMoveActions.ts'
import { foldersInUse, mailsInUse } from '#main/owed/removals.ts'
import { median, reportRatio } from '#test/bench.ts'
import { openTestDatabase } from '#test/database.ts'
import { storeAccount, storeMail } from '#test/mail/storedMails.ts'

/** What windows and syncs ask the queue while 10,000 changes wait in it. None may hold a window up. */

const CHANGES = 10_000
const LONGEST_MS = 50

const database = openTestDatabase()
storeAccount(1)
// One transaction spares a commit for every row. Mail 1 stays in INBOX with a change of its seen
// flag; mail 2 already has its row in Archive while its move out of INBOX still waits.
db.transaction(() => {
  for (let pid = 1; pid <= CHANGES; pid++) {
    const isMove = pid % 2 === 0
    storeMail(pid, { mailbox_id: isMove ? '1-Archive' : '1-INBOX' })
    if (isMove)
      enqueueAction('move_to_mailbox', 1, {
        mailUids: [pid],
        mailPids: [pid],
        message_ids: [`${pid}@x`],
        current_mailbox_paths: ['INBOX'],
        target_mailbox_path: 'Archive',
      })
    else enqueueAction('set_seen_bulk', 1, { mailbox_path: 'INBOX', mail_uids: [pid], mailPids: [pid] })
  }
})()

/**
 * Grows with every run of the last question, so that 15 runs change mails 1 to 15 and not one mail
 * 15 times. The increment stands in the second use, which gives uid and pid the same number.
 */
let next = 1
const questions: Record<string, () => unknown> = {
  'a sync asks what not to fetch': () => uidsKnownForFetch(db, 1, 'INBOX', [], 0),
  'a sync asks whose flags it must leave alone': () => pidsWithPendingFlagActions(db, 1),
  'an arriving mail may be awaited': () => isAwaitedByQueuedMove(db, formatMailboxId('INBOX', 1), 'new@x'),
  'a row is to be deleted': () => mailsInUse([2]),
  'folders are to be removed': () => foldersInUse(1),
  'the user changes a mail': () =>
    enqueueAction('set_flag_color_bulk', 1, {
      mailbox_path: 'INBOX',
      mail_uids: [next],
      mailPids: [next++],
      color: 'red',
    }),
}
for (const [name, ask] of Object.entries(questions)) {
  const times = Array.from({ length: 15 }, () => {
    invalidateQueuedMovePidsForSync()
    const before = process.threadCpuUsage()
    ask()
    const { user, system } = process.threadCpuUsage(before)
    // Microseconds become milliseconds: 1,200 of user and 300 of system time give 1.5. Only this
    // thread's CPU time counts, not time spent waiting.
    return (user + system) / 1000
  })
  reportRatio(name, median(times), LONGEST_MS, 1)
}
await database.close()
