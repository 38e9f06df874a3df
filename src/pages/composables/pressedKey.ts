import { keyMeant } from '#platform/shared/keyMeant.ts'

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
