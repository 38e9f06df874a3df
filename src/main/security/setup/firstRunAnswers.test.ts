/*
 * Runs a table of partial wizard answers against one set of earlier settings. Each row lists the
 * top-level settings that must differ afterwards, and all others must come out as they were, apart
 * from the completion mark and the encryption choice.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type FirstRunAnswers, withFirstRunAnswers } from './firstRunAnswers.ts'

/**
 * The values are picked to show merging: newMailSound and security.other must survive, while
 * playSoundOnSend turns from false to true once the sound part is answered without naming it.
 */
const BEFORE = {
  theme: 'dark',
  sound: { newMailSound: 'chime', playSoundOnSend: false },
  security: { other: 1 },
}

/** What the answers change, beside the completion and the encryption itself. */
const cases: [answers: Partial<FirstRunAnswers>, changed: Record<string, unknown>][] = [
  [{}, {}],
  [{ theme: 'light' }, { theme: 'light' }],
  [{ emailList: {} }, { mailList: { groupingMode: 'thread' } }],
  [
    { sound: { playSoundOnDelete: true } },
    {
      sound: {
        newMailSound: 'chime',
        playSoundOnNewMail: true,
        playSoundOnSend: true,
        playSoundOnDelete: true,
      },
    },
  ],
  [
    { mail: { markAsReadWhenMovingToTrash: false } },
    {
      mail: {
        markAsReadWhenMovingToTrash: false,
        markAsReadWhenMovingToJunk: true,
        markAsReadWhenMovingToArchive: true,
        markAsReadMode: 'both',
        markAsReadDelaySeconds: 3,
      },
    },
  ],
  [{ compose: { undoSendDelay: 0 } }, { compose: { undoSendDelay: 0 } }],
  [{ contacts: { autoCreate: 'senders' } }, { contacts: { autoCreate: 'senders' } }],
  [{ contacts: { autoCreate: 'Senders' } }, {}],
  [{ defaultMailApp: false }, { dock: { defaultMailClient: false } }],
]

for (const [answers, changed] of cases) {
  test(`the answers ${JSON.stringify(answers)} change only what they name`, () => {
    // The expected groups replace those of BEFORE as a whole, so a row has to repeat what is kept
    // inside a group, such as the chime.
    assert.deepEqual(withFirstRunAnswers(BEFORE, { databaseEncryption: true, ...answers }), {
      ...BEFORE,
      hasCompletedFirstRun: true,
      security: { other: 1, databaseEncryption: true },
      ...changed,
    })
  })
}
