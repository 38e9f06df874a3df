/*
 * Creates an online meeting at Teams or Zoom for a stored integration and returns either the
 * meeting or an error that the caller can show. createMeeting checks the input, gets a usable
 * token and hands both to the function that SERVICES names for the provider. Those functions send
 * their request through post and bring the answer into one common shape. Whatever they throw ends
 * in createMeeting, which reads the error text to tell a missing license or a lost sign-in from
 * other failures.
 */
import { findIntegration } from '#main/accounts/conferencing/IntegrationDAO.ts'
import { signInUrl } from '#main/accounts/oauth/signInServers.ts'
import { fieldsOf, textOf } from '#main/connections/errorFields.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { recordsOf } from '#main/foundation/isRecord.ts'
import { parsedJson } from '#main/foundation/rowShaping.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { httpRequest, isSuccess } from '#main/integrations/httpRequest.ts'
import type { Meeting, MeetingAnswer, MeetingRequest } from '../channels.ts'
import { ensureFreshAccessToken } from './meetingTokens.ts'

const IDLE_MS = 20_000
const MAX_ANSWER_BYTES = 1_048_576
const MAX_DETAIL = 500
const MINUTE = 60_000
const ZOOM_SCHEDULED_MEETING = 2
const ZOOM_NUMBERS_SHOWN = 2
const NO_TEAMS_LICENSE = /\b9024\b|TeamsMeetingProcessorException/i

/**
 * The signedOut patterns are matched against the whole error text. post puts the status into it,
 * so "Graph 401: ..." matches by its number even when the service gives no detail.
 */
const SERVICES = {
  teams: {
    name: 'Teams',
    create: createTeamsMeeting,
    signedOut: /\b40[13]\b|InvalidAuthenticationToken|invalid_grant|expired/i,
  },
  zoom: {
    name: 'Zoom',
    create: createZoomMeeting,
    signedOut: /\b40[13]\b|invalid_token|access token expired|invalid_grant/i,
  },
}

/** The service invites nobody: the mail that is being written does. */
export async function createMeeting(integrationId: number, request: MeetingRequest): Promise<MeetingAnswer> {
  const account = findIntegration(integrationId)
  if (!account) return { ok: false, error: `Integration ${integrationId} not found` }
  if (!request?.subject || !request.startUtc || !request.endUtc)
    return { ok: false, error: 'subject, startUtc and endUtc are required' }
  const { provider } = account
  // This also narrows the provider to the keys of SERVICES, so a new provider needs a change here
  // and an entry there.
  if (provider !== 'teams' && provider !== 'zoom')
    return { ok: false, error: `Unsupported provider: ${provider}` }

  const { name, create, signedOut } = SERVICES[provider]
  try {
    const token = await ensureFreshAccessToken(account)
    // Null means that only a new sign-in helps. A refresh that fails by throwing goes to the catch
    // below, where its text decides.
    if (!token) {
      const error = `Could not obtain a ${name} access token — please reconnect this integration.`
      return { ok: false, error, needsReconnect: true }
    }
    // Without this await a rejected request would pass by the catch and reach the caller as an
    // exception.
    const meeting = await create(token, request)
    return meeting.joinUrl ? { ok: true, meeting } : { ok: false, error: `Failed to create ${name} meeting` }
  } catch (failure) {
    const error = errorMessage(failure, `Failed to create ${name} meeting`)
    // Tested before signedOut, because a license error that came with status 403 would match that
    // pattern too and send the user to a useless sign-in.
    if (provider === 'teams' && NO_TEAMS_LICENSE.test(error))
      return { ok: false, error, errorCode: 'teams_license_required' }
    return { ok: false, error, needsReconnect: signedOut.test(error) }
  }
}

async function createTeamsMeeting(
  token: string,
  { subject, startUtc, endUtc }: MeetingRequest,
): Promise<Meeting> {
  const url = signInUrl('microsoftGraph', '/v1.0/me/onlineMeetings')
  const created = await post('Graph', url, token, { subject, startDateTime: startUtc, endDateTime: endUtc })
  const audio = (name: string) => textOf(fieldsOf(created.audioConferencing)[name])
  // What the answer leaves out is filled from the request. Dial-in lines without a value are
  // dropped by linesOf.
  return {
    provider: 'teams',
    conferenceId: textOf(created.id),
    joinUrl: textOf(created.joinUrl || created.joinWebUrl),
    dialIn: linesOf([
      audio('tollNumber') && t('compose.meeting.dialInPhone', { number: audio('tollNumber') }),
      audio('tollFreeNumber') && t('compose.meeting.dialInTollFree', { number: audio('tollFreeNumber') }),
      audio('conferenceId') && t('compose.meeting.dialInConferenceId', { id: audio('conferenceId') }),
      audio('dialinUrl') && t('compose.meeting.dialInMoreNumbers', { url: audio('dialinUrl') }),
    ]),
    subject: textOf(created.subject) || subject,
    startUtc: textOf(created.startDateTime) || startUtc,
    endUtc: textOf(created.endDateTime) || endUtc,
  }
}

