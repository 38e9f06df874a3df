/*
 * Creates the cache table for analysis results if it is absent.
 */
import type { Connection } from '#main/database/connection.ts'

/** The last phishing analysis of each mail. */
export function createPhishingCache(db: Connection): void {
  // The key is the mail alone, so results for two values of `settings_hash` can't stand side by
  // side: a new one must replace the old.
  db.exec(`
    CREATE TABLE IF NOT EXISTS phishing_cache (
      mail_pid INTEGER PRIMARY KEY REFERENCES mails (pid) ON DELETE CASCADE,
      risk_score INTEGER NOT NULL DEFAULT 0,
      risk_level TEXT NOT NULL DEFAULT 'safe',
      signals_json TEXT NOT NULL DEFAULT '[]',
      checks_run TEXT NOT NULL DEFAULT '[]',
      checked_at INTEGER NOT NULL,
      settings_hash TEXT NOT NULL -- the analysis version and settings that the result holds for
    )
  `)
}
