import type { Connection } from '#main/database/connection.ts'
import { restoreHeldBack, snapshotHeldBack } from './HeldBackTagChanges.ts'

const SAVED_KEY = 'held_back_tag_changes_v1'

/** Synchronous, so that it also serves when the system logs the user off. Never throws. */
export function saveHeldBackTagChanges(db: Connection): number {
  if (!db?.open) return 0
  const now = Date.now()
  try {
    const notes = snapshotHeldBack(now)
    if (notes.length === 0) {
      db.prepare('DELETE FROM tag_keyword_meta WHERE key = ?').run(SAVED_KEY)
      return 0
    }
    const save = db.prepare('INSERT OR REPLACE INTO tag_keyword_meta (key, value) VALUES (?, ?)')
    save.run(SAVED_KEY, JSON.stringify({ savedAt: now, notes }))
    console.log('[held-back] saved', notes.length, 'held-back tag change(s) for the next start')
    return notes.length
  } catch (error) {
    console.error('[held-back] could not save the held-back tag changes:', error)
    return 0
  }
}

/** The row goes before it is parsed, so a malformed one is not read again. Never throws. */
export function loadHeldBackTagChanges(db: Connection): number {
  try {
    const saved = db
      .prepare<[string], string>('DELETE FROM tag_keyword_meta WHERE key = ? RETURNING value')
      .pluck()
      .get(SAVED_KEY)
    if (saved === undefined) return 0
    const count = restoreHeldBack(JSON.parse(saved)?.notes, Date.now())
    console.log('[held-back] took back', count, 'held-back tag change(s) from the last run')
    return count
  } catch (error) {
    console.error('[held-back] could not take back the held-back tag changes:', error)
    return 0
  }
}
