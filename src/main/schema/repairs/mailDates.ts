import type { Connection } from '#main/database/connection.ts'
import { changesOf } from '#main/database/schemaProbes.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import { countRepaired } from '../countRepaired.ts'

// Texts sort behind all numbers, so the index on `date` finds them at once.
const IS_TEXT = `date >= '' AND typeof(date) = 'text'`

/** Dates are epoch milliseconds; earlier versions stored some as ISO text. Returns how many it rewrote. */
export function repairTextMailDates(db: Connection, log: MigrationLog = {}): number {
  return countRepaired(log, 'Failed to repair mail dates stored as text', () => {
    const update = db.prepare(`
      UPDATE mails SET date = CAST(round((julianday(date) - 2440587.5) * 86400000) AS INTEGER)
      WHERE ${IS_TEXT} AND julianday(date) IS NOT NULL
    `)
    const repaired = changesOf(update.run())
    if (repaired > 0) log.info?.(`Repaired ${repaired} mail(s) whose date was stored as text`)
    const left = db.prepare(`SELECT COUNT(*) FROM mails WHERE ${IS_TEXT}`).pluck().get() as number
    if (left > 0) log.warn?.(`${left} mail(s) keep a text date that is no ISO date`)
    return repaired
  })
}
