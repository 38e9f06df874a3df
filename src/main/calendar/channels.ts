import type { EventTimes } from './shared/eventTimes.ts'
import type { IcsEvent } from './shared/IcsParser.ts'
import type { InvitationResponse } from './shared/invitationKinds.ts'

export type CalDAVAuthMethod = 'basic' | 'bearer'

export interface CalDAVCredentials {
  serverUrl: string
  username: string
  /** For the method "bearer", the token. */
  password: string
  authMethod: CalDAVAuthMethod
}

export interface CalDAVCalendar {
  /** Its href, as the server wrote it. */
  id: string
  displayName: string
  color: string
  ctag?: string
  url: string
  readOnly?: true
}

export interface CalDAVAccount extends CalDAVCredentials {
  id: string
  name: string
  calendars: CalDAVCalendar[]
  defaultCalendarId?: string
  /** An invitation that the user answers goes into the default calendar. */
  autoAddInvitations: boolean
}

export type CalDAVAccountView = Omit<CalDAVAccount, 'password'> & { hasPassword: boolean }

export interface CalDAVDiscovery {
  success: boolean
  calendars: CalDAVCalendar[]
  error?: string
  /** The server is out of reach, or has a problem that may pass. */
  mayWorkLater?: boolean
}

export interface CalDAVQueueStatus {
  accountId: string
  pending: number
  /** They came with a backup and wait for the user. */
  held: number
  oldestCreatedAt: number
  nextAttemptAt: number
  lastError: string | null
  lastStatus: number | null
}

export interface CalDAVPending {
  pending: number
  held: number
  signInRefused: boolean
}

export interface StoreInvitationRequest {
  mail_pid: number
  uid?: string
  response?: InvitationResponse
  attendee_email?: string
  summary?: string
  /** The user agreed to replace an entry that came from somebody else. */
  replace_confirmed?: boolean
}

export interface StoreInvitationAnswer {
  ok: boolean
  reason?: string
  error?: string | null
  stored?: number
  queued?: number
  signInRefused?: boolean
  /** With the reason "foreign-entry". */
  storedOrganizer?: string | null
  sender?: string | null
}

export interface InvitationInMail {
  mail_account_id: number
  ics: IcsEvent
  mail_pid?: number | null
  original_message_id?: string | null
}

export type MatchSource =
  'recipient-attendee' | 'single-attendee' | 'multiple-attendees' | 'recipient-fallback' | 'primary-fallback'

export type ReplyIdentityAnswer =
  | {
      ok: true
      attendeeEmail: string
      fromName: string
      attendeeCn: string
      matchSource: MatchSource
      organizerIsOwn: boolean
    }
  | { ok: false; error: string }

export type ReplyAnswer =
  | { ok: true; attendeeEmail: string; messageId?: string; queued?: true }
  | { ok: false; error?: string; reason?: 'not-an-invitation' | 'own-invitation' }

export interface MeetingRequest {
  subject: string
  /** ISO 8601. */
  startUtc: string
  endUtc: string
  attendees?: string[]
  bodyDescription?: string
}

export interface Meeting {
  provider: 'teams' | 'zoom'
  conferenceId: string
  joinUrl: string
  /** Starts the meeting as its host: it belongs in no mail. */
  hostUrl?: string
  dialIn?: string
  subject: string
  startUtc: string
  endUtc: string
}

export type MeetingAnswer =
  | { ok: true; meeting: Meeting }
  | { ok: false; error: string; needsReconnect?: boolean; errorCode?: 'teams_license_required' }

/** What the organizer has done to an event since the invitation. */
export type LaterWord = 'changed' | 'cancelled' | null

/** Of an event as the user has answered it, what has changed since. */
export interface FormerFacts {
  times?: EventTimes
  /** Empty where there was none. */
  location?: string
  repeats?: true
}

export interface CalendarRequests {
  'calendar:former-facts': (invitation: InvitationInMail) => FormerFacts | null
  'calendar:later-word': (mailPid: number, event: IcsEvent) => LaterWord
  'calendar:resolve-reply-identity': (invitation: InvitationInMail) => ReplyIdentityAnswer
  'calendar:send-reply': (answer: InvitationInMail & { response: InvitationResponse }) => ReplyAnswer
  'meeting:create': (request: { integrationId: number; params: MeetingRequest }) => MeetingAnswer
}
