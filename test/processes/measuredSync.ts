/*
 * Times a first sync against the server at the given port and sends the figures to the parent
 * process. After the first sync, idle syncs and bare list and status rounds take turns on the
 * filled database. Last, the same rows go into a fresh encrypted database without their bodies, as
 * a yardstick for the plain cost of storing them. The order matters: the rows are read before the
 * first world is closed, and db then serves the new database.
 */
import assert from 'node:assert/strict'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { isBackgroundHydrationRunning } from '#main/connections/SyncState.ts'
import { cleanupAllImapConnections, createDedicatedClientResult } from '#main/connections/useImapflow.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { initDBWorker } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { integrityCheck } from '#main/database/upkeep/integrityCheck.ts'
import { limitHeapGrowth } from '#main/runtime/heapGrowth.ts'
import { median } from '../bench.ts'
import { openTestDatabase } from '../database.ts'
import { saveImapAccount, startMailWorld, until } from '../syncedAccount.ts'

/** A process that measures a first sync into an encrypted database. Takes a port and a user. */

export interface FirstSyncFigures {
  headersMs: number
  bareInsertMs: number
  /** With bodies, threads and the search index. */
  processorMs: number
  longestTurnMs: number
  /**
   * Highest resident memory from the start of the process to the end of the first sync, so the
   * idle rounds do not count.
   */
  peakMb: number
  idleSyncMs: number
  listAndStatusMs: number
}

const LIMIT_MS = 20 * 60_000
const ROUNDS = 41
const ROWS_PER_TRANSACTION = 400

// As the app does when it starts.
limitHeapGrowth()
const [port, user] = process.argv.slice(2) as [string, string]
const world = await startMailWorld({ encrypted: true })
world.database.settings.set('appSettings.logging.enableDebugLogs', false)
const accountId = saveImapAccount({ port: Number(port), user, password: 'secret' })
const sync = () => syncWhenFree([accountId], { forceFreshList: true }, { immediate: true })
// The first-run set-up, which encrypts the database, calls off the check of the file.
integrityCheck.kill('first run')
// The app has its database workers running from its start.
await initDBWorker()
// Setting up the account has the IMAP library and the system's certificates loaded before.
await withImapClient(
  accountId,
  async () => {},
  () => assert.fail('No connection'),
)

const turns = monitorEventLoopDelay({ resolution: 5 })
turns.enable()
/**
 * Counts all threads of the process, in microseconds: 2,500,000 of user and 500,000 of system time
 * make 3,000 ms.
 */
const usedBefore = process.cpuUsage()
const startedAt = performance.now()
const synced = sync()
await until(
  () => world.sent('imap-sync-progress').some(({ stage }) => stage === 'mailbox-metadata-complete'),
  LIMIT_MS,
)
const headersMs = performance.now() - startedAt
await synced
// Bodies may still be fetched in the background after the sync call ends, so the processor and
// memory figures are read only after this.
await until(() => !isBackgroundHydrationRunning(), LIMIT_MS)
const { user: userUs, system: systemUs } = process.cpuUsage(usedBefore)
turns.disable()
/**
 * maxRSS comes in kilobytes: 204,800 make 200.
 */
const peakMb = Math.round(process.resourceUsage().maxRSS / 1024)
if (db.prepare("SELECT 1 FROM mails WHERE mail_body NOT LIKE '%The text of%'").get())
  throw new Error('Bodies are missing')

const client = (await createDedicatedClientResult(accountId)).client!
async function listAndStatus(): Promise<void> {
  for (const { path } of await client.list()) {
    await client.status(path, { messages: true, uidNext: true, uidValidity: true, highestModseq: true })
  }
}
const times: [number[], number[]] = [[], []]
// Even rounds sync and odd ones list, so that a drift in the machine's speed falls on both kinds
// alike.
for (let round = 0; round < 2 * ROUNDS; round++) {
  const since = performance.now()
  await (round % 2 ? listAndStatus() : sync())
  times[round % 2]!.push(performance.now() - since)
}
await Promise.all([client.logout(), cleanupAllImapConnections()])

// The rows as they were before their bodies came.
const columns = db.prepare("SELECT name FROM pragma_table_info('mails') WHERE name <> 'pid'").pluck().all()
/**
 * SQL expressions put in place of the columns, hence the quotes within the strings.
 */
const headerOnly: Record<string, string> = {
  mail_body: "'__ZV_METADATA__'",
  body_search_text: "''",
  mail_preview: "''",
  thread_id: 'NULL',
}
/**
 * Raw rows are arrays in the order of columns, which is also the order of the placeholders in the
 * insert below.
 */
const rows = db
  .prepare(`SELECT ${columns.map(name => headerOnly[String(name)] ?? name)} FROM mails ORDER BY pid`)
  .raw()
  .all() as unknown[][]
await world.close()
const empty = openTestDatabase({ encrypted: true })
const insert = db.prepare(`INSERT INTO mails (${columns}) VALUES (${columns.map(() => '?')})`)
const insertAll = db.transaction((batch: unknown[][]) => {
  for (const row of batch) insert.run(row)
})
const insertingSince = performance.now()
for (let done = 0; done < rows.length; done += ROWS_PER_TRANSACTION)
  insertAll(rows.slice(done, done + ROWS_PER_TRANSACTION))
const bareInsertMs = performance.now() - insertingSince
await empty.close()

const figures: FirstSyncFigures = {
  headersMs,
  bareInsertMs,
  processorMs: (userUs + systemUs) / 1000,
  longestTurnMs: turns.max / 1e6,
  peakMb,
  idleSyncMs: median(times[0]),
  listAndStatusMs: median(times[1]),
}
// Exits in the callback, as the message could be lost if the process ended before it was sent.
process.send!(figures, () => process.exit())
