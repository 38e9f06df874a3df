/*
 * Reads and writes the rows that saved searches and smart folders share, with a ViewKind telling
 * the two apart. Rows and page input alike go through the kind's sanitize, so callers get a clean
 * record in both directions. On the way to the table, columnsOf turns such a record into column
 * values and puts the criteria into one JSON text. Statements that alter views run through change,
 * which tells the windows if a row was affected; storing counts goes past it.
 */
import { randomUUID } from 'node:crypto'
import { db } from '#main/database/sqliteDatabase.ts'
import { parseRowJsonObject, type Row } from '#main/foundation/rowShaping.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { SavedView } from './channels.ts'

/** The rows of `saved_searches`. Every statement names its kind, so that neither touches a row of the other. */

export interface ViewKind<View extends SavedView> {
  type: 'saved_search' | 'smart_folder'
  /** Makes a clean record of a row or of whatever a page sent. */
  sanitize(input: object): View
  /** The fields of its own that have a column. */
  ownColumns: (keyof View & string)[]
}

const OF_KIND = `ifnull(folder_type, 'saved_search') = @type`
/**
 * Written on insert and on update alike. The id, folder_type and created_at are missing here
 * because only createView sets them, so an update can't alter them.
 */
const COMMON_COLUMNS = [
  'name',
  'icon',
  'color_hex',
  'order_number',
  'mail_account_id',
  'cached_count',
  'updated_at',
] as const

/**
 * Zero stays zero, and only null and undefined count as not given.
 */
export const numberIfGiven = (value: unknown): number | undefined =>
  value == null ? undefined : Number(value)

export function sanitizeView(input: Row, defaultName: string): Omit<SavedView, 'criteria'> {
  // A missing time and one that is no finite number both become the present.
  const timeOf = (value: unknown) => (Number.isFinite(numberIfGiven(value)) ? Number(value) : Date.now())
  return {
    id: String(input.id || randomUUID()),
    name: String(input.name || defaultName),
    icon: input.icon ? String(input.icon) : undefined,
    color_hex: input.color_hex ? String(input.color_hex) : undefined,
    order_number: Number(input.order_number ?? 0),
    mail_account_id: numberIfGiven(input.mail_account_id),
    cached_count: numberIfGiven(input.cached_count),
    created_at: timeOf(input.created_at ?? input.createdAt),
    updated_at: timeOf(input.updated_at ?? input.updatedAt),
  }
}

/** Empty where the stored text is damaged. */
export function rawCriteriaOf({ criteria, criteria_json }: Row): Row {
  // An object from a page wins over the stored JSON, so a record that carries both is saved with
  // its edited criteria.
  return parseRowJsonObject(criteria && typeof criteria === 'object' ? criteria : criteria_json)
}

export function listViews<View extends SavedView>({ type, sanitize }: ViewKind<View>): View[] {
  const sql = `SELECT * FROM saved_searches WHERE ${OF_KIND} ORDER BY order_number, created_at`
  return db.prepare<object, Row>(sql).all({ type }).map(sanitize)
}

export function getView<View extends SavedView>({ type, sanitize }: ViewKind<View>, id: string): View | null {
  const sql = `SELECT * FROM saved_searches WHERE id = @id AND ${OF_KIND}`
  const row = db.prepare<object, Row>(sql).get({ id, type })
  return row ? sanitize(row) : null
}

/** It goes to the end of the order. */
export function createView<View extends SavedView>(kind: ViewKind<View>, input: object): View {
  const now = Date.now()
  // A smart folder is numbered after the other smart folders, a saved search after every row of
  // the table. With saved searches at 0 and 1 and a smart folder at 4, the next of either kind
  // gets 5.
  const among = kind.type === 'smart_folder' ? OF_KIND : '1'
  const order_number = db
    .prepare(`SELECT ifnull(max(order_number) + 1, 0) FROM saved_searches WHERE ${among}`)
    .pluck()
    .get({ type: kind.type })
  // These three come after the input, so a page can't choose the position or the times of a new
  // view.
  const view = kind.sanitize({ ...input, order_number, created_at: now, updated_at: now })
  const row = { ...columnsOf(kind, view), id: view.id, folder_type: kind.type, created_at: now }
  const names = Object.keys(row)
  // Both arrays are joined with commas by the template. The names come from the row's keys, never
  // from its values.
  change(`INSERT INTO saved_searches (${names}) VALUES (${names.map(name => `@${name}`)})`, row)
  return view
}

export function updateView<View extends SavedView>(kind: ViewKind<View>, input: object): View {
  // A field that the input lacks is reset to its default, not kept as stored.
  const view = kind.sanitize({ ...input, updated_at: Date.now() })
  const row = columnsOf(kind, view)
  const assignments = Object.keys(row).map(name => `${name} = @${name}`)
  change(`UPDATE saved_searches SET ${assignments} WHERE id = @id AND ${OF_KIND}`, {
    ...row,
    id: view.id,
    type: kind.type,
  })
  return view
}

/** Views that the list does not name keep their numbers. */
export function reorderViews<View extends SavedView>({ type }: ViewKind<View>, ids: string[]): boolean {
  if (!Array.isArray(ids) || ids.length === 0) return false
  // The key of json_each is the position in the array: the ids b, a give b the number 0 and a the
  // number 1.
  const sql = `UPDATE saved_searches SET order_number = place.key FROM json_each(@ids) place
    WHERE saved_searches.id = place.value AND ${OF_KIND}`
  change(sql, { ids: JSON.stringify(ids), type })
  return true
}

export function deleteView<View extends SavedView>({ type }: ViewKind<View>, id: string): boolean {
  const sql = `DELETE FROM saved_searches WHERE id = @id AND ${OF_KIND}`
  return change(sql, { id: String(id ?? ''), type }) > 0
}

export function deleteAllViews<View extends SavedView>({ type }: ViewKind<View>): { deleted: number } {
  const deleted = change(`DELETE FROM saved_searches WHERE ${OF_KIND}`, { type })
  console.log(`[saved-searches] deleted ${deleted} of the kind ${type}`)
  return { deleted }
}

/** Tells no window: it was a window that asked for the counts. */
export function storeCounts<View extends SavedView>(
  { type }: ViewKind<View>,
  id: string,
  counts: { cached_count: number; cached_unread_count?: number; last_refreshed_at?: number },
): boolean {
  // The keys become column names in the SQL, so callers must choose them and not take them from a
  // page.
  const assignments = Object.keys(counts).map(column => `${column} = @${column}`)
  const sql = `UPDATE saved_searches SET ${assignments} WHERE id = @id AND ${OF_KIND}`
  return db.prepare(sql).run({ ...counts, id, type }).changes > 0
}

function columnsOf<View extends SavedView>({ ownColumns }: ViewKind<View>, view: View): Row {
  // The database driver can't bind booleans, so they are stored as 0 and 1. An absent field
  // becomes NULL, which clears the column on an update.
  const stored = (value: unknown) => (typeof value === 'boolean' ? Number(value) : (value ?? null))
  return {
    ...Object.fromEntries([...COMMON_COLUMNS, ...ownColumns].map(name => [name, stored(view[name])])),
    criteria_json: JSON.stringify(view.criteria),
  }
}

function change(sql: string, params: object): number {
  const { changes } = db.prepare(sql).run(params)
  if (changes > 0) broadcast('saved-searches:changed')
  return changes
}
