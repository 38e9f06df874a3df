import type { Connection } from '#main/database/connection.ts'
import { columnsOf } from '#main/database/schemaProbes.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import { countRepaired } from '../countRepaired.ts'

const KIND_OF_LEGACY_COLUMN = {
  linkedin_url: 'linkedin',
  twitter_url: 'x',
  facebook_url: 'facebook',
  instagram_url: 'instagram',
  github_url: 'github',
}

/** Websites and network profiles, in the contact's order. */
function createContactLinksTable(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS contact_links (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      contact_id INTEGER NOT NULL REFERENCES contacts (id) ON DELETE CASCADE,
      kind TEXT NOT NULL,
      value TEXT NOT NULL,
      position INTEGER NOT NULL DEFAULT 0
    );
    CREATE INDEX IF NOT EXISTS idx_contact_links_contact ON contact_links (contact_id, position);
  `)
}

/**
 * Creates `contact_links` and moves the links there that earlier versions kept in columns of `contacts`, all or
 * none. Returns how many it moved. Never throws.
 */
export function setupContactLinks(db: Connection, log: MigrationLog = {}): number {
  return countRepaired(log, 'contact_links setup failed', () => {
    createContactLinksTable(db)
    const stored = columnsOf(db, 'contacts')
    const legacy = Object.entries(KIND_OF_LEGACY_COLUMN).filter(([column]) => stored.has(column))
    if (legacy.length === 0) return 0

    const moved = db
      .transaction(() => legacy.reduce((sum, [column, kind], i) => sum + moveLinks(db, column, kind, i), 0))
      .immediate()
    const dropped = legacy.map(([column]) => column).join(', ')
    log.info?.(`Moved ${moved} contact link(s) into contact_links, dropped ${dropped}`)
    return moved
  })
}

function moveLinks(db: Connection, column: string, kind: string, position: number): number {
  const { changes } = db
    .prepare(`
      INSERT INTO contact_links (contact_id, kind, value, position)
      SELECT id, @kind, trim(${column}), @position FROM contacts
      WHERE trim(${column}) <> '' AND NOT EXISTS (
        SELECT 1 FROM contact_links AS link
        WHERE link.contact_id = contacts.id AND link.kind = @kind AND link.value = trim(contacts.${column})
      )
    `)
    .run({ kind, position })
  db.exec(`ALTER TABLE contacts DROP COLUMN ${column}`)
  return changes
}
