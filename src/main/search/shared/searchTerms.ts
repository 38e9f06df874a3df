/** How the search reads what the user typed. The pages mark found words by the same rules. */

/** Every word adds to the statement, and SQLite refuses one that is too deep. What lies beyond is not searched for. */
export const MAX_SEARCH_TEXT_LENGTH = 500

const QUERY_SYNTAX = /[\^*()[\]{}\\\p{Cc}]/gu
/** One between Hebrew letters is a part of the word, as in דו"ח. */
const QUOTE = String.raw`(?:(?<!\p{Script=Hebrew})"|"(?!\p{Script=Hebrew}))`
const QUOTES = new RegExp(QUOTE, 'gu')
/** What stands in double quotes. */
export const PHRASES = new RegExp(`${QUOTE}((?:(?!${QUOTE}).)*)${QUOTE}`, 'gsu')
/** Scripts that put no blanks between words, and emoji, which the index leaves out: one character may be a word. */
const UNSEGMENTED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}\p{Emoji_Presentation}]|\p{Extended_Pictographic}\ufe0f/u
const UMLAUTS: Record<string, string> = { ä: 'ae', ö: 'oe', ü: 'ue' }
const MAX_VARIED_I = 3

export function stripFtsSyntax(text: string): string {
  return text.replace(QUERY_SYNTAX, ' ').replace(QUOTES, ' ').replace(/\s+/g, ' ').trim()
}

export const withoutQuotes = (text: string): string => text.replace(QUOTES, '')

export function hasUnsegmentedScript(text: string): boolean {
  return UNSEGMENTED.test(text)
}

/** A single letter would find nearly everything. */
export function isSearchableText(text: string): boolean {
  const { length } = text.trim()
  return length >= 2 || (length === 1 && hasUnsegmentedScript(text))
}

/** In the names of files, macOS writes a letter and its mark as two characters. */
export const unicodeForms = (term: string): string[] => [
  ...new Set([term.normalize('NFC'), term.normalize('NFD')]),
]

/** The term's other spellings, in lower case: "Müller" is found as "mueller", "Straße" as "strasse". */
export function spellingVariants(term: string): string[] {
  const composed = term.normalize('NFC')
  const base = composed.toLowerCase()
  const forms = new Set([base, base.replace(/[äöü]/g, umlaut => UMLAUTS[umlaut]!)])
  const variants = new Set(forms)
  for (const form of forms) {
    variants.add(form.replaceAll('ß', 'ss'))
    variants.add(form.replaceAll('ss', 'ß'))
  }
  for (const spelling of turkishIVariants(base)) variants.add(spelling)
  // Of Latin letters, the index drops the marks in either form.
  variants.add(base.replace(/\P{Script=Latin}+/gu, text => text.normalize('NFD')))
  if (term === composed) variants.delete(base)
  return [...variants]
}

/**
 * The index keeps a dotless "ı" as written but folds every capital to "i", so a term
 * asks for both at each place. Empty for a term without either.
 */
function turkishIVariants(term: string): string[] {
  const characters = [...term.replaceAll('i\u0307', 'i')]
  const places = [...characters.keys()].filter(at => characters[at] === 'i' || characters[at] === 'ı')
  const write = (letterAt: (place: number, order: number) => string) => {
    const written = [...characters]
    for (const [order, place] of places.entries()) written[place] = letterAt(place, order)
    return written.join('')
  }
  if (places.length === 0) return []
  if (places.length <= MAX_VARIED_I) {
    const count = 2 ** places.length
    return Array.from({ length: count }, (_, bits) =>
      write((_place, order) => ((bits >> order) & 1 ? 'ı' : 'i')),
    )
  }
  const isWordStart = (place: number) => place === 0 || !/\p{L}/u.test(characters[place - 1]!)
  return [(place: number) => characters[place]!, () => 'i', () => 'ı'].flatMap(letterAt => [
    write(letterAt),
    write(place => (isWordStart(place) ? 'i' : letterAt(place))),
  ])
}
