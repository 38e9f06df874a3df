/*
 * Runs real dictionaries through the shared spelling object. Its languages and own words stay set
 * between calls, so the order of the steps matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { spelling } from './spelling.ts'

test('words are checked and corrected in the chosen languages', async () => {
  // No language is chosen yet, so nothing is looked up and no word counts as wrong.
  assert.deepEqual(await spelling.misspelledAmong(['recieve']), [])
  spelling.setLanguages(['en-US'])
  assert.deepEqual(
    await spelling.misspelledAmong(['receive', 'colour', 'color', 'travelled', 'recieve', 'Pendravell']),
    ['recieve', 'Pendravell'],
  )
  assert.ok((await spelling.suggestionsFor('recieve'))?.includes('receive'))
  assert.equal(await spelling.suggestionsFor('receive'), null)
  // Words in a script that no chosen language uses are passed over. Adding Ukrainian below brings
  // Cyrillic words under the check, but not Hebrew ones.
  assert.deepEqual(await spelling.misspelledAmong(['שלום', 'Привіт']), [])
  spelling.setLanguages(['en-US', 'uk'])
  assert.deepEqual(await spelling.misspelledAmong(['שלום', 'Привіт', 'Првіт']), ['Првіт'])
  spelling.setOwnWords(['Pendravell', 'D’Mara'])
  assert.deepEqual(await spelling.misspelledAmong(['Pendravell', 'D’Mara']), [])
})

test('every language has its dictionary, and takes either apostrophe', async () => {
  spelling.setLanguages(spelling.availableLanguages())
  assert.deepEqual(await spelling.misspelledAmong(['você', 'dell’ordine', 'vozê']), ['vozê'])
})
