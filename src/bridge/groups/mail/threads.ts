/*
 * Gives the page its calls for reading conversations and their history, rebuilding an account's
 * threads and dismissing a thread event. Each method is bound to one channel and changes nothing
 * in its arguments.
 */
import type { Calls } from '../../calls.ts'

export function threadsBridge({ request, allow }: Calls) {
  // There is no listener method for this event in the returned groups; its name is only passed on
  // here.
  allow('thread-counts-updated')
  return {
    emailAPI: {
      getThreadFromThreadId: request('get-thread-for-threadid'),
      getAllMailsForThreadId: request('get-all-mails-for-threadid'),
      getConversation: request('get-conversation'),
      getOpenMails: request('get-open-mails'),
      getEarlierTexts: request('get-earlier-texts'),
      rebuildThreadsForAccount: request('rebuild-threads-for-account'),
    },
    threadhistoryAPI: {
      getThreadTimeline: request('get-thread-timeline'),
      getThreadEvents: request('get-thread-events'),
      getUnsnoozedEventsByPid: request('get-unsnoozed-events-by-pid'),
      getUnsnoozedEventsForThread: request('get-unsnoozed-events-for-thread'),
      dismissEvent: request('dismiss-thread-event'),
    },
  }
}
