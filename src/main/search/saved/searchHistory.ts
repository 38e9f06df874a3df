/*
 * Stores a search text if one is given, trims the history and returns what remains, the newest
 * first.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import type { Handlers } from '#main/runtime/requests.ts'

const LENGTH = 20

export const searchHistoryRequests = {
  'search-history'(_event, searched) {
    if (searched) db.prepare('INSERT OR REPLACE INTO search_history (input) VALUES (?)').run(String(searched))
    const newest = db
      .prepare<[], { input: string }>('SELECT input FROM search_history ORDER BY id DESC')
      .all()
    // splice cuts everything after the first 20 out of the array too, so the answer matches the
    // table.
    for (const { input } of newest.splice(LENGTH))
      db.prepare('DELETE FROM search_history WHERE input = ?').run(input)
    return newest.map(({ input }) => input)
  },
  'search-history:clear': () => void db.exec('DELETE FROM search_history'),
} satisfies Handlers
