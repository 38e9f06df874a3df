import {
  isSearchableText,
  MAX_SEARCH_TEXT_LENGTH,
  PHRASES,
  spellingVariants,
  stripFtsSyntax,
  withoutQuotes,
} from '#main/search/shared/searchTerms.ts'

const LEAD_IN = 20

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
}

/** A pattern for every place that the search may have found, whatever its case; null when there is nothing to mark. */
export function buildSearchHighlightRegex(criteria: HighlightCriteria | null | undefined): RegExp | null {
  if (!criteria) return null
  const { subject, subjectOnly, fromEmail, toEmail, ccEmail } = criteria
  const text = searchedPart(criteria.text)
  const people = subjectOnly ? [] : [fromEmail, toEmail, ccEmail]
  const values = [subject, ...people].map(value => withoutQuotes(searchedPart(value)))
  const terms = new Set([...phrasesOf(text), ...[stripFtsSyntax(text), ...values].flatMap(termsOf)])
  for (const term of [...terms]) for (const variant of spellingVariants(term)) terms.add(variant)

  // Where two alternatives begin at one place, the earlier one is marked: whole values come before their parts.
  const alternatives = new Set([...terms].map(toPattern))
  return alternatives.size > 0 ? new RegExp(`(${[...alternatives].join('|')})`, 'gi') : null
}

/** A pattern of a very long text would fail only when it is used, in the middle of drawing a row. */
const searchedPart = (value?: string | null) => (value ?? '').slice(0, MAX_SEARCH_TEXT_LENGTH)

/** The text from a word shortly before its first match on, so that the match shows in a narrow line. */
export function fromFirstMatch(text: string, pattern?: RegExp | null): string {
  const at = pattern ? text.search(pattern) : -1
  if (at <= LEAD_IN) return text
  const lead = text.slice(at - LEAD_IN, at).replace(/^\S*\s?/, '')
  return `…${lead}${text.slice(at)}`
}

function phrasesOf(text: string): string[] {
  return [...text.matchAll(PHRASES)].map(([, phrase]) => phrase!.trim()).filter(isSearchableText)
}

/** The whole value, however short it is, and its words. */
function termsOf(value: string): string[] {
  const whole = value.trim()
  return whole ? [whole, ...whole.split(/\s+/).filter(isSearchableText)] : []
}

/** Ignoring case does not cover the dotted and the dotless i. */
function toPattern(term: string): string {
  return term
    .replaceAll('i\u0307', 'i')
    .replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
    .replace(/[iIİı]/g, '[iIİı]')
}
