import Papa from 'papaparse'
import type { SourceRow } from '../channels.ts'
import { type FileFacts, textOf } from './contactFile.ts'

const DELIMITERS = [',', ';', '\t', '|']
/** A quote that is never closed makes the rest of the file one record. */
const MAX_RECORD_LENGTH = 4_000_000
/** Each row gets a field for each of them. */
const MAX_COLUMNS = 500
/** Above the table: a note by LinkedIn, or the delimiter, for Excel. */
const PREFACE = /^(Notes:\s*"(?:[^"]|"")*"\s*|"?sep=.?"?\n)/i

export async function* readCsvRows(filePath: string, facts: FileFacts): AsyncGenerator<SourceRow> {
  for await (const record of recordsOf(filePath)) {
    const fields = record.map(field => field.trim())
    if (!fields.some(Boolean)) continue
    if (facts.headers.length === 0) facts.headers = fields.slice(0, MAX_COLUMNS)
    else yield rowOf(facts.headers, fields)
  }
  if (facts.headers.length === 0) throw new Error('CSV file has no header row')
}

/** Of columns with one name the last that holds something counts. */
function rowOf(headers: string[], fields: string[]): SourceRow {
  const named = headers.flatMap((name, at) => (name ? [[name, fields[at] ?? ''] as const] : []))
  return Object.fromEntries([...named, ...named.filter(([, value]) => value)])
}

/** The last record of each chunk may be cut off, so it is parsed again with the next. */
async function* recordsOf(filePath: string): AsyncGenerator<string[]> {
  let delimiter: string | undefined
  let rest = ''
  for await (const chunk of textOf(filePath)) {
    const text = (rest + chunk)
      .replace(/^\uFEFF+/, '')
      .replace(/\r\n|\r(?!$)/g, '\n')
      .replace(PREFACE, '')
    delimiter ??= detectDelimiter(text)
    const records = parse(text, delimiter)
    records.pop()
    rest = text.slice(records.at(-1)?.end)
    if (rest.length > MAX_RECORD_LENGTH) throw new Error('CSV parse error: a quoted field never ends')
    for (const { fields } of records) yield fields
  }
  for (const { fields } of parse(rest.trimEnd(), delimiter)) yield fields
}

function parse(text: string, delimiter: string | undefined) {
  const records: { fields: string[]; end: number }[] = []
  Papa.parse<string[]>(text, {
    delimiter,
    newline: '\n',
    step: ({ data, meta }) => void records.push({ fields: data, end: meta.cursor }),
  })
  return records
}

/** The one that the header row holds most often outside of quotes. */
function detectDelimiter(text: string): string {
  const header = /^.*[^\s,;|].*$/m.exec(text.replace(/"[^"]*"/g, 'x'))?.[0] ?? ''
  return DELIMITERS.reduce((best, other) =>
    header.split(other).length > header.split(best).length ? other : best,
  )
}
