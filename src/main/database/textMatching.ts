/**
 * WHERE fragments that find the user's text literally and in any letter case, also
 * beyond ASCII. LIKE would read % and _ as wildcards, and SQLite's own functions
 * fold A to Z only. The caller binds its text, unchanged unless a matcher says
 * otherwise, under the named parameter that it passed.
 */

export const RECIPIENT_COLUMNS = ['m.mail_to', 'm.mail_cc', 'm.mail_bcc']
export const ADDRESS_LIST_COLUMNS = ['m.mail_from', ...RECIPIENT_COLUMNS, 'm.mail_replyto']

/** The folded name or address of some entry contains the text. */
export function addressListContainsSql(column: string, valueRef: string): string {
  return someEntry(column, valueRef, text => containsFolded(text, valueRef), ['name', 'address'])
}

/** As above, without the names. */
export function addressListAddressContainsSql(column: string, valueRef: string): string {
  return someEntry(column, valueRef, text => containsFolded(text, valueRef), ['address'])
}

export function addressListHasAddressSql(column: string, valueRef: string): string {
  const isSame = (text: string) => `zv_lower(${text}) = ${foldedOnce(valueRef)}`
  return someEntry(column, valueRef, text => containsFolded(text, valueRef), ['address'], isSame)
}

/** NULL counts as the empty text. */
export function textContainsSql(column: string, valueRef: string): string {
  return containsFolded(textColumn(column), checkedRef(valueRef))
}

/** As above, for a text of several lines: where one ends, the value has a blank, or nothing between Japanese characters. */
export function linesContainSql(column: string, valueRef: string, joint: ' ' | '' = ' '): string {
  const inOneLine = `replace(replace(${textColumn(column)}, char(10, 10), '${joint}'), char(10), '${joint}')`
  return containsFolded(inOneLine, checkedRef(valueRef), textColumn(column))
}

export function textEqualsSql(column: string, valueRef: string): string {
  return `zv_lower(${textColumn(column)}) = ${foldedOnce(checkedRef(valueRef))}`
}

interface LiteralMatcher {
  /** The text to bind. */
  value: string
  text(column: string): string
  addressList(column: string): string
}

/**
 * For search terms of scripts without blanks, which break lines inside of words. They are tested against every
 * candidate row, and `zv_lower` copies each text out of SQLite and back, so it folds only for a term that needs it.
 */
export function literalTermMatcher(term: string, valueRef: string): LiteralMatcher {
  checkedRef(valueRef)
  const fold = literalCaseFold(term)
  if (fold === 'unicode') {
    return {
      value: term,
      text: column => linesContainSql(column, valueRef, ''),
      addressList: column => addressListContainsSql(column, valueRef),
    }
  }
  const contains = (expression: string) =>
    fold === 'ascii' ? `${expression} LIKE ${valueRef} ESCAPE '\\'` : `instr(${expression}, ${valueRef}) > 0`
  return {
    value: fold === 'ascii' ? `%${term.replace(/[\\%_]/g, '\\$&')}%` : term,
    text: column => contains(`replace(${textColumn(column)}, char(10), '')`),
    addressList: column => someEntry(column, valueRef, contains, ['name', 'address']),
  }
}

/** Which letters of the term have a case: none, ASCII letters alone, or others too. */
function literalCaseFold(term: string): 'none' | 'ascii' | 'unicode' {
  const cased = [...term].filter(character => character.toLowerCase() !== character.toUpperCase())
  if (cased.length === 0) return 'none'
  return cased.every(character => /[a-z]/i.test(character)) ? 'ascii' : 'unicode'
}

/**
 * `zv_lower` copies each text out of SQLite and back. One that has as many bytes as characters is ASCII, which
 * SQLite folds by itself.
 */
function containsFolded(text: string, valueRef: string, stored = text): string {
  const wanted = foldedOnce(valueRef)
  return `(instr(lower(${text}), ${wanted}) > 0
    OR (length(${stored}) < octet_length(${stored}) AND instr(zv_lower(${text}), ${wanted}) > 0))`
}

/** Without its SELECT it would be folded again for every row. */
function foldedOnce(valueRef: string): string {
  return `(SELECT zv_lower(${valueRef}))`
}

/**
 * Text that is no JSON list has no entries; an entry that is no object has empty fields. A value
 * that was never bound matches nothing, and its negation does not match every mail either. A list is only taken
 * apart if its JSON text contains the value, or has escaped characters that may hide it.
 */
function someEntry(
  column: string,
  valueRef: string,
  contains: (text: string) => string,
  fields: ('name' | 'address')[],
  test = contains,
): string {
  if (!ADDRESS_LIST_COLUMNS.includes(column)) throw new Error(`Invalid address column: ${column}`)
  checkedRef(valueRef)
  const tests = fields.map(field =>
    test(`coalesce(CASE WHEN entry.type = 'object' THEN json_extract(entry.value, '$.${field}') END, '')`),
  )
  const entries = `json_each(CASE WHEN json_valid(${column}) THEN ${column} ELSE '[]' END) AS entry`
  return `CASE WHEN ${valueRef} IS NOT NULL THEN (${contains(column)} OR instr(${column}, '\\') > 0)
    AND EXISTS (SELECT 1 FROM ${entries} WHERE ${tests.join(' OR ')}) END`
}

function textColumn(column: string): string {
  if (!/^[a-z]\w*\.\w+$/.test(column)) throw new Error(`Invalid text column: ${column}`)
  return `coalesce(${column}, '')`
}

function checkedRef(valueRef: string): string {
  if (!/^@\w+$/.test(valueRef)) throw new Error(`Invalid address value reference: ${valueRef}`)
  return valueRef
}
