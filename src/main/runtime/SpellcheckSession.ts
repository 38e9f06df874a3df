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

interface SpellcheckSettings {
  spellcheckEnabled?: unknown
  spellcheckLanguages?: unknown
}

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
    applySpellcheckToSession(session, { spellcheckEnabled, spellcheckLanguages }, getLocale())
    spelling.setOwnWords(readSetting(runtimeSettings.ownWords).filter(word => typeof word === 'string'))
  } catch (error) {
    console.warn('Failed to apply spell-check settings:', error)
  }
}

/** From now on the word is right in every language. */
export function addToDictionary(word: string): void {
  writeSetting(runtimeSettings.ownWords, [...readSetting(runtimeSettings.ownWords), word])
  applySpellcheckSettings()
}

/** The chosen languages, or the app's own when none are chosen, as far as there are dictionaries. */
export function applySpellcheckToSession(
  target: SpellcheckSession,
  { spellcheckEnabled, spellcheckLanguages }: SpellcheckSettings,
  locale: string,
): void {
  const isEnabled = spellcheckEnabled !== false
  target.setSpellCheckerEnabled(isEnabled)
  if (!isEnabled) {
    target.setSpellCheckerLanguages([])
    return
  }
  const chosen = Array.isArray(spellcheckLanguages)
    ? spellcheckLanguages.filter(code => typeof code === 'string')
    : []
  const available = target.availableSpellCheckerLanguages
  const languages = (chosen.length > 0 ? chosen : [locale])
    .flatMap(code => mapAppLocaleToSpellcheckLang(code) ?? [])
    .filter(language => available.length === 0 || available.includes(language))
  target.setSpellCheckerLanguages([...new Set(languages)])
}
