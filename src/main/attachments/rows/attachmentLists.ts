/*
 * Lists attachment rows for one mail, or as pages and counts over all mails. `conditionsOf` turns
 * a request into one WHERE text with its bound values, and page and count both use it, so they
 * agree on what matches. `mailsFor` then reads the finished SQL to choose the join and the worker
 * lane. Orders by filename or subject go to a collating task of the worker pool, the others are
 * left to SQL.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import {
  addressListContainsSql,
  addressListHasAddressSql,
  textContainsSql,
  textEqualsSql,
} from '#main/database/textMatching.ts'
import { sortByText } from '#main/foundation/collation.ts'
import { parseRows } from '#main/foundation/rowShaping.ts'
import { getLocale } from '#main/i18n/mainI18n.ts'
import { fileRowSql } from '#main/mime/InlineAttachmentRule.ts'
import { matchAll, parseSearchTerms, splitSearchTerms } from '#main/search/ftsQuery.ts'
import { repeatedAmong } from '#main/search/lists/virtualMailboxes.ts'
import { type Bind, inAnyForm, newParams } from '#main/search/query/criteriaSql.ts'
import { withoutQuotes } from '#main/search/shared/searchTerms.ts'
import type {
  AttachmentConditions,
  AttachmentFilter,
  AttachmentPageRequest,
  AttachmentPageRow,
  MailAttachment,
} from '../channels.ts'

const DEFAULT_PAGE_SIZE = 50

const ATTACHMENT_COLUMNS = 'a.id, a.mail_pid, a.filename, a.filepath, a.size, a.mime_type, a.hash, a.part_id'
const PAGE_COLUMNS = `${ATTACHMENT_COLUMNS}, m.subject, m.date AS mail_date, m.mail_from, m.mail_account_id, m.mailbox_id`
const WITH_MAILS = 'FROM attachments a JOIN mails m ON m.pid = a.mail_pid'
/** For what asks no more of a mail than its date, folder and account, which lie together in that index. */
const WITH_PLACES =
  'FROM attachments a CROSS JOIN mails m INDEXED BY idx_mails_search_scope ON m.pid = a.mail_pid'

type FieldKind = 'text' | 'addresses' | 'number'

/**
 * Column names reach the SQL from this table, never from the request. A field that is not listed
 * makes `filterSql` return null, and the filter is left out.
 */
const FIELDS = new Map<unknown, [column: string, kind: FieldKind]>([
  ['filename', ['a.filename', 'text']],
  ['mime_type', ['a.mime_type', 'text']],
  ['subject', ['m.subject', 'text']],
  ['mail_from', ['m.mail_from', 'addresses']],
  ['mailbox_id', ['m.mailbox_id', 'text']],
  ['mail_account_id', ['m.mail_account_id', 'number']],
  ['size', ['a.size', 'number']],
  ['created_at', ['m.date', 'number']],
])
/**
 * `IS NOT` also holds for a row whose column is NULL; with `!=` the comparison would be NULL and
 * the row would be missing.
 */
const COMPARISONS = new Map([
  ['equals', '='],
  ['not_equals', 'IS NOT'],
  ['greater_than', '>'],
  ['less_than', '<'],
  ['greater_or_equal', '>='],
  ['less_or_equal', '<='],
])

const SQL_ORDERS = new Map<unknown, string>([
  ['size', 'a.size'],
  ['mime_type', `lower(ifnull(a.mime_type, ''))`],
])
/** Sorted in the user's language, for which the database has no collation. */
const TEXT_ORDERS = new Map<unknown, string>([
  ['filename', 'a.filename'],
  ['subject', 'm.subject'],
])

/** Files and pictures alike, by name. */
export function getAttachmentsForMailPid(mailPid: number): MailAttachment[] {
  const sql = `SELECT ${ATTACHMENT_COLUMNS}, a.cid, a.disposition, a.is_inline FROM attachments a
    WHERE a.mail_pid = @mailPid ORDER BY a.id`
  return sortByText(db.prepare(sql).all({ mailPid }) as MailAttachment[], row => row.filename, getLocale())
}

/** One page of the files of all mails. */
export async function listAttachmentsPaged(request: AttachmentPageRequest): Promise<AttachmentPageRow[]> {
  const { where, params } = conditionsOf(request)
  const { offset = 0, limit = DEFAULT_PAGE_SIZE, sortBy } = request
  // Descending unless 'asc' is asked for, so a request without a direction starts with the newest
  // mail.
  const desc = String(request.sortDir).toLowerCase() !== 'asc'

  const textKey = TEXT_ORDERS.get(sortBy)
  if (textKey) {
    // The sort column is appended for `mailsFor`, so that sorting by subject takes the full join
    // even if no condition names the subject. `where` ends in a bracket, which leaves the word
    // boundary before `m.` that the pattern there needs.
    const keySql = `SELECT a.id, ${textKey} AS k ${mailsFor(where + textKey).from} WHERE ${where}`
    const rowSql = `SELECT ${PAGE_COLUMNS} ${WITH_MAILS} WHERE a.id IN (SELECT value FROM json_each(?))`
    const page = { keySql, rowSql, params: [params], locale: getLocale(), desc, offset, limit }
    // Thousands of names take a while to sort.
    return parseRows(await dbAsync.collatedPage<AttachmentPageRow>(page, { lane: 'search' }))
  }
  // The id breaks ties, so files of the same size or date keep their order from page to page and
  // none is repeated or skipped at a page's edge.
  const order = `ORDER BY ${SQL_ORDERS.get(sortBy) ?? 'm.date'} ${desc ? 'DESC' : 'ASC'}, a.id`
  const { from, lane } = mailsFor(where)
  // The inner query finds the ids of the page, and the wide columns are read for these rows alone.
  // The order stands twice because `IN` does not keep the order of the inner query.
  const sql = `SELECT ${PAGE_COLUMNS} ${WITH_MAILS} WHERE a.id IN (
      SELECT a.id ${from} WHERE ${where} ${order} LIMIT @limit OFFSET @offset
    ) ${order}`
  return parseRows(await dbAsync.all<AttachmentPageRow>(sql, [{ ...params, limit, offset }], { lane }))
}

