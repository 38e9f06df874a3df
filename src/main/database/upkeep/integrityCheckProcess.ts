import { errorMessage } from '#main/foundation/failures.ts'
import { type Connection, openConnection } from '../connection.ts'

/**
 * Reads the whole database file in a process of its own: one long native call that
 * nothing but the end of its process cuts short. The database key comes in the
 * first message, never as an argument or a variable that other programs can read.
 */
export interface IntegrityCheckTarget {
  path: string
  key: string | null
}

export type IntegrityReport = { ms: number } & (
  | { ok: true }
  | { ok: false; rows: string[] }
  | { ok: false; error: string }
)

function runIntegrityCheck({ path, key }: IntegrityCheckTarget): IntegrityReport {
  const startedAt = performance.now()
  const elapsed = () => performance.now() - startedAt
  let conn: Connection | undefined
  try {
    conn = openConnection(path, key, { readonly: true, fileMustExist: true, timeout: 5000 })
    const rows = conn.prepare('PRAGMA integrity_check').pluck().all() as string[]
    return rows.length === 1 && rows[0] === 'ok'
      ? { ok: true, ms: elapsed() }
      : { ok: false, rows, ms: elapsed() }
  } catch (error) {
    return { ok: false, error: errorMessage(error), ms: elapsed() }
  } finally {
    conn?.close()
  }
}

process.once('message', (target: IntegrityCheckTarget) => {
  process.title = 'Pendravell Integrity Check'
  process.send?.(runIntegrityCheck(target), () => process.exit(0))
})
