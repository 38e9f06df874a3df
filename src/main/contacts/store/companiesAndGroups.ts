import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { sortByText } from '#main/foundation/collation.ts'
import { foldCase } from '#main/foundation/foldCase.ts'
import { getLocale } from '#main/i18n/mainI18n.ts'
import type { Company, ContactGroup, NamedEntry } from '../channels.ts'
import { trimOrNull } from '../shared/contactInput.ts'
import { IS_LIVE_SQL } from './contactSql.ts'

type Reference = { id: number | null; name: string | null }

const NONE: Reference = { id: null, name: null }

/**
 * Companies and groups follow the same rules. A contact holds the id and, in `column`, a copy of
 * the name, so that lists sort and search without a join; every change here keeps the copies.
 */
function namedList<Entry extends NamedEntry>(
  table: string,
  column: string,
  details: (keyof Entry & string)[],
) {
  const WITH_USAGE = `
    SELECT t.*, (SELECT count(*) FROM contacts c WHERE c.${column}_id = t.id AND ${IS_LIVE_SQL}) AS usage_count
    FROM ${table} t`
  // SQLite folds ASCII by itself, through an index; only the other names go through `zv_lower`.
  const BY_NAME = `
    SELECT id, name FROM ${table} WHERE id != @exceptId AND id IN (
      SELECT id FROM ${table} WHERE name = @folded COLLATE NOCASE
      UNION ALL SELECT id FROM ${table} WHERE length(name) < octet_length(name) AND zv_lower(name) = @folded)
    ORDER BY id LIMIT 1`
  const columns = ['name', ...details] as const

  const withUsage = (id: number | null) => prepared<Entry>(db, `${WITH_USAGE} WHERE t.id = ?`).get(id) ?? null
  const findByName = (name: string, exceptId = 0) =>
    prepared<Reference>(db, BY_NAME).get({ folded: foldCase(name), exceptId })
  const valuesOf = (entry: Partial<Entry>) => columns.map(name => trimOrNull(entry[name]))

  function findOrInsert(name: string, entry: Partial<Entry> = {}): Reference {
    const sql = `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')}) RETURNING id, name`
    // The exact name is found through the index: an import asks once for every row.
    return (
      prepared<Reference>(db, `SELECT id, name FROM ${table} WHERE name = ?`).get(name) ??
      findByName(name) ??
      prepared<Reference>(db, sql).get(valuesOf({ ...entry, name }))!
    )
  }

  return {
    list: () =>
      sortByText(prepared<Entry>(db, `${WITH_USAGE} ORDER BY t.id`).all(), ({ name }) => name, getLocale()),

    create(entry: Partial<Entry>): Entry | null {
      const name = trimOrNull(entry.name)
      return name ? withUsage(findOrInsert(name, entry).id) : null
    },

    /** Null when another one has the name. A detail that is left out is cleared. */
    update(entry: Partial<Entry>): Entry | null {
      const id = Number(entry.id)
      const name = trimOrNull(entry.name)
      if (!(id > 0) || !name || findByName(name, id)) return null
      db.transaction(() => {
        const assignments = columns.map(name => `${name} = ?`)
        db.prepare(`UPDATE ${table} SET ${assignments}, updated_at = CURRENT_TIMESTAMP WHERE id = ?`).run(
          valuesOf(entry),
          id,
        )
        db.prepare(`UPDATE contacts SET ${column} = ? WHERE ${column}_id = ?`).run(name, id)
      })()
      return withUsage(id)
    },

    remove: (id: number): boolean =>
      db.transaction(() => {
        db.prepare(`UPDATE contacts SET ${column} = NULL, ${column}_id = NULL WHERE ${column}_id = ?`).run(id)
        return db.prepare(`DELETE FROM ${table} WHERE id = ?`).run(id).changes > 0
      })(),

    /** What a contact is to refer to. An id of null means none; an unknown name is added to the list. */
    ensureReference(id: number | null | undefined, typedName: unknown): Reference {
      if (id === null) return NONE
      const known = id && prepared<Reference>(db, `SELECT id, name FROM ${table} WHERE id = ?`).get(id)
      const name = trimOrNull(typedName)
      return known || (name ? findOrInsert(name) : NONE)
    },
  }
}

export const companies = namedList<Company>('companies', 'company', ['website', 'notes'])
export const contactGroups = namedList<ContactGroup>('contact_groups', 'contact_group', ['description'])
