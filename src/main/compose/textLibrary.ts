/*
 * Builds the reads and writes for two tables of like shape, and holds no rows itself. The kind
 * picks the table, and the caller's `fromRow` turns each row that is read or returned into its
 * type. Inserts, updates and the favourite toggle share one helper, which runs a RETURNING
 * statement, so that callers get the row as stored.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { compareText, textCollator } from '#main/foundation/collation.ts'
import { getLocale } from '#main/i18n/mainI18n.ts'

/** What snippets and templates have in common: named HTML with favourites and an order of the user's. */

interface LibraryText {
  id?: number
  name: string
  content_html: string
  order_number: number
  is_favorite: boolean
}

export function textLibrary<T extends LibraryText>(
  kind: 'snippet' | 'template',
  fromRow: (row: object) => T,
) {
  const table = `${kind}s`
  const one = (sql: string, values: object) => {
    // `now` is bound for every statement, as each one that comes through here sets `updated_at`.
    const row = db.prepare<object, object>(sql).get({ ...values, now: Date.now() })
    return row ? fromRow(row) : null
  }
  return {
    /** Favourites first, then in the user's order, then by name. */
    findAll(): T[] {
      // The sort is stable, so texts equal in all three respects keep the query's order by id.
      const collator = textCollator(getLocale())
      return db
        .prepare<[], object>(`SELECT * FROM ${table} ORDER BY id`)
        .all()
        .map(fromRow)
        .sort(
          (a, b) =>
            Number(b.is_favorite) - Number(a.is_favorite) ||
            a.order_number - b.order_number ||
            compareText(a.name, b.name, collator),
        )
    },

    /** A new one goes last. `ownColumns` are those that only this kind has. Throws for an id without a row. */
    upsert(text: Pick<T, 'name'> & Partial<T>, ownColumns: Record<string, string | null> = {}): T {
      const content = { name: text.name, content_html: text.content_html ?? null, ...ownColumns }
      // The keys become SQL text and only the values are bound, so `ownColumns` must have real
      // column names as keys. An array in a template string joins with commas:
      // "name,content_html".
      const columns = Object.keys(content)
      // A missing id or 0 inserts, with order 0 in an empty table and 5 after a highest of 4. An
      // update does not take `is_favorite` from `text`.
      const stored = text.id
        ? one(
            `UPDATE ${table} SET ${columns.map(column => `${column} = @${column}`)}, order_number = @order, updated_at = @now
             WHERE id = @id RETURNING *`,
            { ...content, id: text.id, order: text.order_number ?? null },
          )
        : one(
            `INSERT INTO ${table} (${columns}, is_favorite, order_number, created_at, updated_at)
             VALUES (${columns.map(column => `@${column}`)}, @favorite,
               (SELECT COALESCE(MAX(order_number), -1) + 1 FROM ${table}), @now, @now)
             RETURNING *`,
            { ...content, favorite: text.is_favorite ? 1 : 0 },
          )
      // Only an update can get here, when its WHERE matches no row.
      if (!stored) throw new Error(`There is no ${kind} ${text.id}`)
      return stored
    },

    toggleFavorite(id: number): T | null {
      // `IS NOT` yields 1 for NULL as well as for 0, where `!=` would leave NULL as it is.
      const toggle = `UPDATE ${table} SET is_favorite = is_favorite IS NOT 1, updated_at = @now WHERE id = @id RETURNING *`
      return one(toggle, { id })
    },

    remove(id: number): boolean {
      return db.prepare(`DELETE FROM ${table} WHERE id = ?`).run(id).changes > 0
    },

    removeAll(): { deleted: number } {
      const deleted = db.prepare(`DELETE FROM ${table}`).run().changes
      console.log(`[${table}:delete-all] deleted ${deleted} ${kind}(s)`)
      return { deleted }
    },
  }
}
