import { mock } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { median, reportRatio } from '#test/bench.ts'
import { openTestDatabase } from '#test/database.ts'
import { buildThreadsForAccount } from './accountBuild.ts'
import { loadBuildJob } from './buildInput.ts'
import { buildThreadsInWorker, shutdownThreadBuilder } from './threadBuilderPool.ts'

const LONG_CONVERSATION = 5_000
const ROUNDS = 5

/** One long chain of replies, then conversations of four; every tenth of those has lost a mail in the middle. */
function storeMails(count: number): void {
  const insert = db.prepare(`
    INSERT INTO mails (mail_account_id, mailbox_id, uid, message_id, in_reply_to, mail_references, subject, date, mail_from, mail_to)
    VALUES (1, '1-INBOX', ?, ?, ?, ?, ?, ?, ?, '[{"address":"me@example.com"}]')
  `)
  const idOf = (number: number) => `${(number * 2654435761) % 2 ** 32}@example.org`
  for (let number = 0; number < count; number++) {
    const root = number < LONG_CONVERSATION ? 0 : number - (number % 4)
    const isOrphan = root > 0 && number % 40 === 2
    const references =
      number === root ? [] : isOrphan ? [`lost-${idOf(number)}`] : [...new Set([root, number - 1])].map(idOf)
    const subject = `${number === root ? '' : 'Re: '}Status of order ${root}`
    const from = JSON.stringify([{ address: `person${root % 2000}@example.org` }])
    insert.run(
      number + 1,
      idOf(number),
      references.at(-1) ?? null,
      JSON.stringify(references),
      subject,
      number * 600_000,
      from,
    )
  }
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now()
  await work()
  return performance.now() - started
}

/** Reading the mails, forming their threads and planning the writes; then all of it with the writes, into a database without threads. */
async function measure(count: number): Promise<{ building: number; withWrites: number }> {
  const database = openTestDatabase({ encrypted: true })
  db.transaction(storeMails)(count)
  db.pragma('wal_checkpoint(TRUNCATE)')
  const build = async () => buildThreadsInWorker((await loadBuildJob(1))!)
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) times.push(await timeOf(build))
  const withWrites = await timeOf(() => buildThreadsForAccount(1))
  await shutdownThreadBuilder()
  await database.close()
  return { building: median(times), withWrites }
}

for (const level of ['debug', 'info'] as const) mock.method(console, level, () => {})
const few = await measure(10_000)
const many = await measure(100_000)
reportRatio('building the threads of 100,000 mails against 10,000', many.building, few.building, 12)
// The writes grow with the number of threads, of which the larger account has 19 times as many.
console.log(
  `  with writing them all: ${many.withWrites.toFixed(0)} ms against ${few.withWrites.toFixed(0)} ms`,
)
