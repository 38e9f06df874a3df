/*
 * Reads an LDIF address book as a stream of rows. Folded lines are joined first, then each is
 * split into attribute and value and put into the entry being built. A blank line or the next dn
 * line hands that entry out.
 */
import type { SourceRow } from '../channels.ts'
import { emptyRow, type FileFacts, fillFirstEmpty, linesOf } from './contactFile.ts'

const LDIF_COLUMNS = [
  'cn',
  'displayname',
  'givenname',
  'sn',
  'mail',
  'mozillasecondemail',
  'o',
  'telephonenumber',
  'mobile',
  'homephone',
]

/** The attributes that fill other columns than the one of their name. */
const ALIASES = new Map([
  ['mail', ['mail', 'mozillasecondemail']],
  ['organization', ['o']],
  ['organizationname', ['o']],
  ['mobiletelephonenumber', ['mobile']],
])

/** The content records of RFC 2849. */
export async function* readLdifEntries(filePath: string, facts: FileFacts): AsyncGenerator<SourceRow> {
  facts.headers = [...LDIF_COLUMNS]
  let entry: SourceRow | null = null
  let hasEntries = false
  for await (const line of unfoldedLinesOf(filePath)) {
    if (entry && (line.trim() === '' || /^dn::?\s/i.test(line))) {
      yield entry
      entry = null
    }
    // A second colon marks Base64: "cn:: QWRh" gives the name "cn" and the value "Ada". Comments
    // and lines without a colon give an empty name.
    const [, name = '', isBase64, rest = ''] = /^([^#:][^:]*):(:?)(.*)$/s.exec(line) ?? []
    const attribute = name.trim().toLowerCase()
    // A leading version line is no entry, so a file with nothing else still throws.
    if (!attribute || (attribute === 'version' && !hasEntries)) continue
    hasEntries = true
    entry ??= emptyRow(LDIF_COLUMNS)
    const columns = ALIASES.get(attribute) ?? LDIF_COLUMNS.filter(column => column === attribute)
    fillFirstEmpty(entry, columns, (isBase64 ? Buffer.from(rest, 'base64').toString() : rest).trim())
  }
  if (entry) yield entry
  if (!hasEntries) throw new Error('No LDIF entries found in file')
}

async function* unfoldedLinesOf(filePath: string): AsyncGenerator<string> {
  let held = ''
  for await (const line of linesOf(filePath)) {
    if (line.startsWith(' ')) held += line.slice(1)
    else {
      yield held
      held = line.replace(/^\uFEFF/, '')
    }
  }
  // A line is held until the next shows that it is complete, so the last one goes out here.
  yield held
}
