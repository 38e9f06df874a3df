import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { findAppFolder } from './browser/appFolder.ts'
import type { Dictionary, SpellingAnswer, SpellingQuestion } from './spellingThread.ts'
import { workerEntry } from './workerEntry.ts'

/** The packages that are named otherwise than their language. English takes American and British words. */
const PACKAGES: Record<string, string> = { en: 'en-US', 'en-gb': 'en-US', pt: 'pt-BR' }

let isEnabled = true
let languages: string[] = []
let ownWords: string[] = []
let thread: Worker | null = null
let asked = 0
const open = new Map<number, (found: string[] | null) => void>()

/** Knows the words of the languages that the user writes in. */
export const spelling = {
  setEnabled(enabled: boolean): void {
    isEnabled = enabled
  },
  setLanguages(chosen: string[]): void {
    languages = chosen
  },
  setOwnWords(words: string[]): void {
    ownWords = words
  },
  availableLanguages: () => [...new Set(findDictionaries().map(({ language }) => language))],

  /** Null for a word that is right in one of the languages, or when nothing is known of it. */
  suggestionsFor: (word: string): Promise<string[] | null> => ask({ word }),

  /** The browser underlines nothing, so a page asks which of its words to mark. */
  misspelledAmong: async (words: string[]): Promise<string[]> => (await ask({ words })) ?? [],
}

function ask(question: Pick<SpellingQuestion, 'word' | 'words'>): Promise<string[] | null> {
  const dictionaries = isEnabled
    ? findDictionaries().filter(({ language }) => languages.includes(language))
    : []
  if (dictionaries.length === 0) return Promise.resolve(null)
  const { promise, resolve } = Promise.withResolvers<string[] | null>()
  open.set(++asked, resolve)
  thread ??= startThread()
  thread.postMessage({ ...question, id: asked, dictionaries, ownWords } satisfies SpellingQuestion)
  return promise
}

function startThread(): Worker {
  const started = new Worker(workerEntry('./spellingThread.ts', import.meta.url))
  started.on('message', ({ id, found }: SpellingAnswer) => {
    open.get(id)?.(found)
    open.delete(id)
  })
  started.on('error', error => console.error('The spelling can not be checked:', error))
  started.on('exit', () => {
    thread = null
    for (const answer of open.values()) answer(null)
    open.clear()
  })
  started.unref()
  return started
}

/** They come as npm packages. */
function findDictionaries(): Dictionary[] {
  const packages = join(findAppFolder(), 'node_modules')
  return readdirSync(packages).flatMap(name => {
    const code = /^dictionary-(.+)$/.exec(name)?.[1]
    return code ? { language: PACKAGES[code] ?? code, file: join(packages, name, 'index') } : []
  })
}
