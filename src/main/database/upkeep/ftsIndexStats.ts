import type { Connection } from '../connection.ts'

// An FTS5 index keeps account of itself in two rows of its `_data` table. Reading them takes microseconds, while
// counting its pages would read them all.

const AVERAGES_ROW = 1
const STRUCTURE_ROW = 10
const FTS5_DEFAULT_PAGE_SIZE = 4050
/** Behind the cookie of a structure record in the second version, whose segments have three more fields. */
const SECOND_VERSION = 'ff000001'

export interface FtsIndexStats {
  leafPages: number
  pageSize: number
  segments: number
  tokens: number
}

/** How large the index is and how much it describes. Null without an index, and when it cannot be read. */
export function readFtsIndexStats(db: Connection, ftsTableName: string): FtsIndexStats | null {
  if (!/^\w+$/.test(ftsTableName)) throw new Error(`Invalid FTS table name: ${ftsTableName}`)
  try {
    const blocks = db.prepare(`SELECT block FROM ${ftsTableName}_data WHERE id = ?`).pluck()
    const [structure, averages] = [STRUCTURE_ROW, AVERAGES_ROW].map(id => blocks.get(id) as Buffer)
    const pageSize = Number(
      db.prepare(`SELECT v FROM ${ftsTableName}_config WHERE k = 'pgsz'`).pluck().get() ?? 0,
    )
    const { segments, leafPages } = decodeFtsStructure(structure!)
    const { tokens } = decodeFtsAverages(averages!)
    return { segments, leafPages, tokens, pageSize: pageSize > 0 ? pageSize : FTS5_DEFAULT_PAGE_SIZE }
  } catch {
    return null
  }
}

function decodeFtsStructure(block: Buffer): { levels: number; segments: number; leafPages: number } {
  const isSecondVersion = block.toString('hex', 4, 8) === SECOND_VERSION
  const next = varintsFrom(block, isSecondVersion ? 8 : 4)
  const [levels, segments] = [next(), next()]
  next() // writes so far
  let leafPages = 0
  for (let level = 0; level < levels; level++) {
    next() // segments that are being merged
    for (let rest = next(); rest > 0; rest--) {
      next() // id
      const first = next()
      leafPages += next() - first + 1
      for (let skipped = 0; isSecondVersion && skipped < 3; skipped++) next()
    }
  }
  return { levels, segments, leafPages }
}

/** The number of rows, then the tokens of each column. */
function decodeFtsAverages(block: Buffer): { rows: number; tokens: number } {
  const values: number[] = []
  for (let position = 0; position < block.length; ) {
    const [value, end] = readVarint(block, position)
    values.push(value)
    position = end
  }
  const [rows = 0, ...tokens] = values
  return { rows, tokens: tokens.reduce((sum, count) => sum + count, 0) }
}

function varintsFrom(block: Buffer, start: number): () => number {
  let position = start
  return () => {
    const [value, end] = readVarint(block, position)
    position = end
    return value
  }
}

/** An integer as SQLite writes it, and the position behind it: seven bits in a byte, the ninth counts whole. */
function readVarint(block: Buffer, start: number): [value: number, end: number] {
  let value = 0
  for (let position = start; ; position++) {
    const byte = block[position]
    if (byte === undefined) throw new Error('FTS5 record ends inside a varint')
    if (position === start + 8) return [value * 256 + byte, position + 1]
    value = value * 128 + (byte & 0x7f)
    if (byte < 0x80) return [value, position + 1]
  }
}
