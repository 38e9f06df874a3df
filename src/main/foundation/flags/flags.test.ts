/*
 * Checks flag colours and flag lists first as pure conversions, then as the STORE commands they
 * cause. The conversion tests go from colour to keywords and back, in wire and stored form. The
 * server tests use a recording client that notes each command as text and gives prepared answers,
 * so both the order of commands and the reaction to a refusal can be compared. The test for closed
 * connections is module state, which the last test replaces.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  FLAG_COLORS,
  flagBitKeywordsOf,
  flagColorForServerFlags,
  flagColorFromFlags,
  getEnabledFlagColors,
  normalizeFlagColor,
  normalizeFlagColorCondition,
} from './flagColors.ts'
import { flagsJsonEquivalent, hasMailFlag, normalizeFlagList, normalizeFlagsToJson } from './flagLists.ts'
import {
  applyFlagColorChunkedOrThrow,
  applyFlagColorToImap,
  type FlagStoringClient,
  provideConnectionClosedTest,
} from './imapFlagColors.ts'

test('a colour comes back from the keywords it sets, in wire and in stored form', () => {
  for (const color of FLAG_COLORS) {
    // Green has index 3, so it sets bits 0 and 1, and reading them adds 1 + 2 back to 3.
    const flags = ['\\Flagged', ...flagBitKeywordsOf(color)]
    assert.equal(flagColorFromFlags(flags), color)
    assert.equal(flagColorFromFlags(new Set(normalizeFlagList(flags))), color)
  }
  const bits = ['$MailFlagBit0', '$MailFlagBit1', '$MailFlagBit2']
  // All three bits make index 7, which has no colour and reads as red. Bits without \Flagged count
  // for nothing, and a bare string is not taken as a flag list.
  assert.deepEqual(
    [flagColorFromFlags(['flagged', ...bits]), flagColorFromFlags(bits), flagColorFromFlags('flagged')],
    ['red', null, null],
  )
})

test('a folder without colour keywords keeps the local colour while the mail is flagged', () => {
  assert.equal(flagColorForServerFlags(['flagged'], 'blue', false), 'blue')
  // Where the folder carries the bits, their absence means red and overrules the stored blue.
  assert.equal(flagColorForServerFlags(['flagged'], 'blue', true), 'red')
  assert.equal(flagColorForServerFlags(['flagged'], null, false), 'red')
  assert.equal(flagColorForServerFlags(['seen'], 'blue', false), null)
})

test('colour names from settings, conditions and other programs', () => {
  assert.deepEqual([' Grey ', 'SILVER', 'none', 'important', 3].map(normalizeFlagColor), [
    'gray',
    'gray',
    null,
    null,
    null,
  ])
  // Unlike on the wire, index 7 gives null here, so a condition with a wrong number does not match
  // red mails.
  const conditions = [0, '3', ' 6 ', 7, 9, -1, 2.5, 'Blue', ['red']].map(normalizeFlagColorCondition)
  assert.deepEqual(conditions, ['red', 'green', 'gray', null, null, null, null, 'blue', null])
  // "grey" switches off gray through its alias, and "pink" becomes null, which equals no colour.
  assert.deepEqual(getEnabledFlagColors(['red', 'grey', 'pink']), [
    'orange',
    'yellow',
    'green',
    'blue',
    'purple',
  ])
  assert.deepEqual(getEnabledFlagColors('red'), [...FLAG_COLORS])
})

test('flag lists have one stored form', () => {
  const reported = new Set(['\\Seen', '\\Recent', '$Forwarded', '\\seen'])
  assert.deepEqual(normalizeFlagList(reported), ['seen', '$forwarded'])
  // A string is iterable too, and without the check for objects "seen" would fall apart into
  // single letters.
  assert.deepEqual([normalizeFlagList('seen'), normalizeFlagList(null)], [[], []])
  assert.deepEqual(['["\\\\Seen"]', 'broken', reported].map(normalizeFlagsToJson), [
    '["seen"]',
    '[]',
    '["seen","$forwarded"]',
  ])
  assert.equal(flagsJsonEquivalent('["seen","flagged"]', ['\\Flagged', '\\Seen']), true)
  assert.equal(flagsJsonEquivalent('["seen","flagged"]', ['seen']), false)
  assert.equal(flagsJsonEquivalent('broken', []), true)
  // The last value is no JSON, so it is searched as plain text, where the name may stand anywhere.
  for (const flags of [['$Forwarded'], new Set(['\\$forwarded']), '["forwarded"]', 'x forwarded y']) {
    assert.equal(hasMailFlag(flags, 'forwarded'), true)
  }
  assert.equal(hasMailFlag('[]', 'seen') || hasMailFlag(null, 'seen'), false)
})

/**
 * Answers are used up one per STORE, and once they run out every STORE succeeds. The client has no
 * `mailbox`, which `mayChangeFlag` takes as permission.
 */
