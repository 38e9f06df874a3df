import { randomBytes } from 'node:crypto'
import { db } from '#main/database/sqliteDatabase.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import type { DeletionTarget } from '#main/localCopy/mails/ReconcileDeleteGuard.ts'
import { copyMetadataToIdentity } from '#main/queue/IdentityMetadataCarry.ts'
import { SAVED_DEBT_KEY } from './DraftUploadDebt.ts'
import { isUploadRunning } from './uploadState.ts'

/**
 * Drafts whose text no server has. When the copy that such a draft was saved over leaves the
 * server, or turns out to be another device's, the draft keeps its row and goes up as a new one.
 */

/** For `m`, a row of `mails`. A save owes its text in the transaction that writes it, so every connection can ask. */
export const IS_ONLY_HERE = `(m.draft_protection IS 'device' OR m.pid IN (
  SELECT owed.value FROM tag_keyword_meta AS saved, json_each(saved.value, '$.pids') AS owed
  WHERE saved.key = '${SAVED_DEBT_KEY}'))`

/** The note of when a backup was restored. */
export const RESTORED_AT = 'drafts_restored_at'

const IS_UNTOUCHED_SINCE_RESTORE = `
  SELECT 1 FROM mails JOIN tag_keyword_meta ON key = '${RESTORED_AT}' WHERE pid = ? AND date < CAST(value AS INTEGER)`

const RELEASE = `
  UPDATE mails SET id = NULL, uid = NULL, uid_validity = NULL, message_id = @newId
  WHERE pid = @pid RETURNING mail_account_id AS accountId`

/** What is noted of uploads whose answer was lost goes with the draft: what they left on the server is still its own. */
const TAKE_UPLOADS_ALONG = `
  UPDATE pending_appends SET message_id = @newId
  WHERE origin = 'draft' AND mail_account_id = @accountId AND message_id = @oldId`

/** A draft keeps it through all its revisions. */
export function newDraftMessageId(): string {
  return `qxr-draft-${Date.now()}-${randomBytes(6).toString('hex')}@local`
}

export function isDraftOnlyHere(pid: number): boolean {
  return db.prepare(`SELECT 1 FROM mails AS m WHERE m.pid = ? AND ${IS_ONLY_HERE}`).get(pid) !== undefined
}

/**
 * Takes the drafts among these rows off the copies that they name, and returns their pids. One
 * that is being uploaded stays as it is: it is about to name its new copy.
 */
export function releaseDraftsOnlyHere(mailboxId: string, targets: readonly DeletionTarget[]): number[] {
  const find = db.prepare<object, { message_id: string | null }>(
    `SELECT m.message_id FROM mails AS m
     WHERE m.pid = @pid AND m.mailbox_id = @mailboxId AND ifnull(max(ifnull(m.uid, 0), 0) = @uid, 1) AND ${IS_ONLY_HERE}`,
  )
  return targets.flatMap(({ pid, uid = null }) => {
    const draft = find.get({ pid, uid, mailboxId })
    if (!draft) return []
    if (!isUploadRunning(pid)) releaseDraft(pid, draft.message_id)
    return pid
  })
}

/** The draft is as it came with a backup, so its server may know more of it by now. */
export function isUntouchedSinceRestore(pid: number): boolean {
  return db.prepare(IS_UNTOUCHED_SINCE_RESTORE).get(pid) !== undefined
}

/** Takes the draft off the copy that it names. */
export function releaseDraft(pid: number, messageId: string | null): void {
  // Only by its own id can a draft from a backup find what has become of it since.
  if (isUntouchedSinceRestore(pid)) {
    db.prepare('UPDATE mails SET uid = NULL, uid_validity = NULL WHERE pid = ?').run(pid)
    return
  }
  db.transaction(() => {
    const newId = newDraftMessageId()
    const { accountId } = db.prepare<object, { accountId: number }>(RELEASE).get({ pid, newId })!
    const oldId = plainMessageId(messageId ?? '')
    db.prepare(TAKE_UPLOADS_ALONG).run({ newId, accountId, oldId })
    copyMetadataToIdentity(db, accountId, oldId, newId)
  })()
}
