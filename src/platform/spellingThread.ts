import { readFileSync } from 'node:fs'
import { parentPort } from 'node:worker_threads'
import { type Hunspell, type HunspellFactory, loadModule } from 'hunspell-asm'

// Reading a dictionary takes up to a second, and so may finding suggestions: the main thread answers every window.

const MAX_SUGGESTIONS = 5

export interface Dictionary {
  /** As the app names it, such as "de" or "en-US". Several dictionaries may serve one. */
  language: string
  /** Path without its ending. */
  file: string
}

export interface SpellingQuestion {
  id: number
  dictionaries: Dictionary[]
  /** Right in every language. */
  ownWords: string[]
  /** Which of them are in no dictionary? */
  words?: string[]
  /** What could it mean? */
  word?: string
}

export interface SpellingAnswer {
  id: number
  /** Null for a word that is right in one of the languages, or when nothing is known of it. */
  found: string[] | null
}

let library: Promise<HunspellFactory> | null = null
const checkers = new Map<string, Promise<Hunspell>>()
const taught = new WeakMap<Hunspell, Set<string>>()
/** With the only apostrophe that every dictionary knows. */
const plain = (word: string) => word.replaceAll('’', "'")

parentPort!.on('message', async ({ id, dictionaries, ownWords, words = [], word }: SpellingQuestion) => {
  const chosen = await Promise.all(dictionaries.map(openDictionary))
  for (const checker of chosen) teach(checker, ownWords)
  const letters = lettersOf(dictionaries)
  const isKnown = (one: string) => !letters.test(one) || chosen.some(checker => checker.spell(plain(one)))
  let found: string[] | null = words.filter(one => !isKnown(one))
  if (word !== undefined) found = isKnown(word) ? null : suggestionsOf(chosen, word)
  parentPort!.postMessage({ id, found } satisfies SpellingAnswer)
})

/** A Hebrew word is none of those that an English dictionary could know. */
function lettersOf(dictionaries: Dictionary[]): RegExp {
  const scripts = dictionaries.map(
    ({ language }) => `\\p{Script=${new Intl.Locale(language).maximize().script}}`,
  )
  return new RegExp(`[${scripts.join('')}]`, 'u')
}

function suggestionsOf(chosen: Hunspell[], word: string): string[] {
  return [...new Set(chosen.flatMap(checker => checker.suggest(plain(word))))].slice(0, MAX_SUGGESTIONS)
}

function teach(checker: Hunspell, ownWords: string[]): void {
  const known = taught.get(checker) ?? new Set()
  for (const word of ownWords) if (!known.has(word)) checker.addWord(plain(word))
  taught.set(checker, new Set(ownWords))
}

function openDictionary({ file }: Dictionary): Promise<Hunspell> {
  const opened = checkers.get(file) ?? loadChecker(file)
  checkers.set(file, opened)
  return opened
}

async function loadChecker(file: string): Promise<Hunspell> {
  library ??= loadModule()
  const { mountBuffer, create } = await library
  const [rules, words] = ['aff', 'dic'].map(ending => mountBuffer(readFileSync(`${file}.${ending}`)))
  return create(rules!, words!)
}
