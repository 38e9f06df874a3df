import type { Connection } from '#main/database/connection.ts'
import { nextPaint, type OnProgress } from '#main/schema/migrations/progress.ts'
import { hasColumn, rebuildTable, tableExists } from '#main/schema/schemaProbes.ts'
import { sharedColumns } from '#main/schema/sharedColumns.ts'
import { createContactIndexes, createContacts } from '#main/schema/tables/contacts.ts'

/** The search index over `contacts`, which must not see its table replaced. */
export interface ContactsIndex {
  detach(): void
  rebuild(): void
}

/** Whether contacts still keep their one address themselves, or an interrupted move left their old table behind. */
export function needsContactEmailsMigration(db: Connection): boolean {
  try {
    return hasColumn(db, 'contacts', 'email') || tableExists(db, 'contacts_old')
  } catch {
    return false
  }
}

/**
 * Moves the address of every contact into `contact_emails` and gives `contacts` its present shape, all or
 * nothing. An address that belongs to another contact already stays there.
 */
export async function runContactEmailsMigration(
  db: Connection,
  onProgress: OnProgress,
  index: ContactsIndex,
): Promise<void> {
  console.info('[DB Migration] Migrating contacts → contact_emails…')
  onProgress(0, 0, 'rebuildingContactsTable')
  await nextPaint()
  rebuildTable(db, () => replaceContacts(db, index), { legacyAlterTable: true })
  createContactIndexes(db)

  onProgress(0, 0, 'rebuildingContactSearchIndex')
  await nextPaint()
  try {
    index.rebuild()
  } catch (error) {
    console.warn('[DB Migration] contacts FTS rebuild failed (will retry on next start):', error)
  }
  console.info('[DB Migration] contact_emails migration complete')
}

function replaceContacts(db: Connection, index: ContactsIndex): void {
  try {
    index.detach()
  } catch (error) {
    console.warn('[DB Migration] Could not detach contacts_fts before rebuild:', error)
  }
  // Left by an interrupted run of an earlier version, the old table stands beside one of the present shape.
  if (!tableExists(db, 'contacts_old')) db.exec('ALTER TABLE contacts RENAME TO contacts_old')
  createContacts(db)
  const columns = sharedColumns(db, 'contacts', 'contacts_old')
  db.exec(`INSERT OR IGNORE INTO contacts (${columns}) SELECT ${columns} FROM contacts_old`)
  if (hasColumn(db, 'contacts_old', 'email')) copyAddresses(db)
  db.exec('DROP TABLE contacts_old')
}

function copyAddresses(db: Connection): void {
  const { changes } = db
    .prepare(`
      INSERT OR IGNORE INTO contact_emails (contact_id, email, is_primary, type)
      SELECT id, lower(email), 1, 'other' FROM contacts_old
      WHERE email <> '' AND NOT EXISTS (
        SELECT 1 FROM contact_emails AS known WHERE known.contact_id = contacts_old.id AND known.is_primary = 1
      )
      ORDER BY id
    `)
    .run()
  console.info(`[DB Migration] Copied ${changes} primary emails into contact_emails`)
}
