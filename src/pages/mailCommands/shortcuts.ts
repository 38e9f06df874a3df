import { desktopSettings } from '#main/desktop/settings.ts'
import { openDialogs } from '#pages/composables/openDialogs.ts'
import { keyText, pressedKey } from '#pages/composables/pressedKey.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { t } from '#pages/i18n.ts'
import { commandById, MAIL_COMMANDS, type MailCommand, runCommand } from './commands.ts'
import type { CommandTarget } from './target.ts'
import { undoBegun } from './undoSteps.ts'

/** The keys that cannot be changed. */
export const FIXED_KEYS = [
  { key: 'F10', label: 'shortcuts.menu' },
  { key: 'F6', label: 'shortcuts.nextPane' },
  { key: 'Mod+G', label: 'mailCommands.goToFolder' },
  { key: 'Enter', label: 'shortcuts.open' },
  { key: 'Space', label: 'shortcuts.readOn' },
  { key: 'Mod+A', label: 'shortcuts.selectAll' },
  { key: 'Escape', label: 'shortcuts.clear' },
  { key: 'F2', label: 'shortcuts.renameFolder' },
  { key: 'Mod+,', label: 'menu.app.settings' },
  { key: 'Mod+W', label: 'shortcuts.closeWindow' },
  { key: 'F11', label: 'menu.role.toggleFullScreen' },
  { key: 'Mod+Q', label: 'menu.role.quit' },
] as const

/** Those of editing, of moving around and of the application menu. */
const RESERVED = /^Mod\+[CVXYMU0=+-]$|(^|\+)(Arrow\w+|Home|End|Page\w+|Enter|Escape|F6|F12)$/

/** The shell takes these from the browser, whose tools they open, before the page hears of them. */
const TAKEN_BEFORE = /^Mod\+(Alt|Shift)\+[CIJ]$/

const changedKeys = useSetting(desktopSettings.shortcuts)

/** The key that runs a command: the user's choice, or else its own. */
function keyOf(command: MailCommand): string | undefined {
  const changed = changedKeys.value.find(({ id }) => id === command.id)
  return (changed ?? command).key || undefined
}

export function shortcutText(command: MailCommand): string | undefined {
  const key = keyOf(command)
  return key && keyText(key)
}

/** Why a command cannot have a key; nothing when it can. Opposites that come with one key may go on sharing one. */
export function keyProblem(command: MailCommand, key: string): string | undefined {
  const keys = keyText(key)
  if (RESERVED.test(key) || FIXED_KEYS.some(fixed => fixed.key === key))
    return t('shortcuts.reserved', { keys })
  if (/^(Shift\+)?.$/.test(key)) return t('shortcuts.needsModifier', { modifier: keyText('Mod') })
  const holder = MAIL_COMMANDS.find(
    other => other !== command && keyOf(other) === key && (!other.key || other.key !== command.key),
  )
  return holder && t('shortcuts.taken', { keys, command: t(holder.label).replace('…', '') })
}

/**
 * For the `keydown` of a window's outermost element, never of `window`: the main window
 * stays mounted behind the lock screen. Keys typed into a dialog or a menu are theirs, as are most of those in a field.
 */
export function runShortcut(event: KeyboardEvent, target: () => CommandTarget): void {
  const element = event.target as HTMLElement | null
  const pressed = pressedKey(event)
  if (event.defaultPrevented && !TAKEN_BEFORE.test(pressed)) return
  if (element?.closest?.('dialog, [role=menu]')) return
  const isInField = element?.closest?.('input, textarea, select')
  const commands = MAIL_COMMANDS.filter(
    command => keyOf(command) === pressed && (!isInField || command.inFields),
  )
  if (commands.length === 0) return
  // Also when nothing applies, or the browser would take the key for a reload or a new window.
  event.preventDefault()
  if (!event.repeat) void undoBegun.then(() => commands.some(command => runCommand(command, target())))
}

/** For the application menu, whose key also works while a file is open over the mail. */
export function printFromMenu(target: CommandTarget): void {
  if (openDialogs.size === 0) runCommand(commandById('print'), target)
}
