import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withAccents } from './accents.ts'

const PORTUGAL = { Semicolon: 'ç', Quote: 'º', BracketRight: "'", Backslash: '~' }
const BRAZIL = { Semicolon: 'ç', Quote: '~', BracketLeft: "'" }
const SPAIN = { Semicolon: 'ñ', Quote: "'", BracketLeft: '`' }
const MEXICO = { Semicolon: 'ñ', Quote: '{', BracketLeft: "'" }
const FRANCE = { Semicolon: 'm', Quote: 'ù', BracketLeft: '^' }
const GERMANY = { Semicolon: 'ö', Quote: 'ä', Equal: "'", Backquote: '^' }

const pressed = (key: string, code = '', modifier = '') => ({
  type: 'keyDown' as const,
  key,
  code,
  keyCode: 0,
  text: key.length === 1 ? key : '',
  control: false,
  meta: false,
  shift: modifier === 'Shift',
  alt: modifier === 'AltGr',
})

test('a dead key puts the accent of its keyboard on the next letter', () => {
  const cases: [layout: object, deadKey: string, next: string, typed: string][] = [
    [PORTUGAL, 'BracketRight', 'E', 'É'],
    [PORTUGAL, 'Shift BracketRight', 'a', 'à'],
    [PORTUGAL, 'AltGr BracketRight', 'a', 'ã'],
    [PORTUGAL, 'Shift Backslash', 'e', 'ê'],
    [BRAZIL, 'Quote', 'o', 'õ'],
    [BRAZIL, 'Shift BracketLeft', 'a', 'à'],
    [SPAIN, 'Shift Quote', 'u', 'ü'],
    [MEXICO, 'Shift BracketLeft', 'u', 'ü'],
    [FRANCE, 'Shift BracketLeft', 'e', 'ë'],
    [GERMANY, 'Shift Equal', 'a', 'à'],
    [GERMANY, 'Backquote', ' ', '^'],
    [PORTUGAL, 'BracketRight', 't', "'t"],
    [PORTUGAL, 'BracketRight', 'Backspace', ''],
    // As Windows has it.
    [PORTUGAL, 'BracketRight', 'é', 'é'],
    [PORTUGAL, 'BracketRight', "'", "'"],
    // No keyboard is known to have an accent there.
    [{}, 'KeyE', 'e', 'e'],
  ]
  for (const [layout, deadKey, next, typed] of cases) {
    const [code, modifier] = deadKey.split(' ').reverse()
    const keys = [pressed('x'), pressed('Dead', code, modifier), pressed(next), pressed('y')]
    const letters = withAccents(keys, new Map(Object.entries(layout))).map(({ text }) => text)
    assert.equal(letters.join(''), `x${typed}y`, deadKey)
  }
})
