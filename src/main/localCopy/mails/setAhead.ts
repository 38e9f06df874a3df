import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'

const DAY_MS = 24 * 60 * 60_000

/** A wrong date often comes with some minutes, or the hour of summer time. */
const BESIDE_DAYS_MS = 2 * 60 * 60_000

/** In whole days: what is missing to the next one has passed since. */
const AHEAD_MS = `(CAST((created_at - @now - ${BESIDE_DAYS_MS}) / ${DAY_MS} AS INTEGER) + 1) * ${DAY_MS}`

/** A clock that is behind by now makes rows look alike, but then mail has been received after "now". */
const SET_AHEAD = `
  status = 'pending' AND created_at > @now + ${DAY_MS} AND NOT EXISTS (
    SELECT 1 FROM mails m JOIN mailboxes folder ON folder.id = m.mailbox_id
    WHERE m.date > @now + ${DAY_MS} AND m.uid > 0 AND ifnull(folder.special_use, '') NOT IN ('sent', 'drafts'))`

/**
 * Corrects the moments that the user chose while the clock was days ahead, and which lie as many days too late. They
 * keep their hour. True when there were any.
 */
export function correctSetAhead(table: string, moment: string): boolean {
  const now = Date.now()
  // Reads first: even an update of nothing takes the write lock.
  if (!prepared(db, `SELECT 1 FROM ${table} WHERE ${SET_AHEAD}`).get({ now })) return false
  const changes = `${moment} = ${moment} - ${AHEAD_MS}, created_at = created_at - ${AHEAD_MS}`
  return prepared(db, `UPDATE ${table} SET ${changes} WHERE ${SET_AHEAD}`).run({ now }).changes > 0
}
