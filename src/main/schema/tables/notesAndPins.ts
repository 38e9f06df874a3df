import type { Connection } from '#main/database/connection.ts'
import { hasColumn, isEmpty } from '#main/database/schemaProbes.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import { copyLegacyNotesToMetadata, countNoteCollisions } from '#main/schema/migrations/noteIdentity.ts'
import {
  copyLegacyPinsToMetadata,
  countUnmigratablePins,
  hasLegacyPinnedAtColumn,
} from '#main/schema/migrations/pinIdentity.ts'
import { HAS_USABLE_IDENTITY } from '#main/schema/tables/mails.ts'

/**
 * Private notes. They belong to the message, not to one folder copy of it, so they are stored by account
 * and `mails.mail_identity` and stay when a move made elsewhere replaces the row. A removed note is no row.
 */
export function setupNoteMetadataTable(db: Connection, log: MigrationLog = {}): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS mail_note_metadata (
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
      identity TEXT NOT NULL,
      identity_kind TEXT NOT NULL DEFAULT 'message-id',
      note TEXT,
      created_at TEXT,
      updated_at TEXT,
      PRIMARY KEY (mail_account_id, identity)
    )
  `)
  // The old column keeps its values until it is dropped: filling only an empty table does not bring back
  // notes that were deleted since.
  if (!hasColumn(db, 'mails', 'note') || !isEmpty(db, 'mail_note_metadata')) return
  const collisions = countNoteCollisions(db)
  const moved = copyLegacyNotesToMetadata(db)
  if (moved === 0) return
  const differing = collisions
    ? `; ${collisions} mail(s) had differing notes across folders, newest kept`
    : ''
  log.info?.(`Moved ${moved} note(s) onto an account-wide identity${differing}`)
}

/** Pins, stored like notes; a row exists exactly while the message is pinned. Never throws. */
export function setupPinMetadataTable(db: Connection, log: MigrationLog = {}): void {
  try {
    db.exec(`
      CREATE TABLE IF NOT EXISTS mail_pin_metadata (
        mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
        identity TEXT NOT NULL,
        identity_kind TEXT NOT NULL DEFAULT 'message-id',
        pinned_at INTEGER NOT NULL,
        PRIMARY KEY (mail_account_id, identity)
      )
    `)
    if (hasLegacyPinnedAtColumn(db) && isEmpty(db, 'mail_pin_metadata')) movePins(db, log)
  } catch (error) {
    log.error?.('mail_pin_metadata setup failed', error)
  }
}

function movePins(db: Connection, log: MigrationLog): void {
  const collisions = countPinCollisions(db)
  const moved = copyLegacyPinsToMetadata(db)
  const unmigratable = countUnmigratablePins(db)
  if (moved > 0) {
    const differing = collisions
      ? `; ${collisions} mail(s) had differing pin times across folders, newest kept`
      : ''
    log.info?.(`Moved ${moved} pin(s) onto an account-wide identity${differing}`)
  }
  if (unmigratable > 0) {
    log.warn?.(`${unmigratable} pinned mail(s) had no usable Message-ID and could not be migrated`)
  }
}

function countPinCollisions(db: Connection): number {
  return db
    .prepare(`
      SELECT count(*) FROM (
        SELECT 1 FROM mails
        WHERE pinned_at IS NOT NULL AND ${HAS_USABLE_IDENTITY}
        GROUP BY mail_account_id, mail_identity HAVING count(DISTINCT pinned_at) > 1
      )
    `)
    .pluck()
    .get() as number
}
