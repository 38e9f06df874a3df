import assert from 'node:assert/strict'
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { openConnection } from './connection.ts'

const WRITER = fileURLToPath(import.meta.resolve('#test/steadyWriter.ts'))
const KEY = '0123456789abcdef'.repeat(4)
const SETTINGS = JSON.stringify({
  appSettings: { hasCompletedFirstRun: true },
  encryptedDbKey: Buffer.from(`QXRPLAINv1:${KEY}`).toString('base64'),
})

/** Lets a writer work on the profile until it is killed, that long after it began to open the database. */
async function writeAndKill(folder: string, run: number, lifetimeMs: number): Promise<void> {
  const writer = fork(WRITER, [folder, SETTINGS, String(run), String(lifetimeMs)])
  assert.deepEqual(await once(writer, 'exit'), [null, 'SIGKILL'])
}

/** The rows whose commit the writers reported, by run and lane. */
function reportedRows(folder: string): Map<string, number> {
  const lines = readFileSync(join(folder, 'report'), 'utf8').split('\n')
  return new Map(
    lines
      .filter(line => /^\d+ \w+ \d+$/.test(line))
      .map(line => {
        const [run, lane, count] = line.split(' ')
        return [`${run} ${lane}`, Number(count)]
      }),
  )
}

function assertNothingLost(folder: string): void {
  const conn = openConnection(join(folder, 'mails'), KEY)
  try {
    assert.deepEqual(conn.pragma('integrity_check'), [{ integrity_check: 'ok' }])
    const stored = conn.prepare(
      'SELECT count(*) AS rows, coalesce(max(number), 0) AS last FROM written WHERE run = ? AND lane = ?',
    )
    for (const [key, count] of reportedRows(folder)) {
      const { rows, last } = stored.get(...key.split(' ')) as { rows: number; last: number }
      assert.ok(rows >= count, `${key}: ${count} rows reported, ${rows} stored`)
      assert.equal(last, rows, `${key}: a gap`)
      assert.equal(rows % 5, 0, `${key}: half a transaction`)
    }
  } finally {
    conn.close()
  }
}

test('a hundred kills at random moments lose nothing that was reported as committed', async () => {
  await Promise.all(
    Array.from({ length: 10 }, async () => {
      const folder = mkdtempSync(join(tmpdir(), 'pendravell-kills-'))
      for (let run = 1; run <= 10; run++) {
        await writeAndKill(folder, run, Math.random() * 300)
        // In between, the next writer recovers from a log that was never folded.
        if (run % 3 === 1) assertNothingLost(folder)
      }
      assert.ok(reportedRows(folder).size >= 10, 'hardly anything was written')
      rmSync(folder, { recursive: true })
    }),
  )
})