export async function countAttachments(conditions: AttachmentConditions): Promise<number> {
  const { where, params } = conditionsOf(conditions)
  const { from, lane } = mailsFor(where)
  const row = await dbAsync.get<{ n: number }>(`SELECT count(*) AS n ${from} WHERE ${where}`, [params], {
    lane,
  })
  // A count without GROUP BY gives one row even when nothing matches.
  return row!.n
}

/** What looks at the rows of all mails with files is slow in a large mailbox, and no list may wait for it. */
function mailsFor(sql: string): { from: string; lane: 'ui' | 'search' } {
  return /\bm\.(subject|mail_from)\b/.test(sql)
    ? { from: WITH_MAILS, lane: 'search' }
    : { from: WITH_PLACES, lane: 'ui' }
}

function conditionsOf({ q, createdAfter, filters }: AttachmentConditions) {
  const { params, bind } = newParams()
  const conditions: (string | null)[] = [fileRowSql('a')]
  // Every term must hold, but each may hold in another column: "bo can müller" finds a file by its
  // sender, filename and subject together. Phrases get their quotes back, so that
  // `otherwiseSpelledSql` can tell them from words, while the plain text search takes the term
  // without quotes.
  if (q?.trim()) {
    const isFound = (text: string) => {
      const inTexts = ['a.filename', 'a.mime_type', 'm.subject'].map(column => textContainsSql(column, text))
      return [...inTexts, addressListContainsSql('m.mail_from', text)].join(' OR ')
    }
    const { phrases, words } = parseSearchTerms(q)
    const terms = [...words, ...phrases.map(phrase => `"${phrase}"`)]
    conditions.push(
      ...terms.map(
        term => `${inAnyForm(withoutQuotes(term), bind, isFound)} OR ${otherwiseSpelledSql(term, bind)}`,
      ),
    )
  }
  if (Number.isFinite(createdAfter)) conditions.push(`m.date >= ${bind(createdAfter!)}`)
  if (Array.isArray(filters)) conditions.push(...filters.map(filter => filterSql(filter, bind)))
  // Brackets keep the ORs inside a condition from mixing with the ANDs between them; null
  // conditions drop out.
  const where = conditions.flatMap(condition => (condition ? [`(${condition})`] : [])).join(' AND ')
  const repeated = repeatedAmong(`${mailsFor(where).from} WHERE ${where}`, 'a.mail_pid')
  return { where: repeated ? `${where} AND a.mail_pid NOT IN (${repeated})` : where, params }
}

/** The indexes know "Übergabe" by "uebergabe" and "Fauré" by "faure". */
function otherwiseSpelledSql(term: string, bind: Bind): string {
  // Where a term leaves nothing to look up in the index, FALSE keeps the OR around it valid and
  // leaves the decision to the plain text search.
  const query = matchAll(splitSearchTerms(term).indexed)
  if (!query) return 'FALSE'
  return `a.id IN (SELECT rowid FROM attachments_fts WHERE attachments_fts MATCH ${bind(query)})
    OR a.mail_pid IN (SELECT rowid FROM mails_fts WHERE mails_fts MATCH ${bind(`{subject from_text} : (${query})`)})`
}

/** Null for a filter that is incomplete or does not suit its field. */
function filterSql(filter: AttachmentFilter | null, bind: Bind): string | null {
  const field = FIELDS.get(filter?.field)
  if (!filter || !field) return null
  const [column, kind] = field
  const op = typeof filter.op === 'string' ? filter.op : 'equals'
  // Takes a single value or a list; blank texts and values that are not strings fall away.
  const texts = [filter.value].flat().flatMap(value => (typeof value === 'string' && value.trim()) || [])

  if (op === 'is_empty' || op === 'is_not_empty') {
    if (kind === 'addresses') return null
    return `trim(ifnull(${column}, '')) ${op === 'is_empty' ? '=' : '!='} ''`
  }
  if (kind === 'number') {
    // A text counts as a number if it reads as one: ' 1000 ' gives 1000, while 'abc' gives NaN and
    // so null, which drops the filter instead of matching nothing. Of several texts the first one
    // counts.
    const number = texts[0] ? Number(texts[0]) : filter.value
    const comparison = COMPARISONS.get(op)
    return comparison && Number.isFinite(number) ? `${column} ${comparison} ${bind(Number(number))}` : null
  }
  // 'not_contains' splits into 'not_' and 'contains'. Operators such as 'greater_than' do not
  // match, so on a text or address field they yield null.
  const [, negation, test] = /^(not_)?(equals|contains)$/.exec(op) ?? []
  if (!test || texts.length === 0) return null
  const [equals, contains] =
    kind === 'text' ? [textEqualsSql, textContainsSql] : [addressListHasAddressSql, addressListContainsSql]
  const holds = test === 'equals' ? equals : contains
  const tests = texts.map(text => inAnyForm(text, bind, reference => holds(column, reference)))
  // Several values are alternatives, and the negation stands around them all: 'not_equals' with
  // two values asks that neither of them matches.
  return `${negation ? 'NOT ' : ''}(${tests.join(' OR ')})`
}