async function createZoomMeeting(token: string, request: MeetingRequest): Promise<Meeting> {
  const lengthMs = Date.parse(request.endUtc) - Date.parse(request.startUtc)
  // Written as a negation so that an unreadable date is refused as well: its length is NaN, which
  // is not greater than zero.
  if (!(lengthMs > 0)) throw new Error('Invalid start/end time for Zoom meeting')
  // The duration goes out in whole minutes and is never below one: 44 min 31 s becomes 45, and 20
  // s, which would round to 0, becomes 1. Empty attendee addresses are left out.
  const created = await post('Zoom', signInUrl('zoomApi', '/v2/users/me/meetings'), token, {
    topic: request.subject,
    type: ZOOM_SCHEDULED_MEETING,
    start_time: request.startUtc,
    duration: Math.max(1, Math.round(lengthMs / MINUTE)),
    timezone: 'UTC',
    agenda: request.bodyDescription || undefined,
    settings: {
      join_before_host: false,
      waiting_room: true,
      mute_upon_entry: true,
      meeting_invitees: (request.attendees ?? []).filter(Boolean).map(email => ({ email })),
    },
  })
  const [id, code, start] = [textOf(created.id), textOf(created.password), textOf(created.start_time)]
  // Entries without a number go before the cut, so that they don't take one of the places shown.
  const phones = recordsOf(fieldsOf(created.settings).global_dial_in_numbers)
    .filter(({ number }) => number)
    .slice(0, ZOOM_NUMBERS_SHOWN)
    .map(({ number, country_name }) => (country_name ? `${number} (${country_name})` : textOf(number)))
  // The end is the returned start plus the returned duration, so it can differ from the requested
  // one by the rounding. If either is unreadable, toJSON gives null and the requested end is used;
  // toISOString would throw instead.
  return {
    provider: 'zoom',
    conferenceId: id,
    joinUrl: textOf(created.join_url),
    hostUrl: textOf(created.start_url) || undefined,
    dialIn: linesOf([
      ...phones.map(number => t('compose.meeting.dialInPhone', { number })),
      id && t('compose.meeting.dialInMeetingId', { id }),
      code && t('compose.meeting.dialInPasscode', { code }),
    ]),
    subject: textOf(created.topic) || request.subject,
    startUtc: start || request.startUtc,
    endUtc: new Date(Date.parse(start) + Number(created.duration) * MINUTE).toJSON() ?? request.endUtc,
  }
}

/**
 * Undefined rather than an empty text when no line is left.
 */
const linesOf = (lines: string[]) => lines.filter(Boolean).join('\n') || undefined

/**
 * Returns the fields of a successful answer and throws for any other status. The start of the
 * message, service and status, is what createMeeting matches, so keep its form.
 */
async function post(
  service: 'Graph' | 'Zoom',
  url: URL,
  token: string,
  json: object,
): Promise<Record<string, unknown>> {
  const { status, body } = await httpRequest(url, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      Accept: 'application/json',
      Authorization: `Bearer ${token}`,
    },
    body: JSON.stringify(json),
    idleMs: IDLE_MS,
    maxBytes: MAX_ANSWER_BYTES,
    timeoutMessage: `${service === 'Graph' ? 'Microsoft Graph' : 'Zoom API'} request timed out`,
  })
  const answer = fieldsOf(parsedJson(body))
  if (isSuccess(status)) return answer
  // The most specific text comes first and the raw body last; the first that is not empty is used.
  // It is cut to MAX_DETAIL characters, so the patterns in createMeeting see no more than that.
  const details = [
    fieldsOf(answer.error).message,
    answer.message,
    answer.error_description,
    answer.error,
    body,
  ]
  throw new Error(`${service} ${status}: ${details.map(textOf).find(Boolean)?.slice(0, MAX_DETAIL) ?? ''}`)
}
