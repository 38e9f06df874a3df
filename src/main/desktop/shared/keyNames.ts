import type { MessageKey } from '#main/i18n/mainI18n.ts'

const NAMES: Record<string, MessageKey> = {
  Ctrl: 'shortcuts.keys.ctrl',
  Shift: 'shortcuts.keys.shift',
  Delete: 'shortcuts.keys.delete',
  Enter: 'shortcuts.keys.enter',
  Escape: 'shortcuts.keys.escape',
  Space: 'shortcuts.keys.space',
}

/** Names the keys of a shortcut such as "Ctrl+Delete" as they are called on keyboards of the user's language. */
export const withKeyNames = (shortcut: string, t: (key: MessageKey) => string): string =>
  shortcut.replace(/\w{2,}/g, key => (NAMES[key] ? t(NAMES[key]) : key))
