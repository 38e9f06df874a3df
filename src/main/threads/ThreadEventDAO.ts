import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'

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
interface MailHistoryInput extends ThreadEventInput {
  mail_pid: number
}

/** The rest follows after the next build, so that no window waits long. */
const MAX_FLUSHED = 5_000

const INSERT_EVENT = `
  INSERT INTO thread_events (thread_id, mail_pid, event_type, actor, occurred_at, tag_id, data, action_id)
  SELECT thread_id, (SELECT pid FROM mails WHERE pid = @mailPid), @type, @actor, @occurredAt, @tagId, @data, @actionId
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

const WAIT = 'INSERT INTO waiting_thread_events (mail_pid, event_json) VALUES (?, ?)'

const WAITING_WITH_THREAD = `
  SELECT w.id, w.event_json, t.thread_id FROM waiting_thread_events w
  JOIN mails m ON m.pid = w.mail_pid JOIN threads t ON t.thread_id = m.thread_id
  WHERE @pids IS NULL OR w.mail_pid IN (SELECT value FROM json_each(@pids))
  ORDER BY w.id LIMIT ${MAX_FLUSHED}`

/**
 * Writes the history of moved or copied mails and returns how many entries were written. The entry of a mail that has
 * no thread yet, as when a rule moves it before the sync has threaded it, waits for `flushDeferredMailEvents`. Never
 * throws: the action stands either way.
 */
export function writeMailHistoryEvents(events: readonly MailHistoryInput[]): number {
  const entries = () => events.filter(event => event.mail_pid > 0)
  return inOneWrite(entries, event => {
    const placeOf = prepared<{ pid: number | null; threadId: string | null }>(db, PLACE_OF_ENTRY)
    const { pid, threadId } = placeOf.get({ pid: event.mail_pid, threadId: event.thread_id ?? null })!
    const entry = { ...event, occurred_at: event.occurred_at ?? Date.now() }
    if (threadId) return createEvent({ ...entry, thread_id: threadId, mail_pid: pid }) > 0
    if (pid) prepared(db, WAIT).run(pid, JSON.stringify(entry))
    return false
  })
}

/** Writes the waiting entries of these mails, or of all, that have a thread by now. It only reads when there are none. */
export function flushDeferredMailEvents(pids?: readonly number[]): number {
  const ready = () =>
    prepared<{ id: number; event_json: unknown; thread_id: string }>(db, WAITING_WITH_THREAD).all({
      pids: pids ? JSON.stringify(pids) : null,
    })
  return inOneWrite(ready, ({ id, event_json, thread_id }) => {
    prepared(db, 'DELETE FROM waiting_thread_events WHERE id = ?').run(id)
    const entry = parseRowJsonObject(event_json) as unknown as MailHistoryInput
    return createEvent({ ...entry, thread_id }) > 0
  })
}

/** Returns for how many entries `write` returned true. Never throws. */
function inOneWrite<Entry>(read: () => readonly Entry[], write: (entry: Entry) => boolean): number {
  const work = () => {
    const entries = read()
    return entries.length > 0 ? db.transaction(() => entries.filter(write).length)() : 0
  }
  return guarded('[history] could not write the history entries of moved or copied mails:', work, 0)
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
