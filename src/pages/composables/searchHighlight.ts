import {
  beginningOfForms,
  isSearchableText,
  MAX_SEARCH_TEXT_LENGTH,
  PHRASES,
  stripFtsSyntax,
  termPattern,
  withoutQuotes,
} from '#main/search/shared/searchTerms.ts'

/** What the highlight reads of a search. */
export interface HighlightCriteria {
  /** As typed, with phrases in double quotes. */
  text?: string | null
  subject?: string | null
  /** Nothing but the subject was searched. */
  subjectOnly?: boolean
  fromEmail?: string | null
  toEmail?: string | null
  ccEmail?: string | null
  /** Words were also looked for inside of others. */
  exactMatch?: boolean
  otherEndings?: boolean
}

/** A pattern for every place that the search may have found, whatever its case; null when there is nothing to mark. */
export function buildSearchHighlightRegex(criteria: HighlightCriteria | null | undefined): RegExp | null {
  if (!criteria) return null
  const { subject, subjectOnly, fromEmail, toEmail, ccEmail, exactMatch, otherEndings } = criteria
  const text = searchedPart(criteria.text)
  const people = subjectOnly ? [] : [fromEmail, toEmail, ccEmail]
  const values = [subject, ...people].map(value => withoutQuotes(searchedPart(value)))
  // Where two alternatives begin at one place, the earlier one is marked: whole values come before their parts.
  const alternatives = new Set([
    ...[...phrasesOf(text), ...termsOf(stripFtsSyntax(text))]
      .flatMap(term => [term, (otherEndings && beginningOfForms(term)) || term])
      .map(term => termPattern(term, exactMatch)),
    ...values.flatMap(termsOf).map(term => termPattern(term, true)),
  ])
  return alternatives.size > 0 ? new RegExp(`(${[...alternatives].join('|')})`, 'giu') : null
}

/** A pattern of a very long text would fail only when it is used, in the middle of drawing a row. */
const searchedPart = (value?: string | null) => (value ?? '').slice(0, MAX_SEARCH_TEXT_LENGTH)

function phrasesOf(text: string): string[] {
  return [...text.matchAll(PHRASES)].map(([, phrase]) => phrase!.trim()).filter(isSearchableText)
}

/** The whole value, however short it is, and its words. */
function termsOf(value: string): string[] {
  const whole = value.trim()
  return whole ? [whole, ...whole.split(/\s+/).filter(isSearchableText)] : []
}
