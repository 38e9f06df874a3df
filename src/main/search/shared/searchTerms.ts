import { numberPattern } from './numberForms.ts'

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
/**
 * Letters that some write as others, or have no key for, by the languages that know them. The index keeps them apart,
 * all but those with an umlaut or a ring, of which it holds the bare letter.
 */
const ALPHABETS: { letters: Record<string, string>; typed?: RegExp }[] = [
  // "ue" is no "ü" in "neue" or "blue", and "oe" none in "soeur".
  {
    letters: { ä: 'ae', ö: 'oe', ü: 'ue', ß: 'ss' },
    typed: /ss|(?<![aeiouq])[aou]e(?=[^aeiou\P{L}])/u,
  },
  { letters: { æ: 'ae', ø: 'oe', å: 'aa' }, typed: /[ao]e/ },
  { letters: { œ: 'oe' } },
  { letters: { ø: 'o' } },
  { letters: { ł: 'l' } },
  { letters: { ı: 'i' } },
  { letters: { ё: 'е' } },
]
const UNTYPED_LETTERS = new RegExp(`[${ALPHABETS.flatMap(({ letters }) => Object.keys(letters)).join('')}]`)
const MAX_VARIED_PLACES = 3
/** The last is a letter to the index, as in Ukrainian "п’ять". */
const APOSTROPHES = /['’ʼ]/g

/** Scripts that write the article, "and", "in" or "to" as one word with the next, and vowels as marks, or not at all. */
const JOINING_SCRIPTS = [
  { letter: /\p{Script=Arabic}/u, article: /^[وفب]?ال|^لل/u, joined: 'ال و وال ب بال ل لل ف ك' },
  { letter: /\p{Script=Hebrew}/u, article: /^ה/u, joined: 'ה ו וה ב ל מ מה ש שה כ' },
]
const SHORTEST_STEM = 3
const SHORTEST_WITH_ENDING = 4
const LONGEST_ENDING = 3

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

/** The term's other spellings, in lower case: "Müller" is found as "mueller", "Łódź" as "lodz", and the reverse. */
export function spellingVariants(term: string): string[] {
  const composed = term.normalize('NFC')
  const base = composed.toLowerCase().replaceAll('i\u0307', 'i')
  const known = ALPHABETS.filter(
    ({ letters }) =>
      !UNTYPED_LETTERS.test(base) || Object.keys(letters).some(letter => base.includes(letter)),
  )
  const variants = new Set([
    base,
    ...known.flatMap(alphabet => variedSpellings(base, alphabet)),
    ...joinedForms(base),
    ...["'", 'ʼ'].map(apostrophe => base.replace(APOSTROPHES, apostrophe)),
  ])
  // Of Latin letters, the index drops the marks in either form.
  variants.add(base.replace(/\P{Script=Latin}+/gu, text => text.normalize('NFD')))
  if (term === composed) variants.delete(composed.toLowerCase())
  return [...variants]
}

/** Each place of one of the letters in either way, or all alike where there are many. */
function variedSpellings(term: string, { letters, typed }: (typeof ALPHABETS)[number]): string[] {
  const plain = typed?.source ?? Object.values(letters).join('|')
  const places = new RegExp(`${Object.keys(letters).join('|')}|${plain}`, 'gu')
  const count = term.match(places)?.length ?? 0
  const write = (isPlain: (place: number) => boolean) => {
    let place = 0
    return term.replace(places, found => {
      const [letter, written] = Object.entries(letters).find(pair => pair.includes(found))!
      return isPlain(place++) ? written : letter
    })
  }
  // A capital "I" is an "i" to the index, also where it begins a name with more than one "ı".
  if (count > MAX_VARIED_PLACES) return [() => true, () => false, (place: number) => place === 0].map(write)
  return Array.from({ length: 2 ** count }, (_, bits) => write(place => ((bits >> place) & 1) === 0))
}

/** Behind each joined beginning, also as the index holds a word with vowel signs: it breaks words there. */
function joinedForms(term: string): string[] {
  const script = JOINING_SCRIPTS.find(({ letter }) => letter.test(term))
  if (!script) return []
  const stem = stemOf(term)
  if (stem.length < SHORTEST_STEM) return [stem]
  const broken = [...stem].slice(1).map((_, at) => `${stem.slice(0, at + 1)} ${stem.slice(at + 1)}`)
  // Many leave the hamza out, and the dots at the end.
  const spelled = lookalikes(stem[0]!).flatMap(first =>
    lookalikes(stem.at(-1)!).map(last => first + stem.slice(1, -1) + last),
  )
  const forms = /^\p{L}+$/u.test(stem)
    ? [...spelled, ...broken, stem.replace(/[^اوي](?=.)/gu, '$& ')]
    : [stem]
  return ['', ...script.joined.split(' ')].flatMap(beginning => forms.map(form => beginning + form))
}

/** What a word has in common with its other forms, such as "книг" of "книга". Null for a short one, or what is no word. */
export function beginningOfForms(word: string): string | null {
  const composed = word.normalize('NFC')
  const { length } = composed
  const isPlain = /^\p{L}+$/u.test(composed) && !JOINING_SCRIPTS.some(({ letter }) => letter.test(composed))
  if (!isPlain || length < SHORTEST_WITH_ENDING) return null
  return composed.slice(0, -Math.min(LONGEST_ENDING, Math.max(1, Math.floor(length / 3))))
}

/** Without vowel signs and a joined article, where enough of the word is left. */
function stemOf(term: string): string {
  const script = JOINING_SCRIPTS.find(({ letter }) => letter.test(term))
  if (!script) return term
  const word = term.replace(/\p{M}/gu, '')
  const stem = word.replace(script.article, '')
  return stem.length < SHORTEST_STEM ? word : stem
}

/** Letters by the plain one that the index or a hurried writer has for them. */
const LOOKALIKES = Map.groupBy(
  [
    ...'ıłøأإآةى',
    ...charactersBetween(0xc0, 0x250),
    ...charactersBetween(0x370, 0x460),
    ...charactersBetween(0x1e00, 0x2000),
  ],
  letter => bareLetter(letter),
)

function charactersBetween(from: number, to: number): string[] {
  return Array.from({ length: to - from }, (_, at) => String.fromCharCode(from + at)).filter(one =>
    /\p{L}/u.test(one),
  )
}

function bareLetter(letter: string): string {
  const bare = letter.normalize('NFD')[0]!.toLowerCase()
  return { ı: 'i', ł: 'l', ø: 'o', ة: 'ه', ى: 'ي' }[bare] ?? bare
}

function lookalikes(letter: string): string[] {
  const bare = bareLetter(letter)
  return [bare, ...(LOOKALIKES.get(bare) ?? [])]
}

/**
 * A pattern, to be used with the flags "iu", for the term in each spelling that the search finds. Like the search, it
 * finds a word by its beginning; with `isInside` also in the middle of another.
 */
export function termPattern(term: string, isInside = false): string {
  const joins = JOINING_SCRIPTS.some(({ letter }) => letter.test(term)) || hasUnsegmentedScript(term)
  const start = isInside || joins || !/^[\p{L}\p{N}]/u.test(term) ? '' : '(?<![\\p{L}\\p{M}\\p{N}])'
  const pairs = ALPHABETS.flatMap(({ letters }) => Object.entries(letters)).filter(
    ([, written]) => written.length > 1,
  )
  const number = numberPattern(term)
  if (number) return start + number
  const patternOf = (letter: string) => {
    if (/['’ʼ]/.test(letter)) return "['’ʼ]"
    if (!/[\p{L}\p{N}]/u.test(letter)) return letter.replace(/[.*+?^${}()|[\]\\/]/g, '\\$&')
    const alike = lookalikes(letter)
    const written = alike.length > 1 ? `[${alike.join('')}]` : `(?:${unicodeForms(letter).join('|')})`
    // Scripts without blanks break lines inside of words.
    return `${written}\\p{M}*${UNSEGMENTED.test(letter) ? '\\s?' : ''}`
  }
  const word = stemOf(term.normalize('NFC').toLowerCase().replaceAll('i\u0307', 'i'))
  const spelled = word.replace(/[ao]e|ue|ss|./gsu, found => {
    const others = pairs.flatMap(pair => (pair.includes(found) ? pair.filter(one => one !== found) : []))
    const pattern = [...found].map(patternOf).join('')
    return others.length > 0 ? `(?:${[pattern, ...new Set(others)].join('|')})` : pattern
  })
  return start + spelled
}
