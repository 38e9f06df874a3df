import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { CalDAVAccount, CalDAVPending, CalDAVQueueStatus } from '../channels.ts'

/** The changes that wait for a calendar server: at most one for each event in each calendar. */

export interface EventKey {
  accountId: string
  calendarUrl: string
  uid: string
}

export interface CalendarChange extends EventKey {
  action: 'put' | 'delete'
  /** For a "delete" it only tells whose event it is. */
  ics: string
  source: 'manual' | 'rule' | 'invitation-reply'
  summary: string | null
  /** The sender of the mail that the change came from. */
  sender: string | null
  replaceConfirmed?: boolean
  /** It may create the entry, but not touch one that is there. */
  addOnly?: boolean
}

export interface PendingWrite extends CalendarChange {
  id: number
  /** Grows when a newer change takes the row over; an attempt settles the row only under the one it read. */
  generation: number
  attempts: number
  createdAt: number
  /** When the next attempt was to be. */
  dueAt: number
  held: 0 | 1
}

const UPSERT = `
  INSERT INTO caldav_pending_writes (
    caldav_account_id, calendar_url, uid, action, ics, source, summary, sender, replace_confirmed, add_only,
    next_attempt_at, created_at
  ) VALUES (
    @accountId, @calendarUrl, @uid, @action, @ics, @source, @summary, @sender, @replaceConfirmed, @addOnly, @now, @now
  )
  ON CONFLICT (caldav_account_id, calendar_url, uid) DO UPDATE SET
    action = @action, ics = @ics, source = @source, summary = @summary, sender = @sender,
    replace_confirmed = @replaceConfirmed, add_only = @addOnly, generation = generation + 1, attempts = 0,
    next_attempt_at = @now, created_at = @now, last_error = NULL, last_status = NULL, held = 0`

const KEY_COLUMNS = 'caldav_account_id AS accountId, calendar_url AS calendarUrl, uid'

/** The id of a discarded row is given out again, and the new row starts at the same generation. */
const SAME_CHANGE = 'id = @id AND generation = @generation AND created_at = @createdAt'

const ROW_OF_KEY = `
  SELECT id, ${KEY_COLUMNS}, action, ics, source, summary, sender, generation, attempts, held,
    created_at AS createdAt, next_attempt_at AS dueAt, replace_confirmed AS replaceConfirmed, add_only AS addOnly
  FROM caldav_pending_writes
  WHERE caldav_account_id = @accountId AND calendar_url = @calendarUrl AND uid = @uid`

const STATUS = `
  SELECT counts.*, worst.last_error AS lastError, worst.last_status AS lastStatus
  FROM (
    SELECT caldav_account_id AS accountId, count(*) AS pending, sum(held) AS held,
      min(created_at) AS oldestCreatedAt, min(next_attempt_at) AS nextAttemptAt
    FROM caldav_pending_writes GROUP BY caldav_account_id
  ) AS counts
  LEFT JOIN caldav_pending_writes AS worst ON worst.id = (
    SELECT id FROM caldav_pending_writes WHERE caldav_account_id = counts.accountId AND last_error IS NOT NULL
    ORDER BY attempts DESC, id DESC LIMIT 1
  )`

/** No wait is so long: one that seems to be was stored while the clock was ahead. */
const TOO_LONG_A_WAIT_MS = 6 * 60 * 60_000

export function announceQueueChange(): void {
  broadcast('integrations:caldav:queue-changed', {})
}

export function enqueue(change: CalendarChange): void {
  db.prepare(UPSERT).run({
    ...change,
    replaceConfirmed: change.replaceConfirmed ? 1 : 0,
    addOnly: change.addOnly ? 1 : 0,
    now: Date.now(),
  })
  announceQueueChange()
}

export function loadRow({ accountId, calendarUrl, uid }: EventKey): PendingWrite | undefined {
  const row = db.prepare<[EventKey], PendingWrite>(ROW_OF_KEY).get({ accountId, calendarUrl, uid })
  return row && { ...row, replaceConfirmed: Boolean(row.replaceConfirmed), addOnly: Boolean(row.addOnly) }
}

