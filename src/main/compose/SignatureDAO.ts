import { db } from '#main/database/sqliteDatabase.ts'
import { sortByText } from '#main/foundation/collation.ts'
import { Signature } from '#main/foundation/Signature.ts'
import { getLocale } from '#main/i18n/mainI18n.ts'

const ALL_SIGNATURES = 'SELECT id, name, content_html FROM signatures ORDER BY id'

/** Every signature, in the order in which lists show them. */
export function findAll(): Signature[] {
  const rows = db.prepare<[], object>(ALL_SIGNATURES).all()
  const signatures = rows.map(row => Signature.fromDbRow(row))
  return sortByText(signatures, signature => signature.name, getLocale())
}
