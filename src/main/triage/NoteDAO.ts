import { db } from '#main/database/sqliteDatabase.ts'
import { pidsSharingIdentity } from '#main/identity/MailIdentityDAO.ts'
import { copiesOfPids } from '#main/tags/tagAssignments.ts'
import { normalizeNoteInput } from './shared/noteText.ts'

/** A note belongs to the message, like a pin. The callers tell the windows and write the history. */

/** The times are ISO 8601 texts. */
interface StoredNote {
  note: string | null
  created_at: string | null
  updated_at: string | null
}

interface NoteWrite extends StoredNote {
  /** False for a mail without a usable Message-ID; nothing was written then. */
  ok: boolean
  /** Every folder copy of the message. */
  affectedPids: number[]
  wasCreated: boolean
  hadNote: boolean
}

const OF_MESSAGE = 'mail_account_id = @accountId AND identity = @identity'

const WRITE_NOTE = `
  INSERT INTO mail_note_metadata (mail_account_id, identity, identity_kind, note, created_at, updated_at)
  VALUES (@accountId, @identity, 'message-id', @note, @created_at, @updated_at)
  ON CONFLICT DO UPDATE SET note = excluded.note, created_at = excluded.created_at, updated_at = excluded.updated_at`

export function getNoteForPid(pid: number): StoredNote | null {
  const [copy] = copiesOfPids([pid])
  const read = db.prepare<object, StoredNote>(
    `SELECT note, created_at, updated_at FROM mail_note_metadata WHERE ${OF_MESSAGE}`,
  )
  return (copy && read.get(copy)) ?? null
}

/** `rawNote` is the editor's markup; markup that shows nothing removes the note. */
export function setNoteForMail(pid: number, rawNote: unknown): NoteWrite {
  const note = normalizeNoteInput(rawNote)
  const unwritten = { note, created_at: null, updated_at: null, wasCreated: false }
  const [copy] = copiesOfPids([pid])
  if (!copy) return { ...unwritten, ok: false, affectedPids: [], hadNote: false }

  const earlier = getNoteForPid(pid)
  const hadNote = Boolean(earlier?.note?.trim())
  const done = { ok: true, affectedPids: pidsSharingIdentity(copy.accountId, copy.identity), hadNote }
  if (note === null) {
    db.prepare(`DELETE FROM mail_note_metadata WHERE ${OF_MESSAGE}`).run(copy)
    return { ...unwritten, ...done }
  }
  const now = new Date().toISOString()
  const stored = { note, created_at: earlier?.created_at || now, updated_at: now }
  db.prepare(WRITE_NOTE).run({ ...copy, ...stored })
  return { ...stored, ...done, wasCreated: !hadNote }
}
