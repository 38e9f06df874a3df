/*
 * Reads contacts for the table, for selections, by id and for the ranked search. The list, its ids
 * and its count take their condition from contactListWhere, so the same filters give matching
 * results in all three. Sorting by creation date is left to SQLite, while text keys go to the
 * worker pool together with the locale. Pages and search results come back as Contact objects.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { Contact } from '#main/foundation/records/Contact.ts'
import { getLocale } from '#main/i18n/mainI18n.ts'
import type { ContactListQuery, ContactPageRequest, ContactSearchOptions } from '../channels.ts'
import {
  CONTACT_ROWS_BY_IDS_SQL,
  CONTACT_SELECT_COLUMNS,
  IS_LIVE_SQL,
  PRIMARY_EMAIL_SQL,
} from '../store/contactSql.ts'
import { contactListWhere } from './listQuery.ts'
import { contactSearchWords, containsWordsSql, type SqlValues, TEXT_FIELDS } from './searchCondition.ts'

const UI = { lane: 'ui' } as const
const DEFAULT_PAGE_SIZE = 25
const DEFAULT_SEARCH_LIMIT = 10
const MAX_SEARCH_LIMIT = 50
const MAX_LOCALE_LENGTH = 35

/** What the row shows. */
const NAME_KEY = `coalesce(nullif(trim(c.name), ''), ${PRIMARY_EMAIL_SQL})`
const TEXT_SORT_KEYS = new Map([
  ['email', PRIMARY_EMAIL_SQL],
  ['company', 'c.company'],
  ['contact_group', 'c.contact_group'],
])

const toContacts = (rows: object[]) => rows.map(row => new Contact(row))
/**
 * Negative, infinite and unreadable numbers become 0, and fractions are cut: "12.7" gives 12.
 */
const wholeNumber = (value: unknown) =>
  Number.isFinite(Number(value)) ? Math.max(0, Math.floor(Number(value))) : 0

export async function listContacts(request: ContactPageRequest = {}): Promise<Contact[]> {
  const offset = wholeNumber(request.offset)
  const limit = wholeNumber(request.limit ?? DEFAULT_PAGE_SIZE)
  const desc = String(request.sortDir).toLowerCase() === 'desc'
  if (request.sortBy === 'created_at') {
    const { where, values } = contactListWhere(request)
    // The id settles ties. Without it contacts created at the same moment could show up on two
    // pages or on none.
    const order = `ORDER BY c.created_at ${desc ? 'DESC' : 'ASC'}, c.id`
    // The inner query picks the ids of the page, and the outer one reads the full columns for just
    // these. The order is stated twice because IN does not keep it.
    const sql = `SELECT ${CONTACT_SELECT_COLUMNS} FROM contacts c
      WHERE c.id IN (SELECT c.id FROM contacts c WHERE ${where} ${order} LIMIT @limit OFFSET @offset) ${order}`
    return toContacts(await dbAsync.all(sql, [{ ...values, limit, offset }], UI))
  }
  // An unknown sort field falls back to the name. The field is only looked up in the map and never
  // becomes part of the SQL.
  const order = orderedBy(TEXT_SORT_KEYS.get(request.sortBy ?? '') ?? NAME_KEY, request)
  return toContacts(
    await dbAsync.collatedPage({ ...order, desc, offset, limit, rowSql: CONTACT_ROWS_BY_IDS_SQL }, UI),
  )
}

/** All that match, by name. */
export async function listContactIds(query: ContactListQuery): Promise<number[]> {
  // Takes the place of paging: no offset, practically no limit, and a row query that gives back
  // the ids themselves instead of reading contacts.
  const all = {
    desc: false,
    offset: 0,
    limit: Number.MAX_SAFE_INTEGER,
    rowSql: 'SELECT value AS id FROM json_each(?)',
  }
  return (await dbAsync.collatedPage({ ...orderedBy(NAME_KEY, query), ...all })).map(({ id }) => Number(id))
}

function orderedBy(key: string, query: ContactListQuery) {
  const { where, values } = contactListWhere(query)
  return {
    keySql: `SELECT c.id, ${key} FROM contacts c WHERE ${where}`,
    params: [values],
    locale: getLocale(),
  }
}

export async function countContacts(query: ContactListQuery = {}): Promise<number> {
  const { where, values } = contactListWhere(query)
  const row = await dbAsync.get<{ count: number }>(
    `SELECT count(*) AS count FROM contacts c WHERE ${where}`,
    [values],
    UI,
  )
  return row?.count ?? 0
}

/** In the order asked for; deleted and unknown ones are left out. */
export async function getContactsByIds(ids: number[]): Promise<Contact[]> {
  // All ids travel as one JSON parameter, so their number does not meet the limit on bound
  // variables. CONTACT_ROWS_BY_IDS_SQL has to end inside its WHERE clause for the added AND to
  // work.
  const rows = await dbAsync.all(`${CONTACT_ROWS_BY_IDS_SQL} AND ${IS_LIVE_SQL}`, [JSON.stringify(ids)], UI)
  const byId = new Map(toContacts(rows).map(contact => [contact.id, contact]))
  // An id asked for twice gives the same object twice.
  return ids.flatMap(id => byId.get(id) ?? [])
}

/** The limit follows the ranking: whose name begins with the text is not cut off behind those with more mail. */
export async function searchContactsRanked(
  term: string,
  limit?: number,
  options?: ContactSearchOptions,
): Promise<Contact[]> {
  const words = contactSearchWords(term)
  if (words.length === 0) return []
  // Filled by containsWordsSql while candidateSql is put together, so the text has to be built
  // before the values are sent.
  const values: SqlValues = {}
  const candidateSql = `
    SELECT c.id, c.name, c.company, c.contact_group, c.email_search_text, c.email_count_from, c.last_email_date,
      sum(e.sent_count) AS sent_count, max(e.last_sent_at) AS last_sent_at
    FROM contacts c LEFT JOIN contact_emails e ON e.contact_id = c.id
    WHERE ${IS_LIVE_SQL} AND ${containsWordsSql(TEXT_FIELDS, words, values)}
    GROUP BY c.id`
  // Both are checked at run time: another purpose counts as "any", and a locale that is no string
  // as null. The limit ends up between 1 and 50: 1000 gives 50, -5 gives 1, and 0 or a missing one
  // gives 10.
  const { purpose, locale } = options ?? {}
  const rows = await dbAsync.rankedContacts(
    {
      candidateSql,
      tokens: [values],
      rowSql: CONTACT_ROWS_BY_IDS_SQL,
      term,
      limit: Math.max(1, Math.min(MAX_SEARCH_LIMIT, Math.floor(Number(limit)) || DEFAULT_SEARCH_LIMIT)),
      purpose: purpose === 'recipient' || purpose === 'sender' ? purpose : 'any',
      locale: typeof locale === 'string' ? locale.slice(0, MAX_LOCALE_LENGTH) : null,
    },
    UI,
  )
  return toContacts(rows)
}
