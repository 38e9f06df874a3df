/*
 * Builds the WHERE clause that decides which contacts a list query covers. Search text, dates and
 * column filters each add a condition, and their values are gathered in one object of named
 * parameters that must be bound together with the clause. Filters are joined with AND, and one
 * that makes no sense is dropped instead of failing the query.
 */
import { ADDRESS_LIST_COLUMNS, textContainsSql, textEqualsSql } from '#main/database/textMatching.ts'
import type { ContactFilter, ContactListQuery } from '../channels.ts'
import { PHONE_FIELDS, trimOrNull } from '../shared/contactInput.ts'
import { LINK_FIELD_KINDS } from '../shared/linkKinds.ts'
import { IS_LIVE_SQL } from '../store/contactSql.ts'
import { type SqlValues, searchCondition } from './searchCondition.ts'

/**
 * Field names are written straight into the SQL, so only those listed here or handled by name in
 * filterCondition get there.
 */
const NUMBER_FIELDS = ['company_id', 'contact_group_id', 'is_blocked']
const TEXT_FIELDS = ['company', 'contact_group', 'name', 'profile_image', ...PHONE_FIELDS]

/** Each operator as a plain test, and whether it is turned round. */
const OPERATORS = new Map<string, { test: 'equals' | 'contains' | 'filled'; isNegated?: true }>([
  ['equals', { test: 'equals' }],
  ['not_equals', { test: 'equals', isNegated: true }],
  ['contains', { test: 'contains' }],
  ['not_contains', { test: 'contains', isNegated: true }],
  ['is_not_empty', { test: 'filled' }],
  ['is_empty', { test: 'filled', isNegated: true }],
])

/** The addresses in some lists of the mails `m` that meet a condition: one pass, however many contacts there are. */
export function addressesInMailsSql(columns: readonly string[], where: string): string {
  // json() fails on malformed text, so such a list becomes NULL and adds no addresses. It also
  // nests the list as JSON, where a bare column would go into the array as a string that json_tree
  // does not enter.
  const lists = columns.map(column => `CASE WHEN json_valid(${column}) THEN json(${column}) END`)
  return `SELECT lower(entry.atom) AS address FROM mails m, json_tree(json_array(${lists})) entry
    WHERE ${where} AND entry.key = 'address'`
}

const IS_ACTIVE = `c.id IN (SELECT contact_id FROM contact_emails
  WHERE email IN (${addressesInMailsSql(ADDRESS_LIST_COLUMNS, 'm.date >= @activeSince')}))`

/** The one condition over `contacts c` of the table, its count and the exports. Malformed filters are left out. */
export function contactListWhere({ q, createdAfter, activeSince, filters }: ContactListQuery) {
  const values: SqlValues = {}
  const conditions = [IS_LIVE_SQL, searchCondition(q, values)]
  // A createdAfter of 0 means no condition, whereas an activeSince of 0 below still asks for a
  // mail.
  if (createdAfter && Number.isFinite(createdAfter)) {
    values.createdAfter = createdAfter
    conditions.push('unixepoch(c.created_at) * 1000 >= @createdAfter')
  }
  if (Array.isArray(filters))
    conditions.push(
      ...filters.map((filter, index) => filter && filterCondition(filter, `filter_${index}`, values)),
    )
  if (activeSince !== undefined && Number.isFinite(activeSince)) {
    values.activeSince = activeSince
    conditions.push(IS_ACTIVE)
  }
  // The brackets keep an OR inside one condition from reaching into the next.
  return { where: conditions.flatMap(condition => (condition ? `(${condition})` : [])).join(' AND '), values }
}

function filterCondition(
  { field, op, value }: ContactFilter,
  parameter: string,
  values: SqlValues,
): string | null {
  // A missing operator means "equals", but an unknown one drops the filter.
  const operator = OPERATORS.get(typeof op === 'string' ? op : 'equals')
  if (!operator) return null
  const { test, isNegated } = operator
  const isNumber = NUMBER_FIELDS.includes(field)
  if (test !== 'filled') {
    const bound = isNumber ? Number(value) : trimOrNull(value)
    // Numbers have no "contains", and an empty text is nothing to compare with; the filter is left
    // out then.
    if (bound === null || (isNumber && (test === 'contains' || !Number.isFinite(bound)))) return null
    values[parameter] = bound
  }
  const testText = (column: string) =>
    test === 'filled'
      ? `trim(coalesce(${column}, '')) != ''`
      : (test === 'equals' ? textEqualsSql : textContainsSql)(column, `@${parameter}`)

  let sql: string
  // IS gives false for NULL where "=" would give NULL. So "company_id not_equals 5" also finds
  // contacts without a company_id.
  if (isNumber) sql = test === 'filled' ? `c.${field} IS NOT NULL` : `c.${field} IS @${parameter}`
  else if (TEXT_FIELDS.includes(field)) sql = testText(`c.${field}`)
  else if (field === 'email')
    sql = `EXISTS (SELECT 1 FROM contact_emails ce WHERE ce.contact_id = c.id AND ${testText('ce.email')})`
  else if (Object.hasOwn(LINK_FIELD_KINDS, field)) {
    const kinds = LINK_FIELD_KINDS[field as keyof typeof LINK_FIELD_KINDS].map(kind => `'${kind}'`)
    sql = `EXISTS (SELECT 1 FROM contact_links l
      WHERE l.contact_id = c.id AND l.kind IN (${kinds}) AND ${testText('l.value')})`
  } else return null
  // The whole test is turned round, including EXISTS: "email not_contains x" means that no address
  // of the contact contains x, and it also holds for a contact without addresses.
  return isNegated ? `NOT (${sql})` : sql
}
