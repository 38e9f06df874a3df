import { hasUnsegmentedScript, PHRASES, spellingVariants, stripFtsSyntax } from './shared/searchTerms.ts'

const WORD_CHARACTER = /[\p{L}\p{N}\p{Co}]/u

interface SearchTerms {
  /** What stood in double quotes. */
  phrases: string[]
  words: string[]
}

export function parseSearchTerms(input: string): SearchTerms {
  const phrases = [...input.matchAll(PHRASES)].map(([, phrase]) => stripFtsSyntax(phrase!))
  const words = stripFtsSyntax(input.replace(PHRASES, ' ')).split(' ')
  const isText = (text: string) => text !== ''
  return { phrases: phrases.filter(isText), words: words.filter(isText) }
}

/** The MATCH expression that finds all of the terms: phrases exactly, words by their beginning. */
function ftsQueryOf({ phrases, words }: SearchTerms): string {
  const parts = [
    ...phrases.map(phrase => alternatives(phrase, '')),
    ...words.map(word => alternatives(word, '*')),
  ]
  // FTS5 takes no group behind a mere blank.
  return parts.join(parts.some(part => part.startsWith('(')) ? ' AND ' : ' ')
}

function alternatives(term: string, ending: '' | '*'): string {
  const spellings = [term, ...spellingVariants(term)].map(
    spelling => `"${spelling.replaceAll('"', '""')}"${ending}`,
  )
  return spellings.length > 1 ? `(${spellings.join(' OR ')})` : spellings[0]!
}

/**
 * What the index can find, and the terms that only a search in the text itself finds: scripts without blanks
 * between words are one long word to the index.
 */
export function splitFtsQuery(input: string): { ftsQuery: string; literalTerms: string[] } {
  const { phrases, words } = parseSearchTerms(input)
  // The index holds no "&" or "-", and joined by AND such a term would let the words beside it find nothing.
  const hasWords = WORD_CHARACTER.test(input)
  const isIndexed = (term: string) => !hasUnsegmentedScript(term) && (WORD_CHARACTER.test(term) || !hasWords)
  return {
    ftsQuery: ftsQueryOf({ phrases: phrases.filter(isIndexed), words: words.filter(isIndexed) }),
    literalTerms: [...new Set([...phrases, ...words].filter(hasUnsegmentedScript))],
  }
}

const RANKING_COLUMNS = ['date', 'last_email_date', 'email_count_to', 'email_count_from']

/** Lets a column of the search options into SQL, where ORDER BY takes no bound names. */
export function rankingColumn(value: string | null | undefined): string | null {
  if (value === null || value === undefined) return null
  if (!RANKING_COLUMNS.includes(value)) throw new Error(`Invalid FTS ranking column: ${value}`)
  return value
}

/** The same for a number: within its bounds, and the fallback for what is none. */
export function boundedNumber(value: unknown, fallback: number, min: number, max: number): number {
  const number = Number(value ?? fallback)
  return Number.isFinite(number) ? Math.min(Math.max(number, min), max) : fallback
}
