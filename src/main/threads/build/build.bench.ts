import { mock } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { db } from '#main/database/sqliteDatabase.ts'
import { releaseGarbage } from '#main/runtime/heapGrowth.ts'
import { median, reportRatio, timeOf } from '#test/bench.ts'
import { openTestDatabase } from '#test/database.ts'
import { buildThreadsForAccount } from './accountBuild.ts'
import { LARGE_BUILD_MAILS } from './builderMessages.ts'
import { loadBuildJob } from './buildInput.ts'
import { buildThreadsInWorker, shutdownThreadBuilder } from './threadBuilderPool.ts'

const ROUNDS = 7

/** One long chain of replies with a twentieth of the mails, then conversations of four; every tenth of those has lost a mail in the middle. */
function storeMails(count: number): void {
  const insert = db.prepare(`
    INSERT INTO mails (mail_account_id, mailbox_id, uid, message_id, in_reply_to, mail_references, subject, date, mail_from, mail_to)
    VALUES (1, '1-INBOX', ?, ?, ?, ?, ?, ?, ?, '[{"address":"me@example.com"}]')
  `)
  const idOf = (number: number) => `${(number * 2654435761) % 2 ** 32}@example.org`
  for (let number = 0; number < count; number++) {
    const root = number < count / 20 ? 0 : number - (number % 4)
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

/**
 * The least that any build does. What lies beyond the processor's caches costs more for each mail, on some computers
 * several times as much, and this tells how much that is here.
 */
async function indexMails(): Promise<void> {
  const mails = (await loadBuildJob(1))!.mails.flatMap(list => JSON.parse(new TextDecoder().decode(list)))
  const byId = new Map(mails.map(mail => [mail.message_id, mail]))
  for (const mail of mails) mail.parents = JSON.parse(mail.mail_references).map((id: string) => byId.get(id))
}

/** Reading the mails, forming their threads and planning the writes; then all of it with the writes, into a database without threads. */
async function measure(count: number) {
  const database = openTestDatabase({ encrypted: true })
  db.transaction(storeMails)(count)
  db.pragma('wal_checkpoint(TRUNCATE)')
  const times = { building: [] as number[], indexing: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    times.building.push(await timeOf(async () => buildThreadsInWorker((await loadBuildJob(1))!)))
    // The worker gives its memory back after a large build, and getting it again takes some computers long.
    // So the index begins with as little, once both are done with that.
    if (count >= LARGE_BUILD_MAILS) releaseGarbage()
    await delay(200)
    times.indexing.push(await timeOf(indexMails))
  }
  const withWrites = await timeOf(() => buildThreadsForAccount(1))
  await shutdownThreadBuilder()
  await database.close()
  return { building: median(times.building), indexing: median(times.indexing), withWrites }
}

for (const level of ['debug', 'info'] as const) mock.method(console, level, () => {})
const few = await measure(10_000)
const many = await measure(100_000)
reportRatio(
  'building the threads of 100,000 mails against 10,000, each against indexing them',
  many.building / many.indexing,
  few.building / few.indexing,
  1.2,
  times => `${times.toFixed(1)} times the index`,
)
// The writes grow with the number of threads, of which the larger account has 19 times as many.
console.log(
  `  with writing them all: ${many.withWrites.toFixed(0)} ms against ${few.withWrites.toFixed(0)} ms`,
)
