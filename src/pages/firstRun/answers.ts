/*
 * Builds a new reactive set of first-run answers, filled with proposals that the wizard can change
 * before it sends them.
 */
import { reactive } from 'vue'
import { SOUND_SWITCH_DEFAULTS } from '#main/foundation/SoundDefaults.ts'
import type { Theme } from '#pages/theme/appearance.ts'

/** What the wizard proposes; `setup:complete` takes it in this form. */
export function proposedAnswers() {
  // The spread copies the sound switches, so that changing an answer leaves the shared defaults as
  // they were.
  return reactive({
    theme: 'system' as Theme,
    emailList: { groupingMode: 'thread' },
    sound: { ...SOUND_SWITCH_DEFAULTS },
    mail: {
      markAsReadDelaySeconds: 3,
      markAsReadWhenMovingToArchive: true,
      markAsReadWhenMovingToJunk: true,
      markAsReadWhenMovingToTrash: true,
    },
    compose: { undoSendDelay: 5 },
    contacts: { autoCreate: 'all' },
    defaultMailApp: false,
    databaseEncryption: true,
  })
}

export type Answers = ReturnType<typeof proposedAnswers>
