/**
 * JSON columns of database rows. Rows of the main connection arrive shaped:
 * JSON text is a list or record already, and `flags` a set. Rows of the worker
 * pool arrive as stored. `parseRow` gives both the same shape; the readers below
 * take one column in either form and hand out a copy that is the caller's own.
 */

export type Row = Record<string, unknown>

/**
 * What people wrote, and names given elsewhere. A mail with the subject "[1]" or
 * a folder named "[2024]" keeps its text, although that happens to be JSON.
 */
const PLAIN_TEXT_COLUMN =
  /(?:^|_)(?:subject|body|preview|snippet|text|html|notes?|name|filename|path|label|title|description|summary|company|group|keyword|value|tag|reason|error|uid)$/

/** Shapes a raw row in place and returns it. */
function parseDbJsonColumns<R extends object>(row: R): R {
  const columns = row as Row
  for (const column of Object.keys(columns)) {
    const value = columns[column]
    if (typeof value !== 'string' || !/^[[{]/.test(value) || PLAIN_TEXT_COLUMN.test(column)) continue
    const parsed = parsedJson(value)
    if (parsed === undefined) continue
    columns[column] = column === 'flags' && Array.isArray(parsed) ? new Set(parsed) : parsed
  }
  return row
}

/** `parseDbJsonColumns` for an answer of the worker pool, which may be no row at all. */
export function parseRow<R>(row: R): R {
  // A plucked column or a raw row has no names to go by.
  const isRecord = typeof row === 'object' && row !== null && !Array.isArray(row) && !ArrayBuffer.isView(row)
  return isRecord ? parseDbJsonColumns(row) : row
}

export function parseRows<R>(rows: readonly R[]): R[] {
  return rows.map(row => parseRow(row))
}

/** A JSON list column; empty for anything that holds no list. */
export function parseRowJsonArray<T = unknown>(value: unknown): T[] {
  if (Array.isArray(value) || value instanceof Set) return [...value]
  const parsed = typeof value === 'string' ? parsedJson(value) : undefined
  return Array.isArray(parsed) ? parsed : []
}

/** The `flags` column. Nothing is normalised: write paths store the result back. */
export function parseRowFlagsSet(value: unknown): Set<string> {
  return new Set(parseRowJsonArray(value).map(String))
}

export function parseRowFlagsArray(value: unknown): string[] {
  return [...parseRowFlagsSet(value)]
}

/** A JSON record column; empty for anything else, lists included. */
export function parseRowJsonObject(value: unknown): Row {
  const record = typeof value === 'string' ? parsedJson(value) : value
  if (typeof record !== 'object' || record === null || Array.isArray(record) || record instanceof Set)
    return {}
  return { ...record }
}

/** What a JSON text holds; undefined for any other text. */
export function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
