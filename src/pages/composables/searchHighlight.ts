import { isSearchableText, spellingVariants, stripFtsSyntax } from '#main/search/shared/searchTerms.ts'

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
export function buildSearchHighlightRegex(
  criteria: HighlightCriteria | null | undefined,
  extraTerms: readonly string[] = [],
): RegExp | null {
  if (!criteria) return null
  const { text, subject, subjectOnly, fromEmail, toEmail, ccEmail } = criteria
  const people = subjectOnly ? [] : [fromEmail, toEmail, ccEmail]
  const values = [subject, ...people, ...extraTerms].map(value => value?.replaceAll('"', ''))
  const terms = new Set([
    ...phrasesOf(text ?? ''),
    ...[stripFtsSyntax(text ?? ''), ...values].flatMap(value => termsOf(value ?? '')),
  ])
  for (const term of [...terms]) for (const variant of spellingVariants(term)) terms.add(variant)

  // Where two alternatives begin at one place, the earlier one is marked: whole values come before their parts.
  const alternatives = new Set([...terms].map(toPattern))
  return alternatives.size > 0 ? new RegExp(`(${[...alternatives].join('|')})`, 'gi') : null
}

function phrasesOf(text: string): string[] {
  return [...text.matchAll(/"([^"]*)"/g)].map(([, phrase]) => phrase!.trim()).filter(isSearchableText)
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