function recordingClient(answers: boolean[] = []) {
  const stores: string[] = []
  const store = (sign: string) => async (range: string, flags: string[], options: { silent?: boolean }) => {
    stores.push(`${range} ${sign}${options.silent ? ' silent' : ''} ${flags.join(' ')}`)
    return answers.shift() ?? true
  }
  const client = { usable: true, messageFlagsAdd: store('+'), messageFlagsRemove: store('-') }
  return { client: client as unknown as FlagStoringClient, stores }
}

test('colours reach the server in an order that never shows a wrong one', async () => {
  // Red clears the bits before it sets \Flagged. Blue has index 4, so bit 2 is set together with
  // \Flagged and only then are bits 0 and 1 cleared.
  const cases: [operation: 'add' | 'remove', color: unknown, stores: string[]][] = [
    ['remove', 'blue', ['1 - \\Flagged $MailFlagBit0 $MailFlagBit1 $MailFlagBit2']],
    ['add', null, ['1 + \\Flagged']],
    ['add', ' None ', ['1 + \\Flagged']],
    ['add', 'Red', ['1 - $MailFlagBit0 $MailFlagBit1 $MailFlagBit2', '1 + \\Flagged']],
    ['add', 'blue', ['1 + silent \\Flagged $MailFlagBit2', '1 - $MailFlagBit0 $MailFlagBit1']],
  ]
  for (const [operation, color, expected] of cases) {
    const { client, stores } = recordingClient()
    assert.equal(await applyFlagColorToImap(client, '1', operation, color), true)
    assert.deepEqual(stores, expected)
  }
  const unknown = recordingClient()
  assert.equal(await applyFlagColorToImap(unknown.client, '1', 'add', 'pink'), false)
  assert.deepEqual(unknown.stores, [])
})

test('a refused chunk stops the rest and tells a refusal from a lost connection', async () => {
  const uids = Array.from({ length: 2500 }, (_, i) => i + 1)
  // Blue needs two STOREs per chunk. The third answer refuses the first STORE of the second chunk,
  // so neither its second STORE nor the chunk of the last 500 UIDs is sent.
  const refusing = recordingClient([true, true, false])
  await assert.rejects(applyFlagColorChunkedOrThrow(refusing.client, uids, 'add', 'blue'), {
    name: 'FlagStoreRejectedError',
    permanent: true,
    message: 'flag color STORE rejected by server (add blue)',
  })
  assert.deepEqual(
    refusing.stores.map(store => store.split(' ')[0]),
    ['1:1000', '1:1000', '1001:2000'],
  )
  // This stays in force afterwards, so it must follow the refusal above, which relies on the
  // client's own `usable`.
  provideConnectionClosedTest(() => true)
  const lost = recordingClient([false])
  await assert.rejects(applyFlagColorChunkedOrThrow(lost.client, [5], 'remove'), { code: 'NOCONNECTION' })
})
