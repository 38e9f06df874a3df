import { createHash } from 'node:crypto'
import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { guarded } from '#main/foundation/failures.ts'
import { bareMessageId, type EnvelopeFingerprint } from '#main/identity/envelopeFingerprint.ts'
import { piecesOf } from '#main/runtime/longBytes.ts'
import type { AppendFloor } from './AppendLanding.ts'

// An APPEND can store a mail although its answer is lost. Its writer notes it before sending and clears the note
// once it knows the outcome; whoever next appends the same bytes looks for that copy first. Notes that can't be read are an error: without them a second copy would be made.

/** Older notes go, but for the newest: after weeks without the app, or while the clock is ahead, uploads still wait. */
const PENDING_APPEND_MAX_AGE_MS = 14 * 86_400_000
const KEPT_NOTES = 1000

const DROP_OLD_NOTES = `
  DELETE FROM pending_appends
  WHERE created_at < ? AND id <= (SELECT id FROM pending_appends ORDER BY id DESC LIMIT 1 OFFSET ${KEPT_NOTES})`

export interface PendingAppend {
  id: number
  accountId: number
  mailboxPath: string
  contentHash: string
  fingerprint: EnvelopeFingerprint
  floor: AppendFloor | null
  /** A discarded draft has no row that leads to what its uploads may have left. */
  origin: 'replay' | 'copy' | 'move' | 'draft' | 'discarded draft'
  createdAt: number
}

export async function contentHashOf(source: Uint8Array): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of piecesOf(source)) hash.update(piece)
  return hash.digest('hex')
}

/** Returns the note's id; null when it could not be written, and the APPEND then goes out without one. */
export function notePendingAppend(
  db: Connection,
  note: Omit<PendingAppend, 'id' | 'createdAt'>,
): number | null {
  const now = Date.now()
  const write = () => {
    prepared(db, DROP_OLD_NOTES).run(now - PENDING_APPEND_MAX_AGE_MS)
    const { lastInsertRowid } = prepared(
      db,
      `
      INSERT INTO pending_appends (mail_account_id, mailbox_path, content_hash, message_id, fingerprint,
        uid_validity, uid_next, origin, created_at)
      VALUES (@accountId, @mailboxPath, @contentHash, @messageId, @fingerprint, @uidValidity, @uidNext, @origin, @now)
    `,
    ).run({
      ...note,
      messageId: note.fingerprint.messageId,
      fingerprint: JSON.stringify(note.fingerprint),
      uidValidity: note.floor?.uidValidity ?? null,
      uidNext: note.floor?.uidNext ?? null,
      now,
    })
    return Number(lastInsertRowid)
  }
  return guarded('[pending-appends] could not note an APPEND, it goes out unguarded:', write, null)
}

export function clearPendingAppend(db: Connection, id: number | null | undefined): void {
  if (!id) return
  guarded('[pending-appends] could not clear a settled APPEND:', () =>
    prepared(db, 'DELETE FROM pending_appends WHERE id = ?').run(id),
  )
}

/** For a copy that was found by its Message-ID, before the mail's bytes were known. */
export function clearPendingAppendsOfMessage(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  messageId: string | null,
): void {
  const sql = 'DELETE FROM pending_appends WHERE mail_account_id = ? AND mailbox_path = ? AND message_id = ?'
  guarded('[pending-appends] could not clear settled APPENDs:', () =>
    prepared(db, sql).run(accountId, mailboxPath, bareMessageId(messageId)),
  )
}

/** The open APPENDs of these bytes into this folder, oldest first. */
export function pendingAppendsOf(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  contentHash: string,
): PendingAppend[] {
  return readNotes(
    db,
    'mail_account_id = ? AND mailbox_path = ? AND content_hash = ?',
    accountId,
    mailboxPath,
    contentHash,
  )
}

export function hasPendingAppend(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  messageId: string | null,
): boolean {
  const condition = 'mail_account_id = ? AND mailbox_path = ? AND message_id = ?'
  return readNotes(db, condition, accountId, mailboxPath, bareMessageId(messageId)).length > 0
}

/** For a draft, whose every revision has other bytes and the same Message-ID. */
export function pendingDraftAppends(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  messageId: string | null,
): PendingAppend[] {
  return readNotes(
    db,
    `mail_account_id = ? AND mailbox_path = ? AND message_id = ? AND origin = 'draft'`,
    accountId,
    mailboxPath,
    bareMessageId(messageId),
  )
}

/** Those whose outcome nobody knows yet. */
export function stillPending(db: Connection, notes: readonly PendingAppend[]): PendingAppend[] {
  const open = new Set(readNotes(db, 'true').map(({ id }) => id))
  return notes.filter(({ id }) => open.has(id))
}

/** The next upload of the draft finds out whether the last one has landed. */
export function hasOpenDraftAppend(db: Connection, accountId: number, messageId: string): boolean {
  const condition = `mail_account_id = ? AND message_id = ? AND origin = 'draft'`
  return readNotes(db, condition, accountId, bareMessageId(messageId)).length > 0
}

/** For a draft that the user has sent or discarded, or whose text is safe elsewhere: its sender may have changed meanwhile. */
export function noteDraftDiscarded(db: Connection, messageId: string | null): number {
  const sql = `UPDATE pending_appends SET origin = 'discarded draft' WHERE origin = 'draft' AND message_id = ?`
  return prepared(db, sql).run(bareMessageId(messageId)).changes
}

export function pendingAppendsOfDiscardedDrafts(db: Connection): PendingAppend[] {
  return readNotes(db, `origin = 'discarded draft'`)
}

/** The floor for a look that must find the copy of any of these notes. */
export function floorOfNotes(notes: readonly PendingAppend[]): AppendFloor | null {
  return notes.every(note => note.floor) ? (notes[0]?.floor ?? null) : null
}

const NOTES = `
  SELECT id, mail_account_id AS accountId, mailbox_path AS mailboxPath, content_hash AS contentHash, fingerprint,
    uid_validity AS uidValidity, uid_next AS uidNext, origin, created_at AS createdAt
  FROM pending_appends`

type Row = Omit<PendingAppend, 'floor'> & { [Key in keyof AppendFloor]: AppendFloor[Key] | null }

function readNotes(db: Connection, condition: string, ...params: unknown[]): PendingAppend[] {
  return prepared<Row>(db, `${NOTES} WHERE ${condition} ORDER BY id`)
    .all(...params)
    .map(({ uidValidity, uidNext, ...note }) => ({
      ...note,
      floor: uidValidity && uidNext ? { uidValidity, uidNext } : null,
    }))
}
