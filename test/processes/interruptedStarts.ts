import { createHash } from 'node:crypto'
import { copyFileSync, existsSync, readFileSync } from 'node:fs'
import Database from 'better-sqlite3-multiple-ciphers'
import type { Connection } from '#main/database/connection.ts'
import { provideSettings } from '#main/foundation/settings.ts'
import { needsMailBodyLayoutMove, runMailBodyLayoutMove } from '#main/schema/migrations/mailBodyLayout.ts'
import { setUpSchema } from '#main/schema/setUpSchema.ts'
import { STARTUP_MIGRATIONS } from '#main/schema/startupMigrations.ts'
import { createMemorySettings } from '../profile.ts'

/** What a start does to the database, with settings in which nothing has been done yet. */
export async function bringUpToDate(db: Connection): Promise<void> {
  db.pragma('foreign_keys = ON')
  provideSettings(createMemorySettings())
  setUpSchema(db, { encrypted: false })
  await runLongMigrations(db)
}

async function runLongMigrations(db: Connection): Promise<void> {
  for (const { isDue, run } of STARTUP_MIGRATIONS) if (isDue(db)) await run(db, () => {})
  if (needsMailBodyLayoutMove(db)) runMailBodyLayoutMove(db, Number.POSITIVE_INFINITY)
}

export async function startOnce(file: string): Promise<void> {
  const db = new Database(file)
  db.pragma('synchronous = OFF')
  await bringUpToDate(db)
  db.close()
}

/**
 * Every row but for the times it was written at, every word of the full-text indexes, and every table, index and
 * trigger by name.
 */
export function contentOf(file: string): Record<string, unknown[]> {
  const db = new Database(file, { readonly: true })
  const names = db
    .prepare("SELECT type || ' ' || name FROM sqlite_master ORDER BY 1")
    .pluck()
    .all() as string[]
  const content: Record<string, unknown[]> = { names }
  for (const name of names) {
    const table = name.slice('table '.length)
    if (!name.startsWith('table ') || table === 'sqlite_sequence') continue
    if (table.endsWith('_fts')) {
      db.exec(`CREATE VIRTUAL TABLE temp.words_${table} USING fts5vocab(main, ${table}, instance)`)
      content[table] = db.prepare(`SELECT * FROM words_${table}`).all()
    } else if (!table.includes('_fts_')) {
      const rows = db.prepare(`SELECT * FROM ${table} ORDER BY rowid`).all() as Record<string, unknown>[]
      content[table] = rows.map(({ created_at, updated_at, synced_at, ...row }) => row)
    }
  }
  db.close()
  return content
}

/**
 * Runs `work` on the database and returns copies of the file as a process leaves it that is killed on the way:
 * one for each state that the file goes through, taken before each statement with the write-ahead log beside it.
 */
export async function statesLeftByKill(
  file: string,
  work: (db: Connection) => Promise<void>,
): Promise<string[]> {
  const copies: string[] = []
  const seen = new Set<string>()

  const copyState = () => {
    const content = createHash('sha256')
    for (const path of [file, `${file}-wal`].filter(existsSync)) content.update(readFileSync(path))
    const digest = content.digest('hex')
    if (seen.has(digest)) return
    seen.add(digest)
    const copy = `${file}.killed-${copies.length}`
    for (const suffix of ['', '-wal']) {
      if (existsSync(file + suffix)) copyFileSync(file + suffix, copy + suffix)
    }
    copies.push(copy)
  }

  const db = new Database(file, { verbose: copyState })
  db.pragma('synchronous = OFF')
  try {
    await work(db)
  } finally {
    db.close()
  }
  return copies
}
