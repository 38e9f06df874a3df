import { readNote, writeNote } from '#main/database/notebook.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { restoreHeldBack, snapshotHeldBack } from './HeldBackTagChanges.ts'

const SAVED_KEY = 'held_back_tag_changes_v1'

/** As JSON, what the database holds. */
let saved = '[]'

/** Writes only what has changed. Synchronous, so that it also serves when the system logs the user off. Never throws. */
export function saveHeldBackTagChanges(): number {
  if (!db?.open) return 0
  try {
    const notes = snapshotHeldBack()
    const text = JSON.stringify(notes)
    if (text === saved) return notes.length
    writeNote(SAVED_KEY, notes.length > 0 ? JSON.stringify({ savedAt: Date.now(), notes }) : null, db)
    saved = text
    return notes.length
  } catch (error) {
    console.error('[held-back] could not save the held-back tag changes:', error)
    return 0
  }
}

/** The row stays until a save replaces it: the app may end before. Never throws. */
export function loadHeldBackTagChanges(): number {
  try {
    saved = '[]'
    const value = readNote(SAVED_KEY, db)
    if (value === undefined) return 0
    const notes = JSON.parse(value)?.notes
    const count = restoreHeldBack(notes)
    saved = JSON.stringify(notes)
    console.log('[held-back] took back', count, 'held-back tag change(s) from the last run')
    return count
  } catch (error) {
    console.error('[held-back] could not take back the held-back tag changes:', error)
    return 0
  }
}
