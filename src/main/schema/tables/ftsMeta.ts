import type { Connection } from '#main/database/connection.ts'

/** Marks of long-running work on the search index and the mail bodies, read when the app starts. */
export function createFtsMeta(db: Connection): void {
  db.exec('CREATE TABLE IF NOT EXISTS fts_meta (key TEXT PRIMARY KEY, value TEXT)')
}
