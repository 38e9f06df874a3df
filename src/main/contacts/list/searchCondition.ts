import { suggestionQueryTokens } from '#main/foundation/suggestionRanking.ts'
import { PHONE_FIELDS } from '../shared/contactInput.ts'

export type SqlValues = Record<string, string | number>

export const TEXT_FIELDS = ['name', 'email_search_text', 'company', 'contact_group'] as const

/** What a phone number may hold besides digits; the last four are the no-break and typographic forms. */
const PHONE_SEPARATORS = [...' \t+()-/.\u00a0\u202f\u2011\u2013']
/** More would narrow nothing further. */
const MAX_TRIGRAMS = 12
const MIN_SEARCH_DIGITS = 3
const MIN_NATIONAL_DIGITS = 6

/** The longest first: it lets the fewest rows through to the others. */
export function contactSearchWords(query: unknown): string[] {
  return [...new Set(suggestionQueryTokens(query))].sort((a, b) => b.length - a.length)
}

/**
 * Whether the fields of `contacts c` hold every word; with `zv_spellings` also without its accents. No word holds a line
 * feed, so none matches across two fields. Both functions leave SQLite for every row; a text that has as many bytes as
 * characters is ASCII, which SQLite folds by itself.
 */
export function containsWordsSql(
  fields: readonly string[],
  words: string[],
  values: SqlValues,
  fold: 'zv_lower' | 'zv_spellings' = 'zv_lower',
): string {
  const text = `concat_ws(char(10), ${fields.map(field => `c.${field}`)})`
  const tests = words.map((word, index) => {
    values[`search_word_${index}`] = word
    return `(instr(lower(${text}), @search_word_${index}) > 0
      OR (length(${text}) < octet_length(${text}) AND instr(${fold}(${text}), @search_word_${index}) > 0))`
  })
  const trigrams = words.flatMap(trigramQueries).slice(0, MAX_TRIGRAMS).join(' AND ')
  if (!trigrams) return tests.join(' AND ')
  values.search_trigrams = trigrams
  return ['c.id IN (SELECT rowid FROM contact_trigrams_fts(@search_trigrams))', ...tests].join(' AND ')
}

/** What an ASCII letter may stand for that the index keeps apart from it. */
const INDEXED_AS: Record<string, string> = { i: 'iıİ', l: 'lł', o: 'oø', d: 'dđ' }

/** What the index must hold for a contact that has the word. It folds case in its own way, so it is asked only for ASCII. */
function trigramQueries(word: string): string[] {
  const spellings = (text: string): string[] =>
    text
      ? [...(INDEXED_AS[text[0]!] ?? text[0]!)].flatMap(first =>
          spellings(text.slice(1)).map(rest => first + rest),
        )
      : ['']
  return [...word.matchAll(/(?=([!#-~]{3}))/g)].map(
    ([, trigram]) => `("${spellings(trigram!).join('" OR "')}")`,
  )
}

/** Every word occurs somewhere in the contact, or the text is one of its numbers in another notation. */
export function searchCondition(query: unknown, values: SqlValues): string | null {
  const words = typeof query === 'string' ? contactSearchWords(query) : []
  if (words.length === 0) return null
  const hasWords = containsWordsSql([...TEXT_FIELDS, ...PHONE_FIELDS], words, values)
  const digits = phoneSearchDigits(String(query).trim())
  if (!digits) return hasWords
  values.search_phone_digits = digits
  const phoneTests = PHONE_FIELDS.map(
    field => `(c.${field} IS NOT NULL AND instr(${phoneDigitsSql(`c.${field}`)}, @search_phone_digits) > 0)`,
  )
  return [`(${hasWords})`, ...phoneTests].join(' OR ')
}

/** The digits that the national and the international form of a number share. */
function phoneSearchDigits(query: string): string | null {
  const typed = [...query].filter(character => !PHONE_SEPARATORS.includes(character)).join('')
  if (!/^\d+$/.test(typed)) return null
  const withoutZeros = (digits: string) => digits.replace(/^0+/, '')
  const digits = withoutZeros(typed)
  // A country code has one to three digits, and the query does not say how many.
  const cuts = /^\D*\+/.test(query) || typed.startsWith('00') ? [3, 2, 1] : []
  const national = cuts
    .map(cut => withoutZeros(digits.slice(cut)))
    .find(rest => rest.length >= MIN_NATIONAL_DIGITS)
  return national ?? (digits.length >= MIN_SEARCH_DIGITS ? digits : null)
}

function phoneDigitsSql(column: string): string {
  return PHONE_SEPARATORS.reduce(
    (sql, separator) => `replace(${sql}, char(${separator.charCodeAt(0)}), '')`,
    column,
  )
}
