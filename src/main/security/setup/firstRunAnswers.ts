/*
 * Merges the wizard's answers into a copy of the settings and returns that copy for the caller to
 * store. Within a part that was sent, missing fields get defaults; a part that was not sent leaves
 * its group untouched. The settings passed in are not modified, since changed groups are built as
 * new objects.
 */
import { SOUND_SWITCH_DEFAULTS, type SoundSwitch, soundSwitchOn } from '#main/foundation/SoundDefaults.ts'

/**
 * Compared exactly, so "Senders" is ignored and the earlier choice stays.
 */
const CONTACT_AUTO_CREATE_MODES = ['all', 'senders', 'recipients', 'off']

/** What the first-run wizard sends. A part that it leaves out keeps the settings as they are. */
export interface FirstRunAnswers {
  databaseEncryption: boolean
  theme?: string
  /**
   * Ends up under mailList, and even an empty object sets the grouping to "thread".
   */
  emailList?: { groupingMode?: string }
  sound?: Partial<Record<SoundSwitch, boolean>>
  mail?: {
    markAsReadWhenMovingToTrash?: boolean
    markAsReadWhenMovingToJunk?: boolean
    markAsReadWhenMovingToArchive?: boolean
    markAsReadMode?: string
    markAsReadDelaySeconds?: number
  }
  compose?: { undoSendDelay?: number }
  contacts?: { autoCreate?: string }
  /**
   * Null is stored as it is; only a missing answer keeps the earlier setting.
   */
  defaultMailApp?: boolean | null
}

type Settings = Record<string, unknown>

/** The user's settings with the answers in them. */
export function withFirstRunAnswers(settings: Settings, answers: FirstRunAnswers): Settings {
  const { theme, emailList, sound, mail, compose, contacts, defaultMailApp, databaseEncryption } = answers
  const changed: Settings = { ...settings, hasCompletedFirstRun: true }
  // Object() turns a missing group into an empty one, so the spread works on first use too.
  const change = (name: string, values: Settings) => {
    changed[name] = { ...Object(changed[name]), ...values }
  }

  if (theme) changed.theme = theme
  if (emailList) change('mailList', { groupingMode: emailList.groupingMode ?? 'thread' })
  if (sound) {
    // The names come from the defaults, not from the answer, so every known switch is written and
    // an unknown one is not.
    const names = Object.keys(SOUND_SWITCH_DEFAULTS) as SoundSwitch[]
    change('sound', Object.fromEntries(names.map(name => [name, soundSwitchOn(sound, name)])))
  }
  if (mail) {
    change('mail', {
      markAsReadWhenMovingToTrash: mail.markAsReadWhenMovingToTrash ?? true,
      markAsReadWhenMovingToJunk: mail.markAsReadWhenMovingToJunk ?? true,
      markAsReadWhenMovingToArchive: mail.markAsReadWhenMovingToArchive ?? true,
      markAsReadMode: mail.markAsReadMode ?? 'both',
      markAsReadDelaySeconds: mail.markAsReadDelaySeconds ?? 3,
    })
  }
  // A delay of 0 is a valid answer and is kept; 5 applies only when the field is missing.
  if (compose) change('compose', { undoSendDelay: compose.undoSendDelay ?? 5 })
  const autoCreate = contacts?.autoCreate
  if (autoCreate && CONTACT_AUTO_CREATE_MODES.includes(autoCreate)) change('contacts', { autoCreate })
  if (defaultMailApp !== undefined) change('dock', { defaultMailClient: defaultMailApp })
  // Written in any case, and anything but a real true counts as false.
  change('security', { databaseEncryption: databaseEncryption === true })
  return changed
}
