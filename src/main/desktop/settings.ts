/*
 * Declares the desktop settings, each with its stored key and default, in groups that other code
 * reads through `readSetting`. Values are looked up at each use, so these objects hold definitions
 * and not the current state.
 */
import { SOUND_SWITCH_DEFAULTS } from '#main/foundation/SoundDefaults.ts'
import { setting } from '#main/foundation/settings.ts'

/**
 * The prefix of a key need not match its group: `defaultMailClient` is stored under `dock`. A key
 * is what finds a saved value, so renaming one would lose the user's choice.
 */
export const desktopSettings = {
  defaultMailClient: setting('dock.defaultMailClient', false),
  dndEnabled: setting('dnd.enabled', false),
  /** Without an end time, do not disturb lasts until the user ends it. */
  dndEndTime: setting<number | null>('dnd.endTime', null),
  /** The keys that the user changed, by command; the empty text is no key at all. */
  shortcuts: setting<{ id: string; key: string }[]>('shortcuts.keys', []),
}

/**
 * The switch for the buttons and those for the single actions are all off by default.
 */
export const notificationSettings = {
  preferSenderName: setting('notifications.preferSenderName', true),
  showActionButtons: setting('notifications.showActionButtons', false),
  archive: setting('notifications.actions.archive', false),
  delete: setting('notifications.actions.delete', false),
  junk: setting('notifications.actions.junk', false),
  reply: setting('notifications.actions.reply', false),
  inlineReply: setting('notifications.actions.inlineReply', false),
}

/**
 * The id lists start empty: with `badgeSource` on accounts, the badge counts nothing until an
 * account is chosen.
 */
export const dockSettings = {
  showBadge: setting('dock.showBadge', true),
  badgeCountType: setting<'unread' | 'total'>('dock.badgeCountType', 'unread'),
  badgeSource: setting<'all' | 'inbox' | 'accounts' | 'mailboxes'>('dock.badgeSource', 'all'),
  badgeMaxDisplay: setting<'exact' | '99+' | '999+'>('dock.badgeMaxDisplay', 'exact'),
  badgeColor: setting<'red' | 'blue' | 'green' | 'orange' | 'purple'>('dock.badgeColor', 'red'),
  badgeAccountIds: setting<number[]>('dock.badgeAccountIds', []),
  badgeMailboxIds: setting<string[]>('dock.badgeMailboxIds', []),
  bounceOnNewMail: setting('dock.bounceOnNewMail', true),
  bounceIntensity: setting<'once' | 'untilFocus' | 'off'>('dock.bounceIntensity', 'once'),
}

/**
 * The names of the three groups are the sound kinds by which playback and preview look them up, so
 * they must stay the same. Each default id is the lower-case name of a listed sound, such as
 * 'hero' for Hero; an id outside that list plays nothing.
 */
export const soundSettings = {
  newMail: {
    isOn: setting('sound.playSoundOnNewMail', SOUND_SWITCH_DEFAULTS.playSoundOnNewMail),
    soundId: setting('sound.newMailSoundId', 'hero'),
  },
  send: {
    isOn: setting('sound.playSoundOnSend', SOUND_SWITCH_DEFAULTS.playSoundOnSend),
    soundId: setting('sound.sendSoundId', 'glass'),
  },
  delete: {
    isOn: setting('sound.playSoundOnDelete', SOUND_SWITCH_DEFAULTS.playSoundOnDelete),
    soundId: setting('sound.deleteSoundId', 'funk'),
  },
}

/** Whether a menu asks before it deletes. */
export const confirmSettings = {
  deleteSavedSearch: setting('confirmDialogs.deleteSavedSearch', true),
  deleteSmartFolder: setting('confirmDialogs.deleteSmartFolder', true),
}
