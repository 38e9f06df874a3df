import { MAIL_COMMANDS, type MailCommand, runCommand } from './commands.ts'
import type { CommandTarget } from './target.ts'

const MAC_SIGNS: Record<string, string> = { Mod: '⌘', Alt: '⌥', Shift: '⇧', Delete: '⌫' }

const isMac = () => window.channelAPI.platform === 'darwin'

/** The key that runs a command. */
export const keyOf = (command: MailCommand): string | undefined => command.key

/** As the user reads it, such as "Ctrl+R". */
export function shortcutText(command: MailCommand): string | undefined {
  const parts = keyOf(command)?.split('+')
  return isMac()
    ? parts?.map(part => MAC_SIGNS[part] ?? part).join('')
    : parts?.join('+').replace('Mod', 'Ctrl')
}

/** In the form of a command's `key`. */
export function pressedKey({ key, code, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): string {
  // On a keyboard for another script, the place of a key stands in for its letter.
  const letter = /^[ -~]$/.test(key) ? key.toUpperCase() : code.replace(/^Key/, '')
  const name = isMac() && key === 'Backspace' ? 'Delete' : key.length === 1 ? letter : key
  const [mod, other] = isMac() ? [metaKey, ctrlKey] : [ctrlKey, metaKey]
  return [mod && 'Mod', other && 'Meta', altKey && 'Alt', shiftKey && 'Shift', name].filter(Boolean).join('+')
}

/**
 * For the `keydown` of a window's outermost element, never of `window`: the main window
 * stays mounted behind the lock screen. Keys typed into a field or a menu are theirs.
 */
export function runShortcut(event: KeyboardEvent, target: CommandTarget): void {
  const element = event.target as HTMLElement | null
  if (event.defaultPrevented || element?.closest?.('input, textarea, select, dialog, [role=menu]')) return
  const pressed = pressedKey(event)
  const commands = MAIL_COMMANDS.filter(command => keyOf(command) === pressed)
  if (commands.length === 0) return
  // Also when nothing applies, or the browser would take the key for a reload or a new window.
  event.preventDefault()
  if (!event.repeat) commands.some(command => runCommand(command, target))
}
