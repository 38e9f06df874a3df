import { tableExists } from '#main/database/schemaProbes.ts'
import { db } from '#main/database/sqliteDatabase.ts'

/**
 * After a start that could not finish an upgrade, `mails` is only half filled. No clean-up may take a mail that is missing
 * there for a deleted one.
 */
export function areMailsMissing(): boolean {
  return tableExists(db, 'mails_old')
}
