import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import { guarded } from '#main/foundation/failures.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { PreparedMailItem } from '#main/intake/pipeline/prepareMailWrite.ts'
import { extractHeaderString } from '#main/search/conditions/headerText.ts'
import { appearanceOf } from './appearance.ts'

// The arrived mails that somebody still has to act on. Each is noted in the transaction that writes its row, so that
// whenever the app ends, none is passed over.

/** While the sync is still to follow up the row. */
const IN_HAND = 0

const NOTE_NEW_ROW = `
  INSERT OR IGNORE INTO automation_pending_rules (pid, mailbox_id, headers, held_at, was_read)
  SELECT pid, mailbox_id, @headers, ${IN_HAND}, is_seen FROM mails
  WHERE mailbox_id = @mailboxId AND uid = @uid AND pid > @newestPid`

const HOLD = `
  INSERT INTO automation_pending_rules (pid, mailbox_id, headers, held_at, was_read)
  SELECT pid, mailbox_id, @headers, @now, is_seen FROM mails WHERE pid = @pid
  ON CONFLICT (pid) DO UPDATE SET headers = ifnull(@headers, headers), held_at = iif(held_at = ${IN_HAND}, @now, held_at)`

const READ = `
  SELECT w.pid, w.headers, w.held_at AS heldAt, w.was_read AS wasRead, m.mailbox_id IS w.mailbox_id AS isInPlace,
    coalesce(m.mail_body, '') IN ('', @placeholder) OR m.crypto_content_status IS 'pending' AS isBodyPending
  FROM automation_pending_rules w LEFT JOIN mails m ON m.pid = w.pid WHERE w.pid = @pid`

export interface WaitingArrival {
  pid: number
  headers: string | null
  heldAt: number
  /** Before this device first saw it. */
  wasRead: number
  /** Whoever has moved the mail since has dealt with it. */
  isInPlace: number
  /** The body has not come, or is still to be decrypted. */
  isBodyPending: number
}

/**
 * They go into the transaction of the mail's row. `newestPid` is that of the newest row before: where the insert meets a row
 * that somebody else has just stored or moved there, that one acts on the mail.
 */
export function newRowNotes(item: PreparedMailItem, wasThere: boolean, newestPid = 0): Statement[] {
  if (wasThere) return []
  const { row, message, uid } = item
  const headers = extractHeaderString(message) ?? null
  const mailboxId = String(row.mailbox_id)
  return [{ sql: NOTE_NEW_ROW, params: [{ mailboxId, uid, headers, newestPid }] }]
}

/**
 * Leaves the mail to a later pass; a second hold does not prolong the first. If that can't be noted now, the next start
 * finds it noted with its row.
 */
export function holdArrival(pid: number, headers?: string): void {
  guarded(`[arrivals] mailPid ${pid} could not be held:`, () =>
    prepared(db, HOLD).run({ pid, headers: headers ?? null, now: Date.now() }),
  )
}

export function releaseArrival(pid: number): void {
  guarded(`[arrivals] mailPid ${pid} could not be released:`, () => {
    const isNoted = prepared(db, 'SELECT 1 FROM automation_pending_rules WHERE pid = ?').get(pid)
    if (isNoted) prepared(db, 'DELETE FROM automation_pending_rules WHERE pid = ?').run(pid)
  })
}

/** The oldest mail first, though a sync fetches the newest first: a mail may change the event that an earlier one brings. */
export function heldArrivals(): { pid: number; accountId: number }[] {
  // The folder's id begins with the account's, which is all that the cast reads.
  const sql = `
    SELECT w.pid, CAST(w.mailbox_id AS INTEGER) AS accountId FROM automation_pending_rules w
    LEFT JOIN mails m ON m.pid = w.pid WHERE held_at != ${IN_HAND} ORDER BY m.date, m.uid`
  return db.prepare<[], { pid: number; accountId: number }>(sql).all()
}

export function readWaitingArrival(pid: number): WaitingArrival | undefined {
  return prepared<WaitingArrival>(db, READ).get({ pid, placeholder: METADATA_BODY_PLACEHOLDER })
}

/** Takes over the rows that a sync has written and could not follow up: all of them at the start of the app. */
export function holdUnfinishedArrivals(among?: readonly number[]): void {
  const pids = db
    .prepare<[], number>(`SELECT pid FROM automation_pending_rules WHERE held_at = ${IN_HAND}`)
    .pluck()
    .all()
  for (const pid of pids) {
    if (among && !among.includes(pid)) continue
    if (appearanceOf(pid) === 'arrived') holdArrival(pid)
    else releaseArrival(pid)
  }
}
