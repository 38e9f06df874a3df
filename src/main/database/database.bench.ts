/*
 * Compares the worker lanes with a bare connection on the main thread, both on one encrypted file
 * of 200,000 mails. List pages are timed first with the write lane idle, then with batches running
 * through it; batches of inserts follow, and at the end the longest stretch of main-thread work
 * while both lanes are busy. Every part takes its new mails from one running counter, so the table
 * grows from part to part.
 */
import { join } from 'node:path'
import { median, ratio, reportRatio } from '#test/bench.ts'
import { openTestDatabase } from '#test/database.ts'
import { INSERT_MAIL, mailValues, storeManyMails } from '#test/mail/manyMails.ts'
import { configureConnection, openConnection } from './connection.ts'
import { dbAsync } from './dbWorkerPool.ts'
import { getDatabaseEncryptionKey } from './encryption/databaseKey.ts'

const MAILS = 200_000
const BATCH = 500
const HOUR_MS = 3_600_000

const PAGE = `SELECT pid, uid, subject, date, mail_from, mail_to, flags, flag_color, mail_preview, size,
    amount_attachments, thread_id, mailbox_id, mail_account_id, message_id, is_seen
  FROM mails WHERE mailbox_id = ? AND date < ? ORDER BY date DESC LIMIT 100`

const database = openTestDatabase({ encrypted: true })
storeManyMails(MAILS)

/**
 * The default cache of 65536 KiB equals that of the write lane; the UI read lane gets 16384.
 */
const bare = openConnection(join(database.folder, 'mails'), getDatabaseEncryptionKey())
configureConnection(bare)
const barePage = bare.prepare(PAGE)
const bareInsert = bare.prepare(INSERT_MAIL)
const bareInsertAll = bare.transaction((mails: unknown[][]) => {
  for (const values of mails) bareInsert.run(values)
})

/** Pages all over the five years of the first folder, a thousand before one comes again. */
function places(first = 0): () => unknown[] {
  // 37 and 1000 share no factor, so a thousand calls give each remainder once: 0, 37, 74 and so
  // on. The farthest place lies 999 × 45 = 44,955 hours back, a little over five years.
  let page = first
  return () => ['1', Date.UTC(2026, 0, 1) - ((page++ * 37) % 1000) * 45 * HOUR_MS]
}

async function comparePages(name: string): Promise<void> {
  // The one that reads a page second would find it in the processor's cache.
  const [ours, theirs] = [places(), places(500)]
  const page = () => dbAsync.all(PAGE, ours(), { lane: 'ui' })
  await ratio(name, page, () => barePage.all(theirs()), 1.5, 300)
}

let stored = MAILS
function newMails(): unknown[][] {
  // The first call numbers its mails 200001 to 200500, the next goes on at 200501.
  const first = stored + 1
  stored += BATCH
  return Array.from({ length: BATCH }, (_, index) => mailValues(first + index))
}

/** Writes through the write lane without a pause until `work` is done. */
async function whileWriting(work: () => Promise<void>): Promise<void> {
  let isDone = false
  const writes = (async () => {
    // The flag is read only between batches, so the last batch still ends before `writes` settles
    // and cannot run into the next measurement.
    while (!isDone) await dbAsync.preparedBatch(INSERT_MAIL, newMails())
  })()
  await work()
  isDone = true
  await writes
}

await comparePages('a list page through the UI read lane')
await whileWriting(() => comparePages('the same while the write lane is busy'))

const batchTimes: [lane: number[], bare: number[]] = [[], []]
for (let round = 0; round < 15; round++) {
  // The sides take turns within each round, so the growing table burdens both alike.
  for (const [side, insert] of [
    (mails: unknown[][]) => dbAsync.preparedBatch(INSERT_MAIL, mails),
    bareInsertAll,
  ].entries()) {
    // Made before the clock starts: only the insert counts.
    const mails = newMails()
    const startedAt = performance.now()
    await insert(mails)
    batchTimes[side]!.push(performance.now() - startedAt)
  }
}
reportRatio(
  `a batch of ${BATCH} mails through the write lane`,
  median(batchTimes[0]),
  median(batchTimes[1]),
  1.3,
)
bare.close()

/** How long the main thread worked without a pause at most; waiting for a processor does not count. */
async function longestTurnMs(work: () => Promise<unknown>): Promise<number> {
  let longest = 0
  let last = process.threadCpuUsage()
  // Work that blocks the event loop also holds up this timer, so its whole processor time shows in
  // one difference. Microseconds become milliseconds.
  const turn = setInterval(() => {
    const { user, system } = process.threadCpuUsage(last)
    last = process.threadCpuUsage()
    longest = Math.max(longest, (user + system) / 1000)
  }, 0)
  await work()
  clearInterval(turn)
  return longest
}

const nextPlace = places()
const turns: number[] = []
for (let round = 0; round < 10; round++) {
  const mails = newMails()
  const work = async () => {
    // Not awaited yet, so that the pages are read while the batch is under way.
    const write = dbAsync.preparedBatch(INSERT_MAIL, mails)
    for (let page = 0; page < 10; page++) await dbAsync.all(PAGE, nextPlace(), { lane: 'ui' })
    await write
  }
  turns.push(await longestTurnMs(work))
}
reportRatio('the longest turn of the main event loop against a frame', Math.max(...turns), 16, 1)

await database.close()
