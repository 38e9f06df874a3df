import { mock } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { reportRatio } from '#test/bench.ts'
import { openTestDatabase } from '#test/database.ts'
import { buildThreadsForAccount } from './accountBuild.ts'
import { shutdownThreadBuilder } from './threadBuilderPool.ts'

const LONG_CONVERSATION = 5_000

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

/** Load, build and write, in an encrypted database without any threads. */
async function timeOfBuild(count: number): Promise<number> {
  const database = openTestDatabase({ encrypted: true })
  db.transaction(storeMails)(count)
  db.pragma('wal_checkpoint(TRUNCATE)')
  const started = performance.now()
  await buildThreadsForAccount(1)
  const ms = performance.now() - started
  await shutdownThreadBuilder()
  await database.close()
  return ms
}

for (const level of ['debug', 'info'] as const) mock.method(console, level, () => {})
const few = await timeOfBuild(10_000)
reportRatio('the threads of 100,000 mails against those of 10,000', await timeOfBuild(100_000), few, 12)
