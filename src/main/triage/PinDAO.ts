/*
 * Pins and unpins mails by account and message identity, not by row. Single, toggled and bulk
 * changes all end in writePins, which turns pids into identities, writes them in one transaction
 * and collects the rows affected. The broadcast follows only once that write has returned, so
 * windows do not hear of a change that threw.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { pidsSharingIdentity } from '#main/identity/MailIdentityDAO.ts'
import { IS_PINNED_SQL } from '#main/localCopy/columns/PinSql.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { copiesOfPids } from '#main/tags/tagAssignments.ts'
import type { BulkPinResult, PinResult } from './channels.ts'

/** A pin belongs to the message: it covers every folder copy in the account, and outlives a move made elsewhere. */

const PIN = `
  INSERT INTO mail_pin_metadata (mail_account_id, identity, identity_kind, pinned_at)
  VALUES (@accountId, @identity, 'message-id', @pinned_at)
  ON CONFLICT DO UPDATE SET pinned_at = excluded.pinned_at`

/**
 * Runs with the same parameters as PIN, though it has no use for pinned_at. Where no pin is stored
 * it deletes nothing, and the result is still ok.
 */
const UNPIN = 'DELETE FROM mail_pin_metadata WHERE mail_account_id = @accountId AND identity = @identity'

export function isPinned(mailPid: number): boolean {
  // A pid without a row in mails reads as not pinned, so a toggle then tries to pin it.
  return db.prepare(`SELECT 1 FROM mails m WHERE m.pid = ? AND ${IS_PINNED_SQL}`).get(mailPid) !== undefined
}

/** Pinning a pinned mail again makes it the newest pin. */
export function setPinForMail(mailPid: number, pinned: boolean): PinResult {
  const { ok, isPinned, pinned_at, affectedPids } = writePins([mailPid], pinned)
  // Here the one pid had no identity: nothing was written, so no broadcast goes out, and isPinned
  // is false whatever was asked.
  if (!ok) return { ok, isPinned: false, pinned_at: null, affectedPids, reason: 'no-identity' }
  broadcast('pin-state-changed', { pids: affectedPids, mailPid, isPinned, pinned_at })
  return { ok, isPinned, pinned_at, affectedPids }
}

export function togglePin(mailPid: number): PinResult {
  return setPinForMail(mailPid, !isPinned(mailPid))
}

export function bulkSetPin(mailPids: readonly number[], pinned: boolean): BulkPinResult {
  // An empty selection counts as success, without a write or a broadcast.
  if (!Array.isArray(mailPids) || mailPids.length === 0) {
    return { ok: true, isPinned: Boolean(pinned), pinned_at: null, affectedPids: [], skipped: 0 }
  }
  const result = writePins(mailPids, pinned)
  broadcast('pin-state-changed', {
    pids: result.affectedPids,
    isPinned: result.isPinned,
    pinned_at: result.pinned_at,
  })
  return result
}

/** All get the same time, so that the page orders the new pins as its next reload will. */
function writePins(mailPids: readonly number[], pinned: boolean): BulkPinResult {
  const pinned_at = pinned ? Date.now() : null
  const copies = copiesOfPids(mailPids)
  const write = db.prepare(pinned ? PIN : UNPIN)
  // All or none: an error in one write rolls back the others and reaches the caller.
  db.transaction(() => {
    for (const copy of copies) write.run({ ...copy, pinned_at })
  })()
  // A set, because two selected pids may be folder copies of one message and bring the same rows.
  const affectedPids = new Set(copies.flatMap(copy => pidsSharingIdentity(copy.accountId, copy.identity)))
  const skipped = mailPids.length - copies.length
  // A partial success is not ok, yet its pins are stored: with 5 pids and 3 copies found, 3 are
  // written and skipped is 2.
  return { ok: skipped === 0, isPinned: Boolean(pinned), pinned_at, affectedPids: [...affectedPids], skipped }
}
