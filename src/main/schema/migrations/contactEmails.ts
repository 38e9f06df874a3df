import type { Connection } from '#main/database/connection.ts'
import { hasColumn, rebuildTable, takeTriggers } from '#main/database/schemaProbes.ts'
import { migrationLog } from '#main/schema/migrationLog.ts'
import { nextPaint, type OnProgress } from '#main/schema/migrations/progress.ts'
import { sharedColumns } from '#main/schema/sharedColumns.ts'
import { createContactIndexes, createContacts } from '#main/schema/tables/contacts.ts'

/** Whether contacts still keep their one address themselves. */
export function needsContactEmailsMigration(db: Connection): boolean {
  return hasColumn(db, 'contacts', 'email')
}

/**
 * Moves the address of every contact into `contact_emails` and gives `contacts` its present shape. An address that
 * belongs to another contact already stays there.
 */
export async function runContactEmailsMigration(db: Connection, onProgress: OnProgress): Promise<void> {
  migrationLog.info('Migrating contacts → contact_emails…')
  onProgress(0, 0, 'copyingContactEmails')
  await nextPaint()
  // The triggers of the search index follow each address; the new table then takes over its rows as they are.
  const { changes } = db
    .prepare(`
      INSERT OR IGNORE INTO contact_emails (contact_id, email, is_primary, type)
      SELECT id, lower(email), 1, 'other' FROM contacts
      WHERE email <> '' AND NOT EXISTS (
        SELECT 1 FROM contact_emails AS known WHERE known.contact_id = contacts.id AND known.is_primary = 1
      )
      ORDER BY id
    `)
    .run()
  migrationLog.info(`Copied ${changes} primary emails into contact_emails`)

  onProgress(0, 0, 'rebuildingContactsTable')
  await nextPaint()
  rebuildTable(db, () => replaceContacts(db), { legacyAlterTable: true })

  onProgress(0, 0, 'rebuildingContactIndexes')
  await nextPaint()
  createContactIndexes(db)
  migrationLog.info('contact_emails migration complete')
}

function replaceContacts(db: Connection): void {
  const triggers = takeTriggers(db, ['contacts'])
  db.exec('ALTER TABLE contacts RENAME TO contacts_old')
  createContacts(db)
  const columns = sharedColumns(db, 'contacts', 'contacts_old')
  db.exec(`
    INSERT INTO contacts (${columns}) SELECT ${columns} FROM contacts_old;
    DROP TABLE contacts_old;
  `)
  for (const sql of triggers) db.exec(sql)
}
