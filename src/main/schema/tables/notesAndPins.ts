import type { Connection } from '#main/database/connection.ts'
import { hasColumn, isEmpty } from '#main/database/schemaProbes.ts'
import { addColumnsIfMissing } from '#main/schema/addColumnsIfMissing.ts'
import { migrationLog } from '#main/schema/migrationLog.ts'
import { HAS_USABLE_IDENTITY } from '#main/schema/tables/mails.ts'

/**
 * Private notes and pins. They belong to the message, not to one folder copy of it, so they are stored by account
 * and `mails.mail_identity` and stay when a move made elsewhere replaces the row. A removed one is no row.
 */
export function createNotesAndPins(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS mail_note_metadata (
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
      identity TEXT NOT NULL,
      identity_kind TEXT NOT NULL DEFAULT 'message-id',
      note TEXT,
      created_at TEXT,
      updated_at TEXT,
      PRIMARY KEY (mail_account_id, identity)
    );
    CREATE TABLE IF NOT EXISTS mail_pin_metadata (
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
      identity TEXT NOT NULL,
      identity_kind TEXT NOT NULL DEFAULT 'message-id',
      pinned_at INTEGER NOT NULL,
      PRIMARY KEY (mail_account_id, identity)
    );
  `)
}

/** Older databases have them in columns of `mails`, one for each copy. The one that was set last counts. */
export function moveLegacyNotesAndPins(db: Connection): void {
  const times = ['note_created_at', 'note_updated_at']
  if (hasColumn(db, 'mails', 'note'))
    addColumnsIfMissing(
      db,
      'mails',
      times.map(name => ({ name, def: 'TEXT' })),
    )
  moveToMessages(db, {
    what: 'note',
    owner: 'mail(s) with a note',
    value: 'notes',
    columns: ['note', ...times],
    table: 'mail_note_metadata',
    into: 'note, created_at, updated_at',
    isSet: "trim(note) <> ''",
    newestFirst: "ifnull(note_updated_at, '') DESC",
    index: 'idx_mails_note',
  })
  moveToMessages(db, {
    what: 'pin',
    owner: 'pinned mail(s)',
    value: 'pin times',
    columns: ['pinned_at'],
    table: 'mail_pin_metadata',
    into: 'pinned_at',
    isSet: 'pinned_at IS NOT NULL',
    newestFirst: 'pinned_at DESC',
    index: 'idx_mails_pinned',
  })
}

interface LegacyColumns {
  what: string
  owner: string
  value: string
  columns: string[]
  table: string
  into: string
  isSet: string
  newestFirst: string
  index: string
}

function moveToMessages(db: Connection, legacy: LegacyColumns): void {
  const { what, columns, table, into, isSet, newestFirst, index } = legacy
  const [value] = columns as [string]
  if (!hasColumn(db, 'mails', value)) return
  const triggers = triggersNaming(db, value)
  // While the columns stay, a second move would bring back what the user has removed since.
  if (triggers.length > 0 && !isEmpty(db, table)) return
  const isMovable = `${isSet} AND ${HAS_USABLE_IDENTITY}`
  const count = (rest: string) =>
    db.prepare(`SELECT count(*) FROM (SELECT 1 FROM mails WHERE ${rest})`).pluck().get() as number
  db.transaction(() => {
    const move = db.prepare(`
      INSERT OR IGNORE INTO ${table} (mail_account_id, identity, ${into})
      SELECT mail_account_id, mail_identity, ${columns} FROM mails
      WHERE ${isMovable} ORDER BY ${newestFirst}, pid DESC
    `)
    const moved = move.run().changes
    const differing = count(
      `${isMovable} GROUP BY mail_account_id, mail_identity HAVING count(DISTINCT ${value}) > 1`,
    )
    const lost = count(`${isSet} AND ${HAS_USABLE_IDENTITY} IS NOT TRUE`)
    migrationLog.info(
      `Moved ${moved} ${what}(s) onto an account-wide identity; ` +
        `${differing} mail(s) had differing ${legacy.value} across folders, newest kept`,
    )
    if (lost > 0)
      migrationLog.warn(`${lost} ${legacy.owner} had no usable Message-ID and could not be migrated`)
    if (triggers.length > 0) {
      migrationLog.warn(`Keeping mails.${value}: trigger(s) ${triggers.join(', ')} still reference it`)
      return
    }
    db.exec(`DROP INDEX IF EXISTS ${index}`)
    for (const column of columns) db.exec(`ALTER TABLE mails DROP COLUMN ${column}`)
  })()
}

/** A column that a trigger names can't be dropped. */
function triggersNaming(db: Connection, column: string): string[] {
  return db
    .prepare<[object], string>(`
      SELECT name FROM sqlite_master WHERE type = 'trigger' AND tbl_name = 'mails'
        AND (instr(lower(sql), 'new.' || @column) > 0 OR instr(lower(sql), 'old.' || @column) > 0)
    `)
    .pluck()
    .all({ column })
}
