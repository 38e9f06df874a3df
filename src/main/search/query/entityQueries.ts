import type { Row } from '#main/foundation/rowShaping.ts'
import { fileRowSql } from '#main/mime/InlineAttachmentRule.ts'
import { attachmentsFTSConfig, contactsFTSConfig, type FTSConfig } from '../ftsIndexes.ts'
import { matchAll, splitSearchTerms } from '../ftsQuery.ts'
import { withoutRepeated } from '../lists/virtualMailboxes.ts'
import { unicodeForms } from '../shared/searchTerms.ts'
import { type Bind, newParams } from './criteriaSql.ts'
import { bm25Sql, recencyRankSql } from './ranking.ts'
import { boundMatcher } from './textClauses.ts'

/** The statements that find contacts and attachments, whose source row is `src`. */

const HIT_START = '\u0002'
const HIT_END = '\u0003'
const CUT_MARK = '...'
const SNIPPET_TOKENS = 15
const SNIPPET_CONTEXT_BEFORE = 40
const SNIPPET_CONTEXT_AFTER = 80

/** Of contacts, what counts beside the words themselves: when and how much the user has written with them. */
const CONTACT_RECENCY_WEIGHT = 0.7
const CONTACT_MAILS_WEIGHT = 0.15

interface EntitySearch {
  /** Takes `@limit` and `@offset` as well. Its rows have `fts_score` and, from the index, `snippet`. */
  pageSql: string
  countSql: string
  params: object
  /** Set when the index has no part in the search, and so makes no excerpts. */
  scanTerms?: string[]
}

/** Null for an input without any word. */
export function buildEntitySearch(
  config: FTSConfig,
  input: string,
  excludeMailboxIds: string[],
): EntitySearch | null {
  const { indexed, literal: literalTerms } = splitSearchTerms(input)
  if (indexed.length === 0 && literalTerms.length === 0) return null
  const { ftsTableName: index, sourceTable, columns } = config
  const key = `src.${config.rowIdColumn}`
  const { params, bind } = newParams()
  const conditions = [
    ...scopeClauses(config, excludeMailboxIds, bind),
    ...literalTerms.map(term => {
      const { text } = boundMatcher(term, bind)
      return `(${columns.map(({ name }) => text(`src.${name}`)).join(' OR ')})`
    }),
  ].join(' AND ')
  const hasIndex = indexed.length > 0
  const match =
    config === attachmentsFTSConfig
      ? fileMatchSql(indexed, bind)
      : `${index} MATCH ${bind(matchAll(indexed))}`
  const all = hasIndex
    ? `FROM ${index} CROSS JOIN ${sourceTable} src ON ${key} = ${index}.rowid WHERE ${match} AND ${conditions}`
    : `FROM ${sourceTable} src WHERE ${conditions}`
  const fromWhere = config === attachmentsFTSConfig ? withoutRepeated(all, 'src.mail_pid') : all
  const bm25 = hasIndex ? bm25Sql(config) : 'NULL'
  const snippet = hasIndex
    ? `snippet(${index}, -1, '${HIT_START}', '${HIT_END}', '${CUT_MARK}', ${SNIPPET_TOKENS})`
    : 'NULL'
  // Of many files with one name, the newest are wanted.
  const plainOrder = `${hasIndex ? 'fts_score, ' : ''}${key} DESC`
  const order = config === contactsFTSConfig ? `${contactOrder(hasIndex ? bm25 : '0')}, ${key}` : plainOrder
  return {
    pageSql: `SELECT src.*, ${bm25} AS fts_score, ${snippet} AS snippet ${fromWhere}
      ORDER BY ${order} LIMIT @limit OFFSET @offset`,
    countSql: `SELECT count(*) AS count ${fromWhere}`,
    params,
    scanTerms: hasIndex ? undefined : literalTerms.flatMap(unicodeForms),
  }
}

/**
 * Files whose names hold some of the words, while their mails hold the others: "jonas lease" finds "Lease.pdf" in a mail
 * from Jonas.
 */
export function fileMatchSql(terms: readonly string[][], bind: Bind, column = 'attachments_fts'): string {
  const inName = `attachments_fts.${column} MATCH ${bind(terms.flat().join(' OR '))}`
  return terms.length > 1 ? `${inName} AND ${inFileOrMailSql(terms, bind)}` : inName
}

/** Each of the terms stands in the file's name or in its mail. */
export function inFileOrMailSql(terms: readonly string[][], bind: Bind): string {
  const matching = (index: string, phrases: string[]) =>
    `(SELECT rowid FROM ${index} WHERE ${index} MATCH ${bind(phrases.join(' OR '))})`
  const inEither = (phrases: string[]) =>
    `(src.id IN ${matching('attachments_fts', phrases)} OR src.mail_pid IN ${matching('mails_fts', phrases)})`
  return terms.map(inEither).join(' AND ')
}

function scopeClauses(config: FTSConfig, excludeMailboxIds: string[], bind: Bind): string[] {
  // A deleted contact is only marked, so the index still holds it.
  if (config === contactsFTSConfig) return ['ifnull(src.is_deleted, 0) = 0']
  if (excludeMailboxIds.length === 0) return [fileRowSql('src')]
  const leftOut = `SELECT value FROM json_each(${bind(JSON.stringify(excludeMailboxIds))})`
  return [fileRowSql('src'), `+src.mail_pid NOT IN (SELECT pid FROM mails WHERE mailbox_id IN (${leftOut}))`]
}

function contactOrder(bm25: string): string {
  const date = 'ifnull(src.last_email_date, 0)'
  const mails = '1.5 * log(1 + ifnull(src.email_count_to, 0)) + log(1 + ifnull(src.email_count_from, 0))'
  return `${recencyRankSql(bm25, date, CONTACT_RECENCY_WEIGHT)} + ${CONTACT_MAILS_WEIGHT} * (${mails}) DESC, ${date} DESC`
}

/** An excerpt in the form of the index's own, from the first column that holds a term. */
export function literalSnippet({ columns }: FTSConfig, row: Row, terms: string[]): string | undefined {
  for (const { name } of columns) {
    const value = String(row[name] ?? '')
    const ranges = termRanges(value, terms)
    if (!ranges[0]) continue
    const start = Math.max(ranges[0][0] - SNIPPET_CONTEXT_BEFORE, 0)
    const end = Math.min(ranges[0][1] + SNIPPET_CONTEXT_AFTER, value.length)
    let excerpt = start > 0 ? CUT_MARK : ''
    let at = start
    for (const [from, to] of ranges.filter(([from]) => from < end)) {
      excerpt += value.slice(at, from) + HIT_START + value.slice(from, Math.min(to, end)) + HIT_END
      at = to
    }
    return excerpt + value.slice(at, end) + (end < value.length ? CUT_MARK : '')
  }
  return undefined
}

/** Sorted, and merged where they touch. */
function termRanges(value: string, terms: string[]): [start: number, end: number][] {
  // Where lower case changes the length, its offsets would not fit the value.
  const keepsLength = value.toLowerCase().length === value.length
  const fold = (text: string) => (keepsLength ? text.toLowerCase() : text)
  const text = fold(value)
  const found: [number, number][] = []
  for (const term of terms.map(fold))
    for (let at = text.indexOf(term); at >= 0; at = text.indexOf(term, at + term.length))
      found.push([at, at + term.length])
  const merged: [number, number][] = []
  for (const range of found.sort((a, b) => a[0] - b[0])) {
    const last = merged.at(-1)
    if (last && range[0] <= last[1]) last[1] = Math.max(last[1], range[1])
    else merged.push(range)
  }
  return merged
}
