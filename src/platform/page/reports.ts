import type { EditorContext, KeyInput, MenuIcon } from '../types.ts'

/** What the shell's own script tells the main process about its document. */
export type ShellReport =
  /** A key with a modifier, or a function key, before the page sees it. */
  | { kind: 'key'; input: KeyInput }
  /** The same key afterwards, when nothing on the page made use of it. */
  | { kind: 'unused-key'; input: KeyInput }
  /** A right-click that the page left to the shell. */
  | { kind: 'context-menu'; context: ClickedPlace }
  /** Where the pointer is on the screen, told before the page acts on a right-click. */
  | { kind: 'pointer'; screenX: number; screenY: number }
  | { kind: 'focus'; focused: boolean }
  /** What the system prefers, and whenever it changes. */
  | { kind: 'appearance'; isDark: boolean }
  /** The window may have another place, size or state. */
  | { kind: 'moved' }
  /** A click or script that would open another window. */
  | { kind: 'open'; url: string }
  /** A way to elsewhere that the browser goes without a request; refused already. */
  | { kind: 'refused-navigation'; url: string }
  | { kind: 'application-menu' }
  /** What goes on in the frames that have a process of their own is in the way of a new one. */
  | { kind: 'end-frames' }

/** `word` is the one under the pointer in editable text. */
export type ClickedPlace = Omit<EditorContext, 'misspelledWord' | 'dictionarySuggestions'> & {
  word: string
}

export interface MenuEntry {
  id: number
  type: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio'
  label: string
  enabled: boolean
  checked: boolean
  accelerator: string
  icon: MenuIcon | null
  submenu: MenuEntry[]
}

export type MenuPlace =
  /** At the pointer of the last right-click, anywhere in the window. */
  | { screenX: number; screenY: number }
  /** Below the element that opens the application menu. */
  | 'application'

export interface MessageBox {
  type: 'none' | 'info' | 'warning' | 'error' | 'question'
  message: string
  detail: string
  buttons: string[]
  defaultId: number
  cancelId: number
}

/** What the main process can call in the shell's script world. */
export interface ShellFunctions {
  /** Returns the id of the chosen entry, or null. */
  showMenu(entries: MenuEntry[], place: MenuPlace): Promise<number | null>
  closeMenu(): void
  /** Returns the place of the chosen button. */
  showMessageBox(box: MessageBox): Promise<number>
  /** While held, the user's attempt to close the window fails. */
  holdOpen(isHeld: boolean): void
  /** Whether a close was held since this was last asked. */
  takeHeldClose(): boolean
  /** Has the browser load a page out of sight. Once that has a window or is lost it must be unwanted, or it comes again. */
  loadAhead(url: string, isWanted: boolean): void
  /** Keeps the page from taking input while a window of its own stands before it. */
  block(blocked: boolean): void
  /** Replaces the word of the last right-click in editable text. */
  replaceWord(replacement: string): void
}
