import { onScopeDispose } from 'vue'
import { entrance } from '#pages/entrance.ts'
import { pressedKey } from './pressedKey.ts'

/** Asks what becomes of a dialog's entries; false when the user stays. */
type Leave = () => Promise<boolean>

/** The open dialogs with entries that are not saved yet. */
export const unsavedForms = new Set<Leave>()

/** Neither closing the window nor the key that quits drops what was entered in a dialog unasked. */
export function keepUnsavedForms(): void {
  // Behind the lock no question shows, and none may hold the window.
  const newest = () => (entrance.isLocked ? undefined : [...unsavedForms].at(-1))
  window.addEventListener('keydown', event => {
    const leave = newest()
    if (!leave || pressedKey(event) !== 'Mod+Q') return
    event.preventDefault()
    void leave()
  })
  window.addEventListener('beforeunload', event => {
    const leave = newest()
    if (!leave) return
    event.preventDefault()
    // A page cannot close itself from within this event.
    setTimeout(async () => (await leave()) && window.close())
  })
}

const textsToKeep = new Set<() => unknown>()

/**
 * While the calling component lives, `save` is called when the app ends: by its menu, from another window, by the
 * system or behind the lock, where nobody is asked.
 */
export function saveAtExit(save: () => unknown): void {
  textsToKeep.add(save)
  onScopeDispose(() => textsToKeep.delete(save))
}

/** The app waits for the answer of a window that may hold such texts. */
export function answerExit(): void {
  window.windowAPI.onSaveForQuit(() => Promise.all(Array.from(textsToKeep, save => save())))
}
