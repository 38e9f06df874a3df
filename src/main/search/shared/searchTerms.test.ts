/*
 * Checks the spellings a typed term is searched by, that the marking pattern agrees with them, and
 * how raw input is stripped or refused.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isSearchableText, spellingVariants, stripFtsSyntax, termPattern } from './searchTerms.ts'

test('a term is also searched as others spell it', () => {
  const cases: [term: string, variants: string[]][] = [
    ['Müller', ['mueller']],
    ['Straße', ['strasse']],
    ['strasse', ['straße']],
    ['Größe', ['groeße', 'grösse', 'groesse']],
    ['YILMAZ', ['yılmaz', 'yiłmaz']],
    ['ışık', ['işik', 'ışik', 'işık']],
    ['İzmir', ['izmir', 'ızmir', 'izmır', 'ızmır']],
    ['Łódź', ['lódź']],
    ['kueche', ['küche']],
    ['soerensen', ['sörensen', 'sørensen', 'sœrensen', 'søerensen']],
    ['kjaer', ['kjär', 'kjær']],
    ['blue', ['błue']],
    ['neue', []],
    ['отчет', ['отчёт']],
  ]
  // Both sides are sorted because the order of variants carries no meaning.
  for (const [term, variants] of cases) {
    assert.deepEqual(spellingVariants(term).toSorted(), variants.toSorted(), term)
  }
  // Four "i" exceed the limit of three varied places, so that alphabet yields three writings
  // instead of 16.
  assert.ok(spellingVariants('bitirilmiş').length <= 6)
  const joined = spellingVariants('كِتاب')
  for (const form of ['كتاب', 'الكتاب', 'وكتاب', 'كت اب']) assert.ok(joined.includes(form), form)
  for (const [typed, written] of [
    ['ايجار', 'الإيجار'],
    ['الإيجار', 'ايجار'],
    ['شقه', 'الشقة'],
    ['مستشفي', 'مستشفى'],
  ] as const) {
    // Search and marking take separate paths, so each pair must pass both, or a found word would
    // stay unmarked.
    assert.ok(spellingVariants(typed).includes(written), typed)
    assert.match(written, new RegExp(termPattern(typed), 'iu'))
  }
  assert.ok(spellingVariants('פגישה').includes('הפגישה'))
})

test('query syntax is no text, and one letter is no search', () => {
  // Only characters are stripped: "AND" and the colon stay in the text.
  assert.equal(stripFtsSyntax(' "foo*  (bar)\\ AND x:y'), 'foo bar AND x:y')
  assert.deepEqual(['a', ' a ', 'ab', '木', ' '].map(isSearchableText), [false, false, true, true, false])
})
