/*
 * Times the write pipeline for 20,000 header-only mails and sets it against bare inserts of the
 * same kind of rows. Each run gets a fresh encrypted database, and the second starts only when the
 * first has ended. The pipeline's clock covers preparing, batching and writing, while the bare run
 * prepares its rows before its clock starts. Event loop delay is sampled during the first run
 * alone, and its peak is the second figure reported.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks'
import type { FetchMessageObject } from 'imapflow'
import { dbAsync, initDBWorker } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { createOrUpdate as saveAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { applyDerivedMailColumns } from '#main/localCopy/mails/MailWriteDAO.ts'
import { buildMailInsertSql } from '#main/localCopy/mails/MailWriteSql.ts'
import { reportRatio } from '#test/bench.ts'
import { openTestDatabase } from '#test/database.ts'
import { createMailBatchWriter } from './MailBatchWriter.ts'
import { type FolderContext, type PreparedMailItem, prepareMailWrite } from './prepareMailWrite.ts'

// The write pipeline alone, without a server, in an encrypted database.

const MAILS = 20_000
const MAILS_PER_FETCH = 100
const BARE_BATCH = 400
const LONGEST_TURN_MS = 50

function fetchedMail(uid: number): FetchMessageObject {
  const person = (number: number) => [
    { name: `Person ${number}`, address: `p${number}@host${number % 50}.example` },
  ]
  // Multiplying by an odd number modulo 2^32 gives distinct UIDs distinct keys, and the unsigned
  // shift keeps them from being negative. UID 1 gives 2654435761, hence Person 561 at host 11 and
  // topic 761.
  const key = Math.imul(uid, 2654435761) >>> 0
  const from = person(key % 800)
  const subject = `About topic${key % 5000} and matter${key % 977}`
  return {
    uid,
    seq: uid,
    id: key.toString(16).repeat(4),
    size: 5000,
    flags: new Set(['\\Seen']),
    internalDate: new Date(Date.UTC(2020, 0) + uid * 3_600_000),
    envelope: {
      subject,
      from,
      sender: from,
      replyTo: from,
      to: person(0),
      messageId: `<${key}.${uid}@example.org>`,
    },
    bodyStructure: { type: 'text/plain', size: 4000 },
  }
}

type Prepare = (uid: number) => Promise<PreparedMailItem>

/** The milliseconds that the work reports, in a fresh database. */
async function inNewDatabase(
  work: (context: FolderContext, prepare: Prepare) => Promise<number>,
): Promise<number> {
  const database = openTestDatabase({ encrypted: true })
  await initDBWorker()
  const mailAccount = saveAccount({ name: 'A', email_address: 'a@example.test' })
  const context = {
    mailAccount,
    mailbox: { path: 'INBOX' },
    mailboxId: formatMailboxId('INBOX', mailAccount.id),
  }
  // Null comes back only without an envelope or a positive UID, and fetchedMail sets both for the
  // UIDs 1 to 20,000.
  const prepare: Prepare = async uid =>
    (await prepareMailWrite({ ...context, message: fetchedMail(uid), uidValidity: 1 }, { mode: 'metadata' }))!
  return work(context, prepare).finally(database.close)
}

const uids = Array.from({ length: MAILS }, (_, index) => MAILS - index)
const turns = monitorEventLoopDelay({ resolution: 1 })

const pipelineMs = await inNewDatabase(async (context, prepare) => {
  const startedAt = performance.now()
  turns.enable()
  const writer = createMailBatchWriter(context)
  for (const chunk of chunkArray(uids, MAILS_PER_FETCH)) {
    for (const uid of chunk) await writer.push(await prepare(uid))
    // Awaiting settled promises does not leave the current turn of the event loop, so this ends it
    // after each 100 mails.
    await new Promise(setImmediate)
  }
  await writer.close()
  await dbAsync.walCheckpointPassive()
  turns.disable()
  return performance.now() - startedAt
})

const bareMs = await inNewDatabase(async (_context, prepare) => {
  const rows = (await Promise.all(uids.map(prepare))).map(item => applyDerivedMailColumns(item.row))
  // The first row's columns serve for all, so the rows must have the same keys in the same order.
  const insert = db.prepare(buildMailInsertSql(Object.keys(rows[0]!)))
  const startedAt = performance.now()
  for (const batch of chunkArray(rows, BARE_BATCH))
    db.transaction(() => batch.map(row => insert.run(Object.values(row))))()
  db.pragma('wal_checkpoint(PASSIVE)')
  return performance.now() - startedAt
})

reportRatio('header rows through the pipeline, against bare inserts', pipelineMs, bareMs, 1.5)
// The histogram counts in nanoseconds: a peak of 60,000,000 becomes 60 ms, to be set against 50.
reportRatio(
  'the longest turn of the event loop meanwhile, against its limit',
  turns.max / 1e6,
  LONGEST_TURN_MS,
  1,
)
