import type { Connection } from '#main/database/connection.ts'
import { HAS_USABLE_IDENTITY } from '#main/schema/tables/mails.ts'

const HAS_MOVABLE_NOTE = `trim(note) <> '' AND ${HAS_USABLE_IDENTITY}`

/**
 * Copies the notes of single rows onto their messages and returns how many it inserted. Of several folder
 * copies the note written last counts; a note that the message has already is never overwritten.
 */
export function copyLegacyNotesToMetadata(db: Connection): number {
  return db
    .prepare(`
      INSERT OR IGNORE INTO mail_note_metadata
        (mail_account_id, identity, identity_kind, note, created_at, updated_at)
      SELECT mail_account_id, mail_identity, 'message-id', note, note_created_at, note_updated_at
      FROM mails WHERE ${HAS_MOVABLE_NOTE}
      ORDER BY ifnull(note_updated_at, '') DESC, pid DESC
    `)
    .run().changes
}

/** Messages whose folder copies carry different notes. */
export function countNoteCollisions(db: Connection): number {
  return db
    .prepare(`
      SELECT count(*) FROM (
        SELECT 1 FROM mails WHERE ${HAS_MOVABLE_NOTE}
        GROUP BY mail_account_id, mail_identity HAVING count(DISTINCT note) > 1
      )
    `)
    .pluck()
    .get() as number
}
