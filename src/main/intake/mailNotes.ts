/*
 * Stores a user's note for a mail and spreads the change. The note is written first; its result
 * then feeds a history event on the conversation, a broadcast with the new note and a general
 * refresh, in that order. A refusal while writing ends the run before any of these.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { answerOrFailure, guarded } from '#main/foundation/failures.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'
import { setNoteForMail } from '#main/triage/NoteDAO.ts'
import type { MailNote, SetNoteAnswer } from './channels.ts'

interface StoredNote {
  note: string | null
  created_at: string | null
  updated_at: string | null
}

/** Writes, changes or removes the note of a mail's message, and tells its conversation and the windows. */
export function handleSetNote(
  payload: { mailPid: number; note: string | null } | undefined,
): Promise<SetNoteAnswer> {
  return answerOrFailure('mail:set-note failed:', (): SetNoteAnswer => {
    // A missing payload gives NaN, which is falsy like a pid of 0, so both end in the same error.
    const pid = Number(payload?.mailPid)
    if (!payload || !pid) throw new Error('Invalid payload for mail:set-note')
    const result = setNoteForMail(pid, payload.note)
    if (!result.ok) return { success: false, note: result.note }

    guarded('mail:set-note: history failed:', () => recordNoteChange(pid, result))
    announceNote(pid, result)
    broadcast('refresh-all-mail-data-from-db')
    return { success: true, ...noteFields(result) }
  })
}

export function announceNote(pid: number, result: ReturnType<typeof setNoteForMail>): void {
  // With no affected pids the mail itself stands in, so mailPids[0] exists in the broadcast.
  const mailPids = result.affectedPids.length > 0 ? result.affectedPids : [pid]
  broadcast('mail-note-updated', { mailPid: mailPids[0]!, mailPids, ...noteFields(result) })
}

function noteFields({ note, created_at, updated_at }: StoredNote): MailNote {
  return { note, note_created_at: created_at, note_updated_at: updated_at }
}

function recordNoteChange(
  pid: number,
  { note, wasCreated }: { note: string | null; wasCreated: boolean },
): void {
  const row = db.prepare('SELECT thread_id FROM mails WHERE pid = ?').get(pid) as
    | { thread_id: string | null }
    | undefined
  if (!row?.thread_id) return
  // wasCreated wins below: a first note gives note_added, new text on an old one note_changed,
  // null or empty text note_removed.
  const change = note ? 'note_changed' : 'note_removed'
  createEvent({
    thread_id: row.thread_id,
    mail_pid: pid,
    event_type: wasCreated ? 'note_added' : change,
    actor: 'user',
  })
}
