import type { Connection } from '#main/database/connection.ts'
import { settings } from '#main/foundation/settings.ts'

const OLD_KEY = 'appSettings.searchHistory'

/** Older versions had what was searched for in the settings file, which anybody can read. */
export function setUpSearchHistory(db: Connection): void {
  db.exec('CREATE TABLE IF NOT EXISTS search_history (id INTEGER PRIMARY KEY, input TEXT NOT NULL UNIQUE)')
  const old = settings().get(OLD_KEY)
  if (old === undefined) return
  const insert = db.prepare('INSERT OR REPLACE INTO search_history (input) VALUES (?)')
  for (const input of Array.isArray(old) ? old.toReversed() : []) insert.run(String(input))
  settings().delete(OLD_KEY)
}
