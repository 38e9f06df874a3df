import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DraftCryptoChoice } from '#main/compose/channels.ts'
import { type Abilities, choiceFor, choiceForPeople, protectionOf } from './cryptoChoice.ts'

const UNTOUCHED: DraftCryptoChoice = {
  pgp: { encrypt: 'auto', sign: 'follow', signingKeyId: null },
  smime: { encrypt: 'auto', sign: false, signingCertId: null },
}

/**
 * The sender has the keys 1 and 2 of each method that is named; with "?" nobody has looked yet. One with "!" reaches
 * everybody; so does one with "~", but by keys that merely came with a mail. With "prefer", both are advised.
 */
const senderWith = (methods: string): Abilities => {
  const keys = [1, 2].map(id => ({ id, email: null, fingerprint: '' }))
  const ability = (method: string) => ({
    keys: methods === '?' ? null : methods.includes(method) ? keys : [],
    isAdvised: methods.includes('prefer'),
    reachesAll: methods.includes(`${method}!`) || methods.includes(`${method}~`),
    reachesAllSurely: methods.includes(`${method}!`),
  })
  return { pgp: ability('pgp'), smime: ability('smime') }
}

test('what is shown is what the sender has keys for, whoever the mail was begun by', () => {
  const cases: [string, DraftCryptoChoice, came: 'pgp' | 'smime' | 'device' | null, expected: string][] = [
    ['pgp', UNTOUCHED, null, 'pgp: nothing'],
    ['pgp', UNTOUCHED, 'device', 'pgp: encrypt sign'],
    ['none', UNTOUCHED, 'pgp', 'pgp: encrypt'],
    ['?', UNTOUCHED, 'pgp', 'pgp: encrypt sign'],
    ['?', choiceFor('smime', 'off', true, 9), null, 'smime: sign 9'],
    ['smime', UNTOUCHED, 'pgp', 'smime: encrypt'],
    ['pgp', UNTOUCHED, 'smime', 'pgp: encrypt sign'],
    ['pgp smime', UNTOUCHED, 'smime', 'smime: encrypt'],
    ['pgp', choiceFor('pgp', 'off', true, 2), 'pgp', 'pgp: sign 2'],
    ['pgp', choiceFor('pgp', 'on', 'follow', 9), null, 'pgp: encrypt sign'],
    ['none', choiceFor('pgp', 'on', true, 2), null, 'pgp: encrypt'],
    ['smime', choiceFor('pgp', 'on', 'follow', 2), null, 'smime: encrypt sign'],
    ['smime', choiceFor('pgp', 'on', false, null), null, 'smime: encrypt'],
    ['pgp', choiceFor('smime', 'auto', true, 1), null, 'pgp: sign'],
    ['pgp smime!', UNTOUCHED, 'pgp', 'smime: encrypt'],
    ['pgp! smime!', UNTOUCHED, 'pgp', 'pgp: encrypt sign'],
    ['pgp~ smime!', UNTOUCHED, 'pgp', 'pgp: encrypt sign'],
    ['pgp! smime', UNTOUCHED, 'smime', 'pgp: encrypt sign'],
    ['pgp~ smime', UNTOUCHED, 'smime', 'smime: encrypt'],
    ['prefer pgp~ smime!', UNTOUCHED, null, 'smime: encrypt sign'],
    ['prefer pgp! smime!', UNTOUCHED, null, 'pgp: encrypt sign'],
    ['prefer pgp~ smime!', choiceFor('pgp', 'auto', 'follow', null), null, 'pgp: encrypt sign'],
    ['pgp smime!', choiceFor('pgp', 'on', 'follow', null), null, 'smime: encrypt sign'],
    ['pgp smime!', choiceFor('pgp', 'off', true, null), 'pgp', 'pgp: sign'],
    ['pgp! smime', choiceFor('smime', 'on', false, null), null, 'pgp: encrypt'],
  ]
  for (const [keys, choice, came, expected] of cases) {
    const abilities = senderWith(keys)
    const shown = protectionOf(choiceForPeople(choice, abilities), came, abilities, 'pgp')
    const wishes = [shown.encrypt && 'encrypt', shown.sign && 'sign', shown.signingKeyId].filter(Boolean)
    assert.equal(
      `${shown.method}: ${wishes.join(' ') || 'nothing'}`,
      expected,
      JSON.stringify([keys, choice, came]),
    )
  }
})
