import { db } from '#main/database/sqliteDatabase.ts'
import { existingIndexes } from '#main/schema/tables/mailIndexes.ts'

/** The hint for an index of `mails`; empty while a start could not create it, which costs only speed. */
export function indexHint(name: string): string {
  return existingIndexes(db, [name]).length > 0 ? `INDEXED BY ${name}` : ''
}
