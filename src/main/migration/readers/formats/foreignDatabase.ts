import { copyFileSync, existsSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import Database from 'better-sqlite3-multiple-ciphers'
import { codeOf } from '#main/foundation/failures.ts'
import { isSqliteFile } from '../../detection/fileProbes.ts'
import type { Dictionary } from '../values.ts'
import { quoteSqlIdentifier } from './SqlIdentifier.ts'

export type ForeignDatabase = Database.Database

const MAX_BYTES_IN_MEMORY = 64 * 1024 * 1024
const MAX_COPIED_BYTES = 512 * 1024 * 1024
/** The other program may be running and hold a lock; the main thread waits meanwhile. */
const LOCK_WAIT_MS = 1000
/** Two bytes of the file's header: 1 for a rollback journal, 2 for a write-ahead log. */
const JOURNAL_KIND_AT = 18

/** Runs `read` on another program's database, opened read-only and closed again. Throws what SQLite throws. */
export function readDatabase<T>(path: string, read: (db: ForeignDatabase) => T): T {
  try {
    return readOpened(open(path), read)
  } catch (error) {
    // Some programs keep their database to themselves as long as they run.
    if (!codeOf(error).startsWith('SQLITE_BUSY')) throw error
    return readCopiedDatabase(path, read)
  }
}

/** The same on a copy, which takes along what still stands in the log of a running program. */
export function readCopiedDatabase<T>(path: string, read: (db: ForeignDatabase) => T): T {
  const folder = mkdtempSync(join(tmpdir(), 'pendravell-read-'))
  try {
    for (const suffix of ['', '-wal', '-journal']) {
      const stats = statSync(path + suffix, { throwIfNoEntry: false })
      if (!stats?.isFile()) continue
      if (stats.size > MAX_COPIED_BYTES) throw new Error(`${basename(path)} is too large`)
      copyFileSync(path + suffix, join(folder, `copy${suffix}`))
    }
    return readOpened(new Database(join(folder, 'copy'), { fileMustExist: true }), read)
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

function readOpened<T>(db: ForeignDatabase, read: (db: ForeignDatabase) => T): T {
  try {
    hideComputed(db)
    return read(db)
  } finally {
    db.close()
  }
}

export const allRows = (db: ForeignDatabase, query: string) => db.prepare<[], Dictionary>(query).all()

/** None when the database lacks the table. */
export function optionalRows(db: ForeignDatabase, table: string, query: string): Dictionary[] {
  const exists = db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(table)
  return exists ? allRows(db, query) : []
}

/** Throws an error that names the program unless the path holds an SQLite database. */
export function requireDatabase(program: string, path: string): void {
  const name = `${program} ${basename(path)}`
  if (!existsSync(path)) throw new Error(`${name} not found`)
  if (!isSqliteFile(path)) throw new Error(`${name} is not a readable database`)
}

/**
 * Even a read-only connection leaves an empty write-ahead log and its index beside a database that has none.
 * Such a database is complete in its one file, so it is read from memory unless it is too large for that.
 */
function open(path: string): ForeignDatabase {
  const stats = statSync(path)
  if (!stats.isFile()) throw new Error('not a regular file')
  const isAtRest = !existsSync(`${path}-wal`) && !existsSync(`${path}-journal`)
  if (!isAtRest || stats.size > MAX_BYTES_IN_MEMORY) {
    return new Database(path, { readonly: true, fileMustExist: true, timeout: LOCK_WAIT_MS })
  }
  const bytes = readFileSync(path)
  if (bytes[JOURNAL_KIND_AT] === 2) bytes.fill(1, JOURNAL_KIND_AT, JOURNAL_KIND_AT + 2)
  return new Database(bytes, { readonly: true })
}

/**
 * A view in the place of a table, or a column that is worked out at each reading, could run forever. Temporary views
 * are found first and live in memory.
 */
function hideComputed(db: ForeignDatabase): void {
  db.pragma('temp_store = MEMORY')
  const computed = db.prepare<[], string>(`
    SELECT name FROM sqlite_master AS entry WHERE lower(type) = 'view' OR lower(type) = 'table' AND rootpage > 0
      AND EXISTS (SELECT 1 FROM pragma_table_xinfo(entry.name) WHERE hidden IN (2, 3))`)
  for (const name of computed.pluck().all())
    db.exec(`CREATE TEMP VIEW ${quoteSqlIdentifier(name)} AS SELECT 1 WHERE 0`)
}
