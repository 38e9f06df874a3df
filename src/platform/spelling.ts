import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Hunspell, HunspellFactory } from 'hunspell-asm'
import { findAppFolder } from './browser/appFolder.ts'

/** The packages that are named otherwise than their language. */
const PACKAGES: Record<string, string> = { en: 'en-US', 'pt-br': 'pt-BR' }
const MAX_SUGGESTIONS = 5

interface Dictionary {
  /** As the app names it, such as "de" or "en-US". */
  language: string
  /** Path without its ending. */
  file: string
}

let isEnabled = true
let languages: string[] = []
let factory: Promise<HunspellFactory> | null = null
const checkers = new Map<string, Promise<Hunspell>>()

/** Knows the words of the languages that the user writes in. */
export const spelling = {
  setEnabled(enabled: boolean): void {
    isEnabled = enabled
  },
  setLanguages(chosen: string[]): void {
    languages = chosen
  },
  availableLanguages: () => findDictionaries().map(({ language }) => language),

  /** Null for a word that is right in one of the languages, or when nothing is known of it. */
  async suggestionsFor(word: string): Promise<string[] | null> {
    const all = await chosenCheckers()
    if (!all.length || all.some(checker => checker.spell(word))) return null
    return [...new Set(all.flatMap(checker => checker.suggest(word)))].slice(0, MAX_SUGGESTIONS)
  },

  /** The browser underlines nothing, so a page asks which of its words to mark. */
  async misspelledAmong(words: string[]): Promise<string[]> {
    const all = await chosenCheckers()
    return all.length ? words.filter(word => !all.some(checker => checker.spell(word))) : []
  },

  addWord(word: string): void {
    for (const checker of checkers.values()) checker.then(({ addWord }) => addWord(word)).catch(() => {})
  },
}

function chosenCheckers(): Promise<Hunspell[]> {
  const chosen = isEnabled ? findDictionaries().filter(({ language }) => languages.includes(language)) : []
  return Promise.all(chosen.map(openDictionary))
}

/** They come as npm packages. */
function findDictionaries(): Dictionary[] {
  const packages = join(findAppFolder(), 'node_modules')
  return readdirSync(packages).flatMap(name => {
    const code = /^dictionary-(.+)$/.exec(name)?.[1]
    return code ? { language: PACKAGES[code] ?? code, file: join(packages, name, 'index') } : []
  })
}

function openDictionary({ language, file }: Dictionary): Promise<Hunspell> {
  const opened = checkers.get(language) ?? loadChecker(language, file)
  checkers.set(language, opened)
  return opened
}

async function loadChecker(language: string, file: string): Promise<Hunspell> {
  factory ??= loadLibrary()
  const { mountBuffer, create } = await factory
  const [rules, words] = ['aff', 'dic'].map(ending =>
    mountBuffer(readFileSync(`${file}.${ending}`), `${language}.${ending}`),
  )
  return create(rules!, words!)
}

/** The library ends the process with the next error that nobody caught, wherever it comes from. */
async function loadLibrary(): Promise<HunspellFactory> {
  const { loadModule } = await import('hunspell-asm')
  const listeners = process.listeners('uncaughtException')
  const library = await loadModule()
  for (const listener of process.listeners('uncaughtException')) {
    if (!listeners.includes(listener)) process.off('uncaughtException', listener)
  }
  return library
}
