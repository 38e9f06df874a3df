import type { Subsystem } from '#main/runtime/requests.ts'
import { pullCalDAVRetriesBack } from './caldav/pendingWrites.ts'
import type { CalendarRequests } from './channels.ts'
import { createMeeting } from './meetings/createMeeting.ts'
import { replyRequests } from './replies/replyRequests.ts'

export const calendarSubsystem: Subsystem<CalendarRequests> = {
  requests: {
    ...replyRequests,
    'meeting:create': (_event, { integrationId, params }) => createMeeting(Number(integrationId), params),
  },
  onClockStepBack: pullCalDAVRetriesBack,
}
