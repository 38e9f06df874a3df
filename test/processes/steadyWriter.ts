import { openSync, writeSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db, initDB, provideSchemaSetUp } from '#main/database/sqliteDatabase.ts'
import { endStartupDbWindow } from '#main/database/startupWindow.ts'
import { createMemorySettings, createTestProfile } from '../profile.ts'
import { endSuddenly } from '../suddenEnd.ts'

/**
 * A process that writes through every lane and kills itself after the given time. Each line of its
 * report names a lane and how many rows it has committed there. It ends with its starter, and writes
 * no more than a few megabytes whatever happens.
 */
export interface WriterOptions {
  /** The profile. */
  folder: string
  settings: Record<string, unknown>
  report: string
  run: number
  lifetimeMs: number
}

const { folder, settings, report, run, lifetimeMs }: WriterOptions = JSON.parse(process.argv[2] ?? '{}')

const ROWS = 5
const MAX_COMMITS = 400
const INSERT = 'INSERT INTO written (run, lane, number, text) VALUES (?, ?, ?, ?)'

function rowsAfter(lane: string, count: number): unknown[][] {
  return Array.from({ length: ROWS }, (_, index) => [
    run,
    lane,
    count + index + 1,
    'x'.repeat(Math.random() * 4000),
  ])
}

/** A commit that fails, as on a full disk, is tried again with the same rows. */
async function writeSteadily(lane: string, commit: (rows: unknown[][]) => unknown): Promise<void> {
  let count = 0
  for (let attempt = 0; attempt < MAX_COMMITS; attempt++) {
    try {
      await commit(rowsAfter(lane, count))
      count += ROWS
      writeSync(reportFile, `${run} ${lane} ${count}\n`)
    } catch {
      await delay(5)
    }
    await new Promise(setImmediate)
  }
}

const reportFile = openSync(report, 'a')
createTestProfile({ folder, settings: createMemorySettings(settings) })
provideSchemaSetUp(conn => {
  conn.exec(
    'CREATE TABLE IF NOT EXISTS written (run, lane, number, text, PRIMARY KEY (run, lane, number)) WITHOUT ROWID',
  )
})
console.log = console.info = console.warn = console.error = () => {}
endSuddenly(lifetimeMs)
initDB()
endStartupDbWindow()

void writeSteadily('main', rows => {
  const insert = db.prepare(INSERT)
  db.transaction(() => {
    for (const row of rows) insert.run(...row)
  })()
})
void writeSteadily('batch', rows => dbAsync.batch(rows.map(params => ({ sql: INSERT, params }))))
void writeSteadily('prepared', rows => dbAsync.preparedBatch(INSERT, rows))

// They too fail on a full disk.
const ignore = () => {}
for (const lane of ['ui', undefined] as const) {
  setInterval(
    () => dbAsync.all('SELECT lane, count(*) FROM written GROUP BY lane', [], { lane }).catch(ignore),
    5,
  )
}
setInterval(() => dbAsync.walCheckpointPassive().catch(ignore), 25)
