import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { fileURLToPath } from 'node:url'
import type { WriterOptions } from '#test/processes/steadyWriter.ts'
import { openConnection } from './connection.ts'

/** How often writers are killed; set PENDRAVELL_TEST_KILLS for more. */
const KILLS = Number(process.env.PENDRAVELL_TEST_KILLS ?? 12)
const PROFILES = 4

const WRITER = fileURLToPath(import.meta.resolve('#test/processes/steadyWriter.ts'))
const KEY = '0123456789abcdef'.repeat(4)
const SETTINGS = {
  appSettings: { hasCompletedFirstRun: true },
  encryptedDbKey: Buffer.from(`QXRPLAINv1:${KEY}`).toString('base64'),
}

/** Lets a writer work until it is killed. With a full disk, no file of the database can grow. */
async function writeAndKill(options: WriterOptions, isDiskFull: boolean): Promise<void> {
  const limit = isDiskFull ? `ulimit -f ${blocksOf(options.folder)};` : ''
  const writer = spawn(
    'sh',
    ['-c', `${limit} exec "$@"`, 'sh', process.execPath, WRITER, JSON.stringify(options)],
    { stdio: ['ignore', 'inherit', 'inherit', 'ipc'], timeout: 60_000, killSignal: 'SIGTERM' },
  )
  assert.deepEqual(await once(writer, 'exit'), [null, 'SIGKILL'])
}

/** The longest file of the database, in the shell's blocks of 512 bytes. */
function blocksOf(folder: string): number {
  const sizes = ['mails', 'mails-wal', 'mails-shm'].map(
    name => statSync(join(folder, name), { throwIfNoEntry: false })?.size ?? 0,
  )
  return Math.ceil(Math.max(...sizes, 40_000) / 512)
}

/** The rows whose commit the writers reported, by run and lane. */
function reportedRows(report: string): Map<string, number> {
  const lines = readFileSync(report, 'utf8').split('\n').filter(Boolean)
  return new Map(
    lines.map(line => {
      const [run, lane, count] = line.split(' ')
      return [`${run} ${lane}`, Number(count)]
    }),
  )
}

function assertNothingLost(folder: string, report: string): void {
  const conn = openConnection(join(folder, 'mails'), KEY)
  try {
    assert.deepEqual(conn.pragma('integrity_check'), [{ integrity_check: 'ok' }])
    const stored = conn.prepare(
      'SELECT count(*) AS rows, coalesce(max(number), 0) AS last FROM written WHERE run = ? AND lane = ?',
    )
    for (const [key, count] of reportedRows(report)) {
      const [run, lane] = key.split(' ')
      const { rows, last } = stored.get(Number(run), lane) as { rows: number; last: number }
      assert.ok(rows >= count, `${key}: ${count} rows reported, ${rows} stored`)
      assert.equal(last, rows, `${key}: a gap`)
      assert.equal(rows % 5, 0, `${key}: half a transaction`)
    }
  } finally {
    conn.close()
  }
}

/** Kills one writer after the other on the same profile; returns how many rows were reported. */
async function killAgainAndAgain(folder: string, runs: number): Promise<number> {
  const report = `${folder}.report`
  mkdirSync(folder)
  for (let run = 1; run <= runs; run++) {
    const lifetimeMs = Math.random() * 2000
    const isDiskFull = run % 3 === 2
    await writeAndKill({ folder, settings: SETTINGS, report, run, lifetimeMs }, isDiskFull)
    // In between, the next writer recovers from a log that was never folded.
    if (run % 3 !== 1 || run === runs) assertNothingLost(folder, report)
  }
  return reportedRows(report)
    .values()
    .reduce((sum, count) => sum + count, 0)
}

test('kills at random moments, also on a full disk, lose nothing that was reported as committed', async () => {
  const home = mkdtempSync(join(tmpdir(), 'pendravell-kills-'))
  const profiles = Array.from({ length: PROFILES }, (_, index) =>
    killAgainAndAgain(join(home, String(index)), Math.ceil(KILLS / PROFILES)),
  )
  await Promise.allSettled(profiles)
  rmSync(home, { recursive: true })
  const rows = (await Promise.all(profiles)).reduce((sum, count) => sum + count, 0)
  assert.ok(rows > KILLS * 5, `hardly anything was written: ${rows} rows`)
})
