import assert from 'node:assert/strict'
import { test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { provideSettings, writeSetting } from '#main/foundation/settings.ts'
import { spelling } from '#platform/spelling.ts'
import { openTestDatabase } from '#test/database.ts'
import { createMemorySettings } from '#test/profile.ts'
import { addToDictionary, applySpellcheckSettings, applySpellcheckToSession } from './SpellcheckSession.ts'
import { runtimeSettings } from './settings.ts'

const available = ['en-US', 'pt-BR', 'de']

/**
 * In the third row 'en' becomes en-US, 'pt' and 'pt-br' both become pt-BR and are merged, and 5 is
 * dropped. A choice without a dictionary gives an empty list rather than the app's language, but
 * with no known dictionaries at all it is passed on unfiltered.
 */
const cases: [settings: object, locale: string, available: string[], isEnabled: boolean, string[]][] = [
  [{}, 'de', available, true, ['de']],
  [{}, 'fi', available, true, []],
  [{ spellcheckLanguages: ['en', 'pt', 'pt-br', 5] }, 'de', available, true, ['en-US', 'pt-BR']],
  [{ spellcheckLanguages: ['it'] }, 'de', available, true, []],
  [{ spellcheckLanguages: ['it'] }, 'de', [], true, ['it']],
  [{ spellcheckEnabled: false, spellcheckLanguages: ['en'] }, 'de', available, false, []],
]

for (const [settings, locale, dictionaries, isEnabled, languages] of cases) {
  test(`${JSON.stringify(settings)} in ${locale} with ${dictionaries.length} dictionaries`, () => {
    const result: unknown[] = []
    const session = {
      availableSpellCheckerLanguages: dictionaries,
      // Both setters push into one array, so the comparison also fixes their order: first the
      // switch, then the languages.
      setSpellCheckerEnabled: (value: boolean) => result.push(value),
      setSpellCheckerLanguages: (value: string[]) => result.push(value),
    }
    applySpellcheckToSession(session, settings, locale)
    assert.deepEqual(result, [isEnabled, languages])
  })
}

test('a word that was added to the dictionary is right after the next start, too', async () => {
  provideSettings(createMemorySettings({ appSettings: { compose: { spellcheckLanguages: ['en'] } } }))
  addToDictionary('Pendravell')
  // Empties the checker's own list as a new start would, so that only the stored setting can bring
  // the word back.
  spelling.setOwnWords([])
  applySpellcheckSettings()
  assert.deepEqual(await spelling.misspelledAmong(['Pendravell', 'recieve']), ['recieve'])
})

test('German words are right on an English desktop where the mails are German, until the user has chosen', async t => {
  const database = openTestDatabase()
  t.after(database.close)
  const insert = db.prepare('INSERT INTO mails (uid, mail_preview) VALUES (?, ?)')
  // The first text has four of the frequent German words (ich, und, für, sie) and the second six,
  // both above the minimum of three.
  const texts = ['Ich habe die Rechnung und den Vertrag für Sie', 'Das ist nicht für mich, und ich weiß es']
  for (const [i, text] of texts.entries()) insert.run(i + 1, text)
  applySpellcheckSettings()
  const words = ['Rechnung', 'invoice', 'Rechnnung']
  assert.deepEqual(await spelling.misspelledAmong(words), ['Rechnnung'])
  // An explicit choice replaces the languages found in the mails, so 'Rechnung' turns wrong as
  // well.
  writeSetting(runtimeSettings.spellcheckLanguages, ['en'])
  applySpellcheckSettings()
  assert.deepEqual(await spelling.misspelledAmong(words), ['Rechnung', 'Rechnnung'])
})
