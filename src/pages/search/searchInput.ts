import { normalizeDateInput, parseLocalDayBounds, parsePeriod } from '#main/foundation/format/calendarDays.ts'
import type { SearchCriteria } from '#main/search/query/channels.ts'
import {
  EXCLUDABLE_FIELDS,
  type ExclusionField,
  type SearchExclusion,
} from '#main/search/shared/searchExclusions.ts'
import { PHRASES, withoutQuotes } from '#main/search/shared/searchTerms.ts'
import { parseSizeQuery } from '#main/search/shared/sizeQuery.ts'

/** The language of the search field: words, "phrases", operators such as from:anna, and a minus before any of them. */

const FIELDS = Object.keys(EXCLUDABLE_FIELDS) as ExclusionField[]
/** A run without blanks, in which a pair of quotes may hold some. */
const TOKEN = new RegExp(`(?:${PHRASES.source}|\\S)+`, PHRASES.flags)

interface ParsedInput {
  criteria: SearchCriteria
  /** An operator whose value cannot be read, or that has a value already; the search runs without it. */
  problem?: { kind: 'date' | 'size' | 'repeated'; token: string }
}

export function parseSearchInput(input: string): ParsedInput {
  const filters: Record<string, unknown> = {}
  const words: string[] = []
  const exclude: SearchExclusion[] = []
  let problem: ParsedInput['problem']

  for (const token of input.match(TOKEN) ?? []) {
    const isNegated = token.length > 1 && token.startsWith('-')
    const { field, value: typed } = readToken(isNegated ? token.slice(1) : token)
    const kind = /^date/.test(field) ? 'date' : /Than$/.test(field) ? 'size' : null
    const value = kind && typed ? canonical(field, typed) : typed
    if (value === null) problem ??= { kind: kind!, token }
    else if (value === '') continue
    else if (isNegated) exclude.push({ field, ...(value && { value }) })
    else if (field === 'text') words.push(token)
    else if (value && field in filters) problem ??= { kind: 'repeated', token }
    else filters[field] = value ?? true
  }
  const text = words.join(' ')
  return { criteria: { ...(text && { text }), ...filters, ...(exclude.length > 0 && { exclude }) }, problem }
}

/** No value for a flag; an empty one for an operator that is still being typed. */
function readToken(token: string): SearchExclusion {
  const lower = token.toLowerCase()
  if (lower === 'has:pdf' || lower === 'has:image') return { field: 'attachmentType', value: lower.slice(4) }
  for (const field of FIELDS) {
    const { token: operator, value: kind } = EXCLUDABLE_FIELDS[field]
    if (kind === 'flag' && lower === operator) return { field }
    if (kind === 'string' && operator && lower.startsWith(operator))
      return { field, value: withoutQuotes(token.slice(operator.length)) }
  }
  return { field: 'text', value: token }
}

function canonical(field: ExclusionField, typed: string): string | null {
  if (field === 'dateFrom') return normalizeDateInput(typed) ?? parsePeriod(typed)?.first ?? null
  if (field === 'dateTo') return dayBeside(normalizeDateInput(typed) ?? parsePeriod(typed)?.first, -1) ?? null
  const size = parseSizeQuery(typed)
  return size.ok ? size.canonical : null
}

/** Who types "before:" leaves the day out, but the last day of the criteria belongs to them. */
function dayBeside(day: string | undefined, distance: 1 | -1): string | undefined {
  if (!parseLocalDayBounds(day)) return day
  return new Date(Date.parse(day!) + distance * 86_400_000).toISOString().slice(0, 10)
}

/** A quote in the name of a tag or folder is left out, which the search overlooks. */
export function quotedIfNeeded(value: string): string {
  const plain = withoutQuotes(value)
  return /\s/.test(plain) ? `"${plain}"` : plain
}

/** What the user would have typed for the criteria. */
export function formatSearchInput(criteria: SearchCriteria): string {
  const written = (field: ExclusionField, value: unknown) => {
    const { token, value: kind } = EXCLUDABLE_FIELDS[field]
    if (kind === 'flag') return token
    const typed = field === 'dateTo' ? dayBeside(String(value), 1)! : String(value)
    return field === 'text' ? typed : token + quotedIfNeeded(typed)
  }
  return [
    ...FIELDS.filter(field => criteria[field]).map(field => written(field, criteria[field])),
    ...(criteria.exclude ?? []).map(({ field, value }) => `-${written(field, value)}`),
  ].join(' ')
}
