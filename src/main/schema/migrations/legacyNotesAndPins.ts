import type { Connection } from '#main/database/connection.ts'
import { columnsOf } from '#main/database/schemaProbes.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import { copyLegacyNotesToMetadata } from '#main/schema/migrations/noteIdentity.ts'
import { copyLegacyPinsToMetadata, hasLegacyPinnedAtColumn } from '#main/schema/migrations/pinIdentity.ts'

const NOTE_COLUMNS = ['note', 'note_created_at', 'note_updated_at']

/**
 * Drops the columns of `mails` that held notes and pins before those hung off the message. What is still
 * only there is carried over first, in the same transaction. Throws on a database error.
 */
export function dropLegacyNotesAndPins(db: Connection, log: MigrationLog = {}): void {
  db.transaction(dropLegacyMailNoteColumns).immediate(db, log)
  db.transaction(dropLegacyPinnedAtColumn).immediate(db, log)
}

function dropLegacyMailNoteColumns(db: Connection, log: MigrationLog): void {
  const stored = columnsOf(db, 'mails')
  const present = NOTE_COLUMNS.filter(column => stored.has(column))
  if (present.length === 0) return

  const triggers = triggersNaming(db, 'note')
  if (triggers.length > 0) {
    log.warn?.(`Keeping the mails.note columns: trigger(s) ${triggers.join(', ')} still reference them`)
    return
  }
  if (stored.has('note')) copyLegacyNotesToMetadata(db)
  db.exec('DROP INDEX IF EXISTS idx_mails_note')
  for (const column of present) db.exec(`ALTER TABLE mails DROP COLUMN ${column}`)
  log.info?.(`Removed ${present.join(', ')} from mails; notes live in mail_note_metadata`)
}

function dropLegacyPinnedAtColumn(db: Connection, log: MigrationLog): void {
  if (!hasLegacyPinnedAtColumn(db)) return

  const triggers = triggersNaming(db, 'pinned_at')
  if (triggers.length > 0) {
    log.warn?.(`Keeping mails.pinned_at: trigger(s) ${triggers.join(', ')} still reference it`)
    return
  }
  copyLegacyPinsToMetadata(db)
  db.exec('DROP INDEX IF EXISTS idx_mails_pinned; ALTER TABLE mails DROP COLUMN pinned_at')
  log.info?.('Removed pinned_at from mails; pins live in mail_pin_metadata')
}

/** A column that a trigger names cannot go without breaking every later write. */
function triggersNaming(db: Connection, column: string): unknown[] {
  return db
    .prepare(`
      SELECT name FROM sqlite_master WHERE type = 'trigger' AND tbl_name = 'mails'
        AND (instr(lower(sql), 'new.' || @column) > 0 OR instr(lower(sql), 'old.' || @column) > 0)
    `)
    .pluck()
    .all({ column })
}
