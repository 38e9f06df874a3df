/*
 * Chooses the spell checker's languages and own words from the settings. Languages the user chose
 * win; otherwise the app's language is joined by those recognised in recent mail previews by
 * counting frequent words. Changes to the settings or the dictionary take effect through
 * applySpellcheckSettings, which reads everything afresh.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { readSetting, writeSetting } from '#main/foundation/settings.ts'
import { getLocale, mapAppLocaleToSpellcheckLang } from '#main/i18n/mainI18n.ts'
import { session } from '#platform/session.ts'
import { spelling } from '#platform/spelling.ts'
import type { Session } from '#platform/types.ts'
import type { Handlers } from './requests.ts'
import { runtimeSettings } from './settings.ts'

type SpellcheckSession = Pick<
  Session,
  'setSpellCheckerEnabled' | 'setSpellCheckerLanguages' | 'availableSpellCheckerLanguages'
>

/**
 * Typed as unknown because stored values may have any shape; applySpellcheckToSession checks them
 * before use.
 */
interface SpellcheckSettings {
  spellcheckEnabled?: unknown
  spellcheckLanguages?: unknown
}

/** Words that hardly a text in that language does without, and that others lack. */
const FREQUENT_WORDS: Record<string, string> = {
  bg: 'и на за не се да от това',
  cs: 'že není jsem jako nebo pro byl prosím',
  da: 'og jeg ikke af til mig nogen hvad',
  de: 'und ich sie nicht das ist für mit',
  en: 'the and you for with this have from',
  es: 'el los una por con que gracias para',
  fr: 'et vous les pour dans est une des',
  hu: 'és hogy nem egy az van meg kérem',
  it: 'che per non una sono il grazie della',
  nb: 'og jeg ikke av til meg noen hva',
  nl: 'het een van en niet voor dat wij',
  pl: 'nie się jest że oraz jak proszę dla',
  pt: 'não para uma você com obrigado os em',
  ro: 'și nu este pentru care sunt vă mai',
  sv: 'och jag inte är att för med det',
  tr: 've bir bu için değil ile çok olarak',
  uk: 'і що не та це для від як',
}
const SEEN_MAILS = 300
/**
 * Fewer hits than this say too little, as short words such as 'die' or 'me' turn up in several
 * languages.
 */
const MIN_WORDS = 3
/** A single newsletter makes nobody write in its language. */
const MIN_SHARE = 0.1

export const spellcheckRequests = {
  'spelling:misspelled': (_event, words) => spelling.misspelledAmong(words),
  'apply-spellcheck-settings': () => {
    applySpellcheckSettings()
    return true
  },
} satisfies Handlers

/** Brings the spell checker of all windows in line with the settings and the app's language. */
export function applySpellcheckSettings(): void {
  try {
    const spellcheckEnabled = readSetting(runtimeSettings.spellcheckEnabled)
    const spellcheckLanguages = readSetting(runtimeSettings.spellcheckLanguages)
    applySpellcheckToSession(
      session,
      { spellcheckEnabled, spellcheckLanguages },
      getLocale(),
      languagesOfMails,
    )
    // The setting replaces the checker's whole list, and entries that are not strings are left
    // out.
    spelling.setOwnWords(readSetting(runtimeSettings.ownWords).filter(word => typeof word === 'string'))
  } catch (error) {
    console.warn('Failed to apply spell-check settings:', error)
  }
}

/** From now on the word is right in every language. */
export function addToDictionary(word: string): void {
  // The word is stored first because applySpellcheckSettings takes the list from the settings.
  writeSetting(runtimeSettings.ownWords, [...readSetting(runtimeSettings.ownWords), word])
  applySpellcheckSettings()
}

/** Those of the newest mails, since many write in another language than the app speaks. */
function languagesOfMails(): string[] {
  // Empty previews are excluded in the query, so they don't use up the limit.
  const newest = `SELECT mail_preview FROM mails WHERE mail_preview <> '' ORDER BY pid DESC LIMIT ${SEEN_MAILS}`
  // Without an open database there are simply no languages from mails.
  const texts = db ? db.prepare<[], string>(newest).pluck().all() : []
  const found = texts.flatMap(text => languageOf(text) ?? [])
  const counts = Map.groupBy(found, language => language)
  // The share is taken of the recognised mails, not of all that were read: with 40 recognised a
  // language needs 4, and 3 are too few.
  return [...counts]
    .filter(([, { length }]) => length >= found.length * MIN_SHARE)
    .map(([language]) => language)
}

function languageOf(text: string): string | undefined {
  // Each word counts once however often it occurs. A text without letters makes match return null,
  // which gives an empty set and so no hits.
  const words = new Set(text.toLowerCase().match(/\p{L}+/gu))
  const [best, next] = Object.entries(FREQUENT_WORDS)
    .map(([language, frequent]) => ({
      language,
      hits: frequent.split(' ').filter(word => words.has(word)).length,
    }))
    .sort((a, b) => b.hits - a.hits)
  // A tie yields nothing, since near relatives share words: 'og jeg ikke til' scores four in both
  // Danish and Norwegian, so neither is taken.
  return best!.hits >= MIN_WORDS && best!.hits > next!.hits ? best!.language : undefined
}

/** The chosen languages; when none are chosen, the app's own and those of the mails. As far as there are dictionaries. */
export function applySpellcheckToSession(
  target: SpellcheckSession,
  { spellcheckEnabled, spellcheckLanguages }: SpellcheckSettings,
  locale: string,
  languagesOfMails = (): string[] => [],
): void {
  // Only a literal false switches the checker off; a missing or odd value leaves it on.
  const isEnabled = spellcheckEnabled !== false
  target.setSpellCheckerEnabled(isEnabled)
  if (!isEnabled) {
    target.setSpellCheckerLanguages([])
    return
  }
  // Codes that are not strings are dropped here, so a list of nothing but such entries counts as
  // no choice.
  const chosen = Array.isArray(spellcheckLanguages)
    ? spellcheckLanguages.filter(code => typeof code === 'string')
    : []
  const available = target.availableSpellCheckerLanguages
  // The mails are read only if nothing was chosen. An empty list of available dictionaries means
  // no filtering, not that every language is refused.
  const languages = (chosen.length > 0 ? chosen : [locale, ...languagesOfMails()])
    .flatMap(code => mapAppLocaleToSpellcheckLang(code) ?? [])
    .filter(language => available.length === 0 || available.includes(language))
  // Different codes can map to the same dictionary; the set keeps the first, so the app's language
  // stays ahead of those from mails.
  target.setSpellCheckerLanguages([...new Set(languages)])
}
