/*
 * Turns old link columns of contacts into rows of contact_links. For each such column still
 * present, the values are copied and the column is then dropped, in one transaction. A failure
 * rolls all of it back and is logged, so the columns stay for another attempt.
 */
import type { Connection } from '#main/database/connection.ts'
import { columnsOf } from '#main/database/schemaProbes.ts'
import { migrationLog, tryStep } from '#main/schema/migrationLog.ts'

const KIND_OF_LEGACY_COLUMN = {
  linkedin_url: 'linkedin',
  twitter_url: 'x',
  facebook_url: 'facebook',
  instagram_url: 'instagram',
  github_url: 'github',
}

/** Moves the links that earlier versions kept in columns of `contacts` into `contact_links`, all or none. */
export function moveContactLinks(db: Connection): void {
  const stored = columnsOf(db, 'contacts')
  // Positions count the columns found: with just twitter_url and github_url stored, x gets 0 and
  // github 1.
  const legacy = Object.entries(KIND_OF_LEGACY_COLUMN).filter(([column]) => stored.has(column))
  if (legacy.length === 0) return
  const move = db.transaction(() => {
    const moved = legacy.reduce((sum, [column, kind], i) => sum + moveLinks(db, column, kind, i), 0)
    const dropped = legacy.map(([column]) => column).join(', ')
    migrationLog.info(`Moved ${moved} contact link(s) into contact_links, dropped ${dropped}`)
  })
  tryStep('contact_links setup failed', move)
}

function moveLinks(db: Connection, column: string, kind: string, position: number): number {
  // A NULL or blank value fails the comparison with '' and makes no row; a link already there is
  // not doubled.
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
  // Must follow the copy, which reads this column.
  db.exec(`ALTER TABLE contacts DROP COLUMN ${column}`)
  return changes
}