export function dueKeys(limit: number, exceptAccounts: Iterable<string>): EventKey[] {
  return db
    .prepare<object, EventKey>(`
      SELECT ${KEY_COLUMNS} FROM caldav_pending_writes
      WHERE next_attempt_at NOT BETWEEN @now + 1 AND @now + ${TOO_LONG_A_WAIT_MS} AND held = 0
        AND caldav_account_id NOT IN (SELECT value FROM json_each(@except))
      ORDER BY next_attempt_at, id LIMIT @limit
    `)
    .all({ now: Date.now(), limit, except: JSON.stringify([...exceptAccounts]) })
}

export function removeRow({ id, generation, createdAt }: PendingWrite): void {
  db.prepare(`DELETE FROM caldav_pending_writes WHERE ${SAME_CHANGE}`).run({ id, generation, createdAt })
}

/** With a failure the row keeps its new number of attempts, too. */
export function postpone(
  { id, generation, createdAt, attempts }: PendingWrite,
  waitMs: number,
  failure?: { message: string; status: number | null },
): void {
  const counted = failure ? ', attempts = @attempts, last_error = @message, last_status = @status' : ''
  db.prepare(`UPDATE caldav_pending_writes SET next_attempt_at = @at ${counted} WHERE ${SAME_CHANGE}`).run({
    id,
    generation,
    createdAt,
    attempts,
    at: Date.now() + waitMs,
    message: failure?.message,
    status: failure?.status,
  })
}

/** What failed for want of a network need not sit out its wait once that is back. */
export function makeUnansweredDue(): void {
  db.prepare(
    'UPDATE caldav_pending_writes SET next_attempt_at = @now WHERE last_status IS NULL AND next_attempt_at > @now',
  ).run({ now: Date.now() })
}

/** Null stands for all accounts. A released change gets a new week to reach the server. */
export function makeDue(accountId: string | null, releaseHeld: boolean): void {
  const released = releaseHeld ? ', created_at = iif(held, @now, created_at), held = 0' : ''
  db.prepare(`
    UPDATE caldav_pending_writes SET next_attempt_at = @now, attempts = 0 ${released}
    WHERE caldav_account_id = ifnull(@accountId, caldav_account_id)
  `).run({ accountId, now: Date.now() })
  announceQueueChange()
}

/** A server that got another address has the same calendars there. */
export function followCalendars({ id, calendars }: CalDAVAccount): void {
  const waiting = db
    .prepare<[string], string>(
      'SELECT DISTINCT calendar_url FROM caldav_pending_writes WHERE caldav_account_id = ?',
    )
    .pluck()
    .all(id)
  for (const old of waiting.filter(old => !calendars.some(({ url }) => url === old))) {
    const moved = calendars.find(({ url }) => new URL(url).pathname === URL.parse(old)?.pathname)
    if (!moved) continue
    db.prepare(
      'UPDATE OR IGNORE caldav_pending_writes SET calendar_url = ? WHERE caldav_account_id = ? AND calendar_url = ?',
    ).run(moved.url, id, old)
  }
}

export function getCalDAVQueueStatus(): CalDAVQueueStatus[] {
  return db.prepare<[], CalDAVQueueStatus>(STATUS).all()
}

export function getCalDAVPendingForEvent(uid: string): CalDAVPending {
  const { pending, held, refused } = db
    .prepare<[string], { pending: number; held: number; refused: number }>(`
      SELECT count(*) AS pending, total(held) AS held, total(last_status IN (401, 403)) AS refused
      FROM caldav_pending_writes WHERE uid = ?
    `)
    .get(uid.trim())!
  return { pending, held, signInRefused: refused > 0 }
}

export function discardCalDAVQueue(accountId: string): number {
  const { changes } = db
    .prepare('DELETE FROM caldav_pending_writes WHERE caldav_account_id = ?')
    .run(accountId)
  announceQueueChange()
  return changes
}

/** Those to one event, in all calendars; false when none waited. */
export function discardWaitingAnswers(uid: string): boolean {
  const { changes } = db
    .prepare("DELETE FROM caldav_pending_writes WHERE uid = ? AND source = 'invitation-reply'")
    .run(uid.trim())
  announceQueueChange()
  return changes > 0
}

export function pullCalDAVRetriesBack(stepMs: number): void {
  guarded('[caldav] pulling retry times back after a clock change failed:', () => {
    const { changes } = db
      .prepare(
        'UPDATE caldav_pending_writes SET next_attempt_at = max(@now, next_attempt_at - @stepMs) WHERE next_attempt_at > @now',
      )
      .run({ now: Date.now(), stepMs })
    if (changes > 0) announceQueueChange()
  })
}
