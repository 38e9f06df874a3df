/*
 * Connects the thread requests of the windows to the functions that answer them. Lookups pass
 * straight on to other modules, whereas rebuilding and dismissing are handled here, inside guarded
 * with false as the answer on failure. A dismissal covers a group of equal events and then tells
 * the windows once. The timeline request is not a pure read: it first fills in missing reaction
 * events.
 */
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { buildThreadsForAccount } from './build/accountBuild.ts'
import type { ThreadRequests } from './channels.ts'
import { readConversation, readOpenMails } from './conversationMails.ts'
import { readEarlierTexts } from './earlierTexts.ts'
import { getAllMailsForThreadId, getThread } from './ThreadDAO.ts'
import { updateEventData } from './ThreadEventDAO.ts'
import {
  getThreadEvents,
  getThreadTimeline,
  getUnsnoozedEventsByPid,
  getUnsnoozedEventsForThread,
} from './timeline.ts'

export const threadsSubsystem: Subsystem<ThreadRequests> = {
  requests: {
    'get-thread-for-threadid': (_event, threadId) => getThread(threadId),
    'get-all-mails-for-threadid': (_event, threadId) => getAllMailsForThreadId(threadId),
    'get-conversation': (_event, pid, known) => readConversation(Number(pid), known),
    'get-open-mails': (_event, pids) => readOpenMails(pids),
    'get-earlier-texts': (_event, pid) => readEarlierTexts(Number(pid)),
    'rebuild-threads-for-account': (_event, accountId) =>
      guarded('rebuild-threads-for-account error:', () => rebuild(accountId), false),
    'get-thread-timeline': (_event, threadId) => getThreadTimeline(threadId),
    'get-thread-events': (_event, threadId) => getThreadEvents(threadId),
    'get-unsnoozed-events-by-pid': (_event, pid) => getUnsnoozedEventsByPid(pid),
    'get-unsnoozed-events-for-thread': (_event, threadId) => getUnsnoozedEventsForThread(threadId),
    'dismiss-thread-event': (_event, eventId) =>
      guarded('dismiss-thread-event failed:', () => dismiss(eventId), false),
  },
}

/** Account 0 holds the app's own mails. */
async function rebuild(accountId: number): Promise<boolean> {
  // Lets 0 through, which a plain falsy test would refuse; undefined, null, NaN and an empty text
  // answer false without a build.
  if (!accountId && accountId !== 0) return false
  // Awaited, so that true is answered only after the build has ended.
  await buildThreadsForAccount(Number(accountId))
  return true
}

/** The mails of a conversation that came back together have an entry each, and show as one. */
const SHOWN_WITH_IT = `
  SELECT other.id FROM thread_events AS one JOIN thread_events AS other USING (thread_id, event_type)
  WHERE one.id = ? AND other.data IS one.data`

function dismiss(eventId: number): boolean {
  // The join finds the event itself too, so an unknown id is what gives an empty list. All ids are
  // read before the first update, because the grouping compares data, which the updates change.
  // With events 11, 12 and 13 alike in thread, type and data, dismissing 12 marks all three.
  const entries = prepared<{ id: number }>(db, SHOWN_WITH_IT).all(Number(eventId))
  if (entries.length === 0) return false
  for (const { id } of entries) updateEventData(id, { dismissed: true })
  // Sent after the last update, so a window that reads again on it finds the whole group marked.
  broadcast('snooze-state-changed')
  return true
}
