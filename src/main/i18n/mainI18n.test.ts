/*
 * Tests the lookup of texts and the choice of locale against the real catalogues. The English
 * catalogue, flattened once into pairs of key and text, is the measure: the placeholder types are
 * generated from it, and each other language is compared with it entry by entry. The remaining
 * tests call the functions directly. The chosen locale is state of the module, so it is reset
 * after each test.
 */
import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import en from '#locales/en.json' with { type: 'json' }
import { SUPPORTED_LOCALES } from '#locales/supportedLocales.ts'
import { readCatalogueFile } from '#main/runtime/catalogueFiles.ts'
import {
  formatLocale,
  getLocale,
  mapAppLocaleToSpellcheckLang,
  resolveOSLocale,
  setLocale,
  t,
} from './mainI18n.ts'

type Node = string | { [name: string]: Node }

/**
 * Walks the tree depth first and keeps the order of the catalogue, which the comparison by index
 * further down relies on. `{ common: { cancel: 'Cancel' } }` gives `[['common.cancel',
 * 'Cancel']]`.
 */
function textsOf(node: Node, path: string[] = []): [key: string, text: string][] {
  if (typeof node === 'string') return [[path.join('.'), node]]
  return Object.entries(node).flatMap(([name, child]) => textsOf(child, [...path, name]))
}

const texts = textsOf(en)

// Without arguments both the choice and the system tag are cleared, which leads back to English.
afterEach(() => setLocale())

test('the types of the placeholders match the English texts', context => {
  const lines = texts.flatMap(([key, text]) => {
    // The set keeps a placeholder that occurs twice in a text from appearing twice in the union. A
    // text without any gets no line, and `t` then takes its parameters as optional.
    const names = new Set([...text.matchAll(/\{(\w+)\}/g)].map(([, name]) => `'${name}'`))
    return names.size ? [`  '${key}': ${[...names].join(' | ')}`] : []
  })
  const source = [
    '// Written from en.json. After a change there, run:',
    '// node --test --test-update-snapshots src/main/i18n/mainI18n.test.ts',
    'export interface Placeholders {',
    ...lines,
    '}',
    '',
  ].join('\n')
  // The text has to pass through unchanged, since the default serializer would write it as a
  // quoted JSON string, not as TypeScript.
  context.assert.fileSnapshot(source, fileURLToPath(import.meta.resolve('#locales/placeholders.ts')), {
    serializers: [value => value],
  })
})

test('names in the catalogue can be parts of a key, and no text is empty', () => {
  for (const [key, text] of texts) {
    assert.match(key, /^[a-zA-Z]+(\.[\w-]+)+$/)
    assert.notEqual(text, '', key)
  }
})

for (const { code, label } of SUPPORTED_LOCALES.filter(({ code }) => code !== 'en')) {
  test(`${label} has the keys and placeholders of English, and texts of its own`, () => {
    const translated = textsOf(readCatalogueFile(code) as Node)
    // Sorted, because a translation may need its placeholders in another order; one that is used
    // twice must still occur twice.
    const shapeOf = ([key, text]: [string, string]) =>
      [key, ...(text.match(/\{\w+\}/g) ?? []).sort()].join(' ')
    assert.deepEqual(translated.map(shapeOf), texts.map(shapeOf))
    // Counts lowercase words between two spaces; the lookahead leaves the second space for the
    // next word. "Move the mail to trash" has three and counts, while names and short labels may
    // be the same in both languages.
    const isSentence = (text: string) => (text.match(/ [a-z]+(?= )/g) ?? []).length >= 3
    const leftInEnglish = translated.filter(
      ([, text], index) => text === texts[index]![1] && isSentence(text),
    )
    assert.deepEqual(leftInEnglish, [])
  })
}

test('a missing placeholder or text does not compile', () => {
  const notATest = () => {
    // @ts-expect-error no such text
    t('common.cancle')
    // @ts-expect-error a group is no text
    t('common')
    // @ts-expect-error the id is missing
    t('common.accountFallback')
    // @ts-expect-error a wrong name
    t('common.accountFallback', { name: 7 })
    // @ts-expect-error one of the two needs the count
    t(texts.length === 1 ? 'mainProcess.toast.copySuccessOne' : 'mainProcess.toast.copySuccessMany')
  }
  assert.ok(notATest)
})

test('texts and their placeholders', () => {
  const unchecked: string = 'common.copyName'
  assert.equal(t('common.cancel'), 'Cancel')
  assert.equal(t('common.accountFallback', { id: 7 }), 'Account #7')
  // Values are filled in in one pass, so the `{id}` that comes from a name is not replaced in
  // turn.
  assert.equal(t('common.copyName', { name: '{id}', id: 1 }), '{id} (Copy)')
  assert.equal(t(unchecked), '{name} (Copy)')
  assert.equal(t(unchecked, { other: 'x' }), '{name} (Copy)')
})

test('what is no text shows its key, and no key shows nothing', () => {
  for (const key of ['common', 'common.cancel.more', 'common.constructor', 'nowhere.at.all', '']) {
    assert.equal(t(key), key)
    assert.equal(t(key, { id: 1 }), key)
  }
  assert.equal(t(undefined), '')
})

test('the stored choice wins over the system, and both over English', () => {
  // A stored choice must match as a whole: `pt-pt` is not shortened to `pt`, so the system's
  // `nb-NO` decides.
  const cases: [choice: string | undefined, system: string | undefined, locale: string][] = [
    ['fr_CA', 'de_DE', 'fr-ca'],
    ['DE', undefined, 'de'],
    ['ja', 'de_DE.UTF-8', 'de'],
    ['pt-pt', 'nb-NO', 'nb'],
    [undefined, 'pt_PT', 'pt'],
    [undefined, 'pt_BR.UTF-8', 'pt-br'],
    [undefined, 'zh_CN', 'en'],
    ['', 'es-419', 'es'],
    [undefined, undefined, 'en'],
  ]
  for (const [choice, system, locale] of cases) {
    assert.equal(setLocale(choice, system), locale)
    assert.equal(getLocale(), locale)
  }
})

test('dates are written as the system does it, where it has the language', () => {
  // `fil-PH` only begins like `fi` and is another language, so it lends no variant.
  const cases = [
    ['en', 'en_GB.UTF-8', 'en-GB'],
    ['de', 'en-GB', 'de'],
    ['fi', 'fil-PH', 'fi'],
    ['pt-br', 'pt-PT', 'pt-br'],
  ] as const
  for (const [choice, system, locale] of cases) {
    setLocale(choice, system)
    assert.equal(formatLocale(), locale)
  }
})

test('a language without the text shows it in English', () => {
  // No catalogue reader is provided here, so the lookup for Finnish finds nothing and goes on to
  // English.
  setLocale('fi')
  assert.equal(t('notifications.appName'), 'Pendravell')
})

test('codes are compared whole, system locales also by their language', () => {
  assert.equal(resolveOSLocale('PT_br'), 'pt-br')
  assert.equal(resolveOSLocale('fr-CH'), 'fr')
  for (const locale of ['no', 'sr_RS', 'C', '', undefined]) assert.equal(resolveOSLocale(locale), undefined)
})

test('spell-checker languages', () => {
  // `fi` is supported but has no dictionary, whereas `xx` is no supported locale; both give
  // undefined.
  assert.deepEqual(['EN', 'pt', 'pt_BR', 'fr-CA', 'fi', 'xx', ''].map(mapAppLocaleToSpellcheckLang), [
    'en-US',
    'pt-BR',
    'pt-BR',
    'fr',
    undefined,
    undefined,
    undefined,
  ])
})
