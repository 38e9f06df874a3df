import { LRUCache } from './LRUCache.ts'

/**
 * The order of every list the user reads: the collation of the app's language,
 * numbers compared by value. SQLite would sort by bytes and put "Ölmann" after
 * "Zander", so no text column is ordered for display in SQL.
 */

const COLLATOR_OPTIONS = { numeric: true } as const
/** Locale tags are the app's languages; the bound only guards against a caller that passes anything else. */
const collators = new LRUCache<string, Intl.Collator>(64)

/** English when the tag is missing, malformed or unknown. Costly: lists take `textCollator`. */
function makeTextCollator(locale?: string | null): Intl.Collator {
  try {
    return new Intl.Collator([locale || 'en', 'en'], COLLATOR_OPTIONS)
  } catch {
    return new Intl.Collator('en', COLLATOR_OPTIONS)
  }
}

/** One collator for each locale tag, kept. */
export function textCollator(locale?: string | null): Intl.Collator {
  const tag = locale || 'en'
  let collator = collators.get(tag)
  if (!collator) {
    collator = makeTextCollator(tag)
    collators.set(tag, collator)
  }
  return collator
}

/** For sorts with several keys. Texts are compared trimmed; an empty one sorts after every other. */
export function compareText(a: unknown, b: unknown, collator: Intl.Collator): number {
  const left = trimmedText(a)
  const right = trimmedText(b)
  if (left === '' || right === '') return Number(left === '') - Number(right === '')
  return collator.compare(left, right)
}

/** An id and the text it sorts by. */
export type KeyedRow = [id: number, text: string | null]

/**
 * Sorts in place and leaves the trimmed text (null when empty) in each row.
 * Empty texts come last and equal texts by ascending id in both directions, so
 * a page boundary between equal texts neither repeats nor loses a row.
 */
function sortKeyedRows(rows: KeyedRow[], collator: Intl.Collator, desc: boolean): KeyedRow[] {
  for (const row of rows) row[1] = trimmedText(row[1]) || null
  const { compare } = collator
  const direction = desc ? -1 : 1
  return rows.sort((a, b) => {
    const left = a[1]
    const right = b[1]
    if (left === null || right === null) return Number(left === null) - Number(right === null) || a[0] - b[0]
    return compare(left, right) * direction || a[0] - b[0]
  })
}

/** A new list in the order of `sortKeyedRows`; items with equal texts keep their order. */
export function sortByText<T>(
  items: readonly T[],
  textOf: (item: T) => unknown,
  locale?: string | null,
): T[] {
  const rows = items.map((item, position): KeyedRow => [position, trimmedText(textOf(item))])
  return sortKeyedRows(rows, textCollator(locale), false).map(([position]) => items[position] as T)
}

export interface CollatedPageRequest {
  /** Yields the id and the text of every row of the list, in this order. */
  keySql: string
  params: readonly unknown[]
  locale?: string | null
  desc: boolean
  offset: number
  limit: number
  /** Yields the full rows, with their `id`, whose id is in the JSON list bound as its only parameter. */
  rowSql: string
}

interface PageStatement {
  raw(toggle: boolean): unknown
  all(...params: unknown[]): unknown[]
}

/** Turns SQL into a statement of the caller's connection. */
export type RowSource = (sql: string) => PageStatement

/**
 * One page of a list, cut from the collated order. Reads two columns of every
 * row and the full rows of the page alone, and blocks while it sorts: it runs in
 * a database worker. `orderOf` may answer with the ids of an earlier sort.
 */
export function runCollatedPage(
  prepare: RowSource,
  collator: Intl.Collator,
  request: CollatedPageRequest,
  orderOf: (sort: () => number[]) => number[] = sort => sort(),
): Record<string, unknown>[] {
  const ids = orderOf(() =>
    sortKeyedRows(readKeys(prepare(request.keySql), request.params), collator, request.desc).map(
      ([id]) => id,
    ),
  )
  return readRowsInOrder(prepare, request.rowSql, ids.slice(request.offset, request.offset + request.limit))
}

/** The full rows of these ids, in this order; `rowSql` as in `CollatedPageRequest`. */
export function readRowsInOrder(
  prepare: RowSource,
  rowSql: string,
  ids: readonly number[],
): Record<string, unknown>[] {
  if (ids.length === 0) return []
  const positions = new Map(ids.map((id, position) => [id, position]))
  const positionOf = (row: Record<string, unknown>) => positions.get(row.id as number) ?? 0
  const rows = prepare(rowSql).all(JSON.stringify(ids)) as Record<string, unknown>[]
  return rows.sort((a, b) => positionOf(a) - positionOf(b))
}

/** Workers share cached statements, so the list form must not outlast the read. */
function readKeys(statement: PageStatement, params: readonly unknown[]): KeyedRow[] {
  statement.raw(true)
  try {
    return statement.all(...params) as KeyedRow[]
  } finally {
    statement.raw(false)
  }
}

function trimmedText(value: unknown): string {
  return String(value ?? '').trim()
}
