/**
 * JSON columns of database rows. Rows of the main connection arrive shaped:
 * such a column is a list or record already, and `flags` a set. Rows of the worker
 * pool arrive as stored. `parseRow` gives both the same shape; the readers below
 * take one column in either form and hand out a copy that is the caller's own.
 */

export type Row = Record<string, unknown>

/**
 * The columns that hold JSON, stored or built by a query; a name ending in `_json` declares itself. Every other
 * text stays as it is: a Message-ID may read `[1]`, and a pattern `{}`.
 */
const JSON_COLUMNS = new Set(
  `flags permanent_flags parents mb_flags mb_permanent_flags mb_parents pending_body_uids
  mail_to mail_from mail_sender mail_cc mail_bcc mail_replyto mail_references draft_crypto_choice tags attachments
  to_addresses cc_addresses bcc_addresses reply_to tracked_recipients validation_warnings checks_run
  data payload fingerprint top_largest`.split(/\s+/),
)

/** Shapes a raw row in place and returns it. */
function parseDbJsonColumns<R extends object>(row: R): R {
  const columns = row as Row
  for (const column of Object.keys(columns)) {
    const value = columns[column]
    if (typeof value !== 'string' || !(JSON_COLUMNS.has(column) || column.endsWith('_json'))) continue
    const parsed = parsedJson(value)
    if (typeof parsed !== 'object' || parsed === null) continue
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
