import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { ThreadEvent } from '#main/foundation/records/ThreadEvent.ts'
import type { TimelineItem } from './channels.ts'
import { groupHistoryEvents } from './MoveHistory.ts'
import { backfillReactionEventsForThread } from './reactionEvents.ts'

/** Answers to invitations also by where their mails are now: one that changes its account leaves its history behind. */
export function getThreadEvents(threadId: string): ThreadEvent[] {
  return readEvents(
    `thread_id = @value
      OR (event_type = 'calendar_rsvp' AND mail_pid IN (SELECT pid FROM mails WHERE thread_id = @value))`,
    threadId,
  )
}

export function getUnsnoozedEventsByPid(pid: number): ThreadEvent[] {
  return readEvents(`+event_type = 'unsnoozed' AND mail_pid = @value`, pid)
}

/** By where the mails are now: an event may still name an older thread of its mail. */
export function getUnsnoozedEventsForThread(threadId: string): ThreadEvent[] {
  return readEvents(
    `+event_type = 'unsnoozed' AND mail_pid IN (SELECT pid FROM mails WHERE thread_id = @value)`,
    threadId,
  )
}

function readEvents(condition: string, value: string | number): ThreadEvent[] {
  const sql = `SELECT * FROM thread_events WHERE ${condition} ORDER BY occurred_at, id`
  return prepared<object>(db, sql).all({ value }).map(ThreadEvent.fromDB)
}

/** Mails and events in time order; at the same moment the mail comes first. */
export function getThreadTimeline(threadId: string): TimelineItem[] {
  backfillReactionEventsForThread(threadId)
  const mails = prepared<{ pid: number; date: number | string | null }>(
    db,
    'SELECT pid, date FROM mails WHERE thread_id = ? ORDER BY +date, pid',
  ).all(threadId)
  const events = groupHistoryEvents(getThreadEvents(threadId))
  const items: TimelineItem[] = [
    ...mails.map(mail => ({
      type: 'mail' as const,
      timestamp: new Date(mail.date ?? 0).getTime() || 0,
      mail,
    })),
    ...events.map(event => ({ type: 'event' as const, timestamp: event.occurred_at, event })),
  ]
  return items.sort((a, b) => a.timestamp - b.timestamp)
}
