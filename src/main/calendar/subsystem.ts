/*
 * Gathers the calendar's requests into one table, each entry passing its arguments on to a
 * function that does the work. The reply requests are spread in first, so an entry below with the
 * same name would replace theirs.
 */
import type { Subsystem } from '#main/runtime/requests.ts'
import { pullCalDAVRetriesBack } from './caldav/pendingWrites.ts'
import type { CalendarRequests } from './channels.ts'
import { createMeeting } from './meetings/createMeeting.ts'
import { formerFactsOf } from './replies/answeredBefore.ts'
import { laterWordOnEvent } from './replies/laterWord.ts'
import { replyRequests } from './replies/replyRequests.ts'

export const calendarSubsystem: Subsystem<CalendarRequests> = {
  requests: {
    ...replyRequests,
    'calendar:former-facts': (_event, invitation) => formerFactsOf(invitation),
    'calendar:later-word': (_event, mailPid, event) => laterWordOnEvent(mailPid, event),
    'meeting:create': (_event, { integrationId, params }) => createMeeting(Number(integrationId), params),
  },
  onClockStepBack: pullCalDAVRetriesBack,
}
