import { withKeyNames } from '#main/desktop/shared/keyNames.ts'
import { t } from '#pages/i18n.ts'
import { keyMeant } from '#platform/shared/keyMeant.ts'

const MAC_SIGNS: Record<string, string> = { Mod: '⌘', Alt: '⌥', Shift: '⇧', Delete: '⌫' }

/** Those of the window for writing, which can't be changed. */
export const WRITING_KEYS = { send: 'Mod+Enter', save: 'Mod+S', attach: 'Mod+Shift+A', link: 'Mod+K' }

/** As the user reads it, such as "Ctrl+R". */
export function keyText(key: string): string {
  if (window.channelAPI.platform === 'darwin')
    return key.replace(/(\w+)\+?/g, (_, part) => MAC_SIGNS[part] ?? part)
  return withKeyNames(key.replace('Mod', 'Ctrl'), t)
}

/** Such as "Mod+Shift+R", where Mod is Ctrl or Cmd. */
export function pressedKey(event: KeyboardEvent): string {
  const { code, ctrlKey, metaKey, altKey, shiftKey } = event
  const isMac = window.channelAPI.platform === 'darwin'
  const key = keyMeant(event)
  // On a keyboard for another script, the place of a key stands in for its letter.
  const letter = /^[ -~]$/.test(key) ? key.toUpperCase() : code.replace(/^Key/, '')
  const name = isMac && key === 'Backspace' ? 'Delete' : key.length === 1 ? letter : key
  const [mod, other] = isMac ? [metaKey, ctrlKey] : [ctrlKey, metaKey]
  return [mod && 'Mod', other && 'Meta', altKey && 'Alt', shiftKey && 'Shift', name].filter(Boolean).join('+')
}
