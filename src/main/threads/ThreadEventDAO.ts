import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { type DeferredEntry, deferMailEvents, takeDeferredMailEvents } from './DeferredThreadEvents.ts'

type ThreadEventType =
  | 'tag_added'
  | 'tag_removed'
  | 'tag_renamed'
  | 'tag_color_changed'
  | 'tag_deleted'
  | 'flag_color_set'
  | 'flag_color_removed'
  | 'moved'
  | 'copied'
  | 'snoozed'
  | 'unsnoozed'
  | 'follow_up_set'
  | 'follow_up_resolved'
  | 'note_added'
  | 'note_changed'
  | 'note_removed'
  | 'reaction'
  | 'calendar_rsvp'

/** "imap_sync" is a change found on the server, "automation" a rule. */
type ThreadEventActor = 'user' | 'system' | 'imap_sync' | 'automation'

interface ThreadEventInput {
  thread_id?: string | null
  /** None for an event of the whole conversation. */
  mail_pid?: number | null
  event_type: ThreadEventType
  actor?: ThreadEventActor
  occurred_at?: number
  tag_id?: number | null
  data?: object | null
  action_id?: string | null
}

/** `thread_id` is the thread that the mail was in before the action, if any. */
export interface MailHistoryInput extends ThreadEventInput {
  mail_pid: number
}

const INSERT_EVENT = `
  INSERT INTO thread_events (thread_id, mail_pid, event_type, actor, occurred_at, tag_id, data, action_id)
  SELECT thread_id, @mailPid, @type, @actor, @occurredAt, @tagId, @data, @actionId
  FROM threads WHERE thread_id = @threadId`

/** Returns the event's id, or 0 when there is no such thread. Throws on a database error. */
export function createEvent(event: ThreadEventInput): number {
  const { changes, lastInsertRowid } = prepared(db, INSERT_EVENT).run({
    threadId: event.thread_id ?? null,
    mailPid: event.mail_pid ?? null,
    type: event.event_type,
    actor: event.actor ?? 'user',
    occurredAt: event.occurred_at ?? Date.now(),
    tagId: event.tag_id ?? null,
    data: event.data ? JSON.stringify(event.data) : null,
    actionId: event.action_id ?? null,
  })
  return changes > 0 ? Number(lastInsertRowid) : 0
}

/** The same for many in one transaction; returns how many were written. */
export function createEventsBatch(events: readonly (ThreadEventInput | null | undefined)[]): number {
  const threaded = events.filter((event): event is ThreadEventInput => Boolean(event?.thread_id))
  if (threaded.length === 0) return 0
  return db.transaction(() => threaded.filter(event => createEvent(event) > 0).length)()
}

/**
 * Writes the history of moved or copied mails and returns how many entries were written. The entry of a mail
 * that has no thread yet waits for `flushDeferredMailEvents`. Never throws: the action stands either way.
 */
export function writeMailHistoryEvents(events: readonly MailHistoryInput[]): number {
  const now = Date.now()
  const entries = events.filter(event => event.mail_pid > 0)
  return writeOrDefer(
    entries.map(event => ({ ...event, occurred_at: event.occurred_at ?? now, deferredAt: now })),
  )
}

/** Writes the waiting entries of these mails, or of all, that have a thread by now. Cheap when nothing waits. */
export function flushDeferredMailEvents(pids?: Iterable<number>): number {
  return writeOrDefer(takeDeferredMailEvents(pids))
}

/** A named thread without mails is shown nowhere, so it yields to the mail's present one. */
const PLACE_OF_ENTRY = `
  SELECT m.pid, coalesce(
      CASE WHEN EXISTS (SELECT 1 FROM mails WHERE thread_id = named.thread_id) THEN named.thread_id END,
      present.thread_id,
      named.thread_id
    ) AS threadId
  FROM (SELECT 1)
  LEFT JOIN mails AS m ON m.pid = @pid
  LEFT JOIN threads AS present ON present.thread_id = m.thread_id
  LEFT JOIN threads AS named ON named.thread_id = @threadId`

function writeOrDefer(entries: readonly DeferredEntry[]): number {
  if (entries.length === 0) return 0
  const write = () => {
    const placeOf = prepared<{ pid: number | null; threadId: string | null }>(db, PLACE_OF_ENTRY)
    const unthreaded: DeferredEntry[] = []
    let written = 0
    for (const entry of entries) {
      const { pid, threadId } = placeOf.get({ pid: entry.mail_pid, threadId: entry.thread_id ?? null })!
      if (threadId) {
        createEvent({ ...entry, thread_id: threadId, mail_pid: pid })
        written++
      } else if (pid) {
        unthreaded.push(entry)
      }
    }
    deferMailEvents(unthreaded)
    return written
  }
  const failure = '[history] could not write the history entries of moved or copied mails:'
  return guarded(failure, () => db.transaction(write)(), 0)
}

/** For what, in the end, never happened. */
export function deleteEvent(eventId: number): void {
  prepared(db, 'DELETE FROM thread_events WHERE id = ?').run(eventId)
}

/** Lays fields over an event's data, for a state that it reaches later. False when there is no such event. */
export function updateEventData(eventId: number | null | undefined, fields: object): boolean {
  const id = Number(eventId) || 0
  const event = prepared<{ data: unknown }>(db, 'SELECT data FROM thread_events WHERE id = ?').get(id)
  if (!event) return false
  const data = JSON.stringify({ ...parseRowJsonObject(event.data), ...fields })
  prepared(db, 'UPDATE thread_events SET data = ? WHERE id = ?').run(data, id)
  return true
}
