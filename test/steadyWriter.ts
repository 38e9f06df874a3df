import { openSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db, initDB, provideSchemaSetUp } from '#main/database/sqliteDatabase.ts'
import { endStartupDbWindow } from '#main/database/startupWindow.ts'
import { createMemorySettings, createTestProfile } from './profile.ts'

/**
 * A process that writes through every lane and kills itself after the given time. Each line of its
 * report names a lane and how many rows it has committed there; or a failure.
 */
const [folder = '', settings = '', run = '', lifetimeMs = ''] = process.argv.slice(2)

const report = openSync(join(folder, 'report'), 'a')
const ROWS = 5
const INSERT = 'INSERT INTO written (run, lane, number, text) VALUES (?, ?, ?, ?)'

function rowsAfter(lane: string, count: number): unknown[][] {
  return Array.from({ length: ROWS }, (_, index) => [
    run,
    lane,
    count + index + 1,
    'x'.repeat(Math.random() * 4000),
  ])
}

async function writeForever(lane: string, commit: (rows: unknown[][]) => unknown): Promise<void> {
  for (let count = 0; ; ) {
    try {
      await commit(rowsAfter(lane, count))
      count += ROWS
      writeSync(report, `${run} ${lane} ${count}\n`)
    } catch (error) {
      writeSync(report, `failed ${(error as Error).message}\n`)
    }
    await new Promise(setImmediate)
  }
}

createTestProfile({ folder, settings: createMemorySettings(JSON.parse(settings)) })
provideSchemaSetUp(conn => {
  conn.exec(
    'CREATE TABLE IF NOT EXISTS written (run, lane, number, text, PRIMARY KEY (run, lane, number)) WITHOUT ROWID',
  )
})
console.log = console.info = console.warn = console.error = () => {}
// A thread of its own kills at any moment, however busy this process or the test is.
new Worker(
  `const { workerData } = require('node:worker_threads')
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, workerData)
  process.kill(process.pid, 'SIGKILL')`,
  { eval: true, workerData: Number(lifetimeMs) },
)
initDB()
endStartupDbWindow()

void writeForever('main', rows => {
  const insert = db.prepare(INSERT)
  db.transaction(() => {
    for (const row of rows) insert.run(...row)
  })()
})
void writeForever('batch', rows => dbAsync.batch(rows.map(params => ({ sql: INSERT, params }))))
void writeForever('prepared', rows => dbAsync.preparedBatch(INSERT, rows))
for (const lane of ['ui', undefined] as const) {
  setInterval(() => dbAsync.all('SELECT lane, count(*) FROM written GROUP BY lane', [], { lane }), 5)
}
setInterval(() => dbAsync.walCheckpointPassive(), 25)
