import type { Connection } from '#main/database/connection.ts'
import { changesOf, hasColumn, rebuildTable, tableExists, takeTriggers } from '#main/database/schemaProbes.ts'
import { type MigrationLog, migrationLog } from '#main/schema/migrationLog.ts'
import { nextPaint, type OnProgress } from '#main/schema/migrations/progress.ts'
import { sharedColumns } from '#main/schema/sharedColumns.ts'
import { createContactIndexes, createContacts } from '#main/schema/tables/contacts.ts'

/** Whether contacts still keep their one address themselves, or an interrupted move left their old table behind. */
export function needsContactEmailsMigration(db: Connection): boolean {
  try {
    return hasColumn(db, 'contacts', 'email') || tableExists(db, 'contacts_old')
  } catch {
    return false
  }
}

/**
 * Moves the address of every contact into `contact_emails` and gives `contacts` its present shape. An address that
 * belongs to another contact already stays there.
 */
export async function runContactEmailsMigration(
  db: Connection,
  onProgress: OnProgress,
  log: MigrationLog = migrationLog,
): Promise<void> {
  log.info?.('Migrating contacts → contact_emails…')
  onProgress(0, 0, 'copyingContactEmails')
  await nextPaint()
  // The triggers of the search index follow each address; the new table then takes over its rows as they are.
  if (hasColumn(db, 'contacts', 'email')) copyAddresses(db, 'contacts', log)

  onProgress(0, 0, 'rebuildingContactsTable')
  await nextPaint()
  rebuildTable(db, () => replaceContacts(db, log), { legacyAlterTable: true })

  onProgress(0, 0, 'rebuildingContactIndexes')
  await nextPaint()
  createContactIndexes(db)
  log.info?.('contact_emails migration complete')
}

function replaceContacts(db: Connection, log: MigrationLog): void {
  const isLeftBehind = tableExists(db, 'contacts_old')
  // Left by an interrupted run of an earlier version, the old table stands beside one of the present shape, which
  // the search index knows; its rows are new to the index.
  const triggers = isLeftBehind ? [] : takeTriggers(db, ['contacts'])
  if (!isLeftBehind) db.exec('ALTER TABLE contacts RENAME TO contacts_old')
  createContacts(db)
  const columns = sharedColumns(db, 'contacts', 'contacts_old')
  db.exec(`INSERT OR IGNORE INTO contacts (${columns}) SELECT ${columns} FROM contacts_old`)
  if (isLeftBehind && hasColumn(db, 'contacts_old', 'email')) copyAddresses(db, 'contacts_old', log)
  db.exec('DROP TABLE contacts_old')
  for (const sql of triggers) db.exec(sql)
}

function copyAddresses(db: Connection, source: 'contacts' | 'contacts_old', log: MigrationLog): void {
  const copy = db.prepare(`
    INSERT OR IGNORE INTO contact_emails (contact_id, email, is_primary, type)
    SELECT id, lower(email), 1, 'other' FROM ${source}
    WHERE email <> '' AND NOT EXISTS (
      SELECT 1 FROM contact_emails AS known WHERE known.contact_id = ${source}.id AND known.is_primary = 1
    )
    ORDER BY id
  `)
  log.info?.(`Copied ${changesOf(copy.run())} primary emails into contact_emails`)
}
