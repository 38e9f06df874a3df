import { numberForms } from './shared/numberForms.ts'
import {
  hasUnsegmentedScript,
  MAX_SEARCH_TEXT_LENGTH,
  PHRASES,
  spellingVariants,
  stripFtsSyntax,
} from './shared/searchTerms.ts'

const WORD_CHARACTER = /[\p{L}\p{N}\p{Co}]/u
const SHORTEST_GUESSED_BEGINNING = 4
/** A year, or as long as a postcode: hardly meant as an amount. */
const UNGROUPED_NUMBER = /^((19|20)\d\d|\d{5,6})$/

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

/** A phrase for FTS5, or the beginning of a word, in each spelling that the index may hold. */
function phrasesOf(term: string, ending: '' | '*'): string[] {
  return [term, ...spellingVariants(term)].map((spelling, at) => {
    // Another spelling of a short word, such as "før" for "for", would begin too many others.
    const isPrefix = ending && (at === 0 || spelling.length >= SHORTEST_GUESSED_BEGINNING)
    return `"${spelling.replaceAll('"', '""')}"${isPrefix ? '*' : ''}`
  })
}

/** For words that stand one behind the other, the last by its beginning; null where the index can't tell. */
export function beginningQuery(text: string): string | null {
  const isIndexed = WORD_CHARACTER.test(text) && !hasUnsegmentedScript(text)
  return isIndexed ? phrasesOf(stripFtsSyntax(text), '*').join(' OR ') : null
}

/** Finds all of the terms, each in any of its spellings. */
export function matchAll(terms: readonly string[][]): string {
  const parts = terms.map(phrases => (phrases.length > 1 ? `(${phrases.join(' OR ')})` : phrases[0]!))
  // FTS5 takes no group behind a mere blank.
  return parts.join(parts.some(part => part.startsWith('(')) ? ' AND ' : ' ')
}

export interface SearchedTerms {
  /** What the index can find: phrases exactly, words by their beginning. */
  indexed: string[][]
  /** The same without what may mean something else, such as "2 024" for "2024". */
  asTyped: string[][]
  /** What only a search in the text itself finds: scripts without blanks between words are one long word to the index. */
  literal: string[]
}

/** `otherForms` are those of some words that the index holds. */
export function splitSearchTerms(
  input: string,
  otherForms: ReadonlyMap<string, string[]> = new Map(),
): SearchedTerms {
  const { phrases, words } = parseSearchTerms(input.slice(0, MAX_SEARCH_TEXT_LENGTH))
  // The index holds no "&" or "-", and joined by AND such a term would let the words beside it find nothing.
  const hasWords = WORD_CHARACTER.test(input)
  const isIndexed = (term: string) => !hasUnsegmentedScript(term) && (WORD_CHARACTER.test(term) || !hasWords)
  const exact = phrases.filter(isIndexed).map(phrase => phrasesOf(phrase, ''))
  const beginnings = words.filter(isIndexed).map(word => {
    const forms = numberForms(word, words.join(' ')).flatMap(form => phrasesOf(form, '*'))
    const typed = phrasesOf(word, '*')
    const others = (otherForms.get(word) ?? []).map(form => `"${form}"`)
    return {
      asTyped: UNGROUPED_NUMBER.test(word) ? typed : [...typed, ...forms],
      all: [...typed, ...forms, ...others],
    }
  })
  return {
    indexed: [...exact, ...beginnings.map(({ all }) => all)],
    asTyped: [...exact, ...beginnings.map(({ asTyped }) => asTyped)],
    literal: [...new Set([...phrases, ...words].filter(hasUnsegmentedScript))],
  }
}
