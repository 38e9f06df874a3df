/*
 * Answers the pages' CalDAV requests: trying out an account, listing calendars, tending the queue
 * of waiting writes, and storing or removing a mail's invitation. Most handlers tidy their
 * arguments and pass them on to the calendar modules. Both invitation requests run through
 * `storeInvitation`, which reads the calendar file from the mail itself and condenses the outcomes
 * into one answer.
 */
import {
  readMailInvitationIcsText,
  readMailInvitationSender,
} from '#main/attachments/reading/invitationFiles.ts'
import { discoverCalendars, testConnection } from '#main/calendar/caldav/CalDAVClient.ts'
import { changeInvitationInCalDAV, invitationAddTarget } from '#main/calendar/caldav/CalDAVInvitationSync.ts'
import {
  calDAVAccounts,
  credentialsOf,
  rememberDiscoveredCalendars,
} from '#main/calendar/caldav/CalDAVSettingsPolicy.ts'
import { retryCalDAVQueue } from '#main/calendar/caldav/CalDAVWriteQueue.ts'
import {
  discardCalDAVQueue,
  getCalDAVPendingForEvent,
  getCalDAVQueueStatus,
} from '#main/calendar/caldav/pendingWrites.ts'
import type { StoreInvitationAnswer, StoreInvitationRequest } from '#main/calendar/channels.ts'
import { isInvitationResponse } from '#main/calendar/shared/invitationKinds.ts'
import { textOf } from '#main/connections/errorFields.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import type { Handlers } from '#main/runtime/requests.ts'

/**
 * In UTF-16 units: of a summary with 620, the first 500 are kept.
 */
const MAX_SUMMARY = 500

/**
 * `satisfies` checks the handlers against their channels while the object keeps its own exact
 * type.
 */
export const caldavRequests = {
  'integrations:caldav:discover': async (_event, id, serverUrl, username, password, authMethod) => {
    const credentials = credentialsOf({ id, serverUrl, username, password, authMethod })
    const found = await discoverCalendars(credentials)
    // An empty list would take the account's calendars, and the changes that wait for them, with its next save.
    if (found.calendars.length > 0) rememberDiscoveredCalendars(id, credentials, found.calendars)
    // An empty result is still returned, so the page can show it even though nothing was
    // remembered.
    return found
  },
  'integrations:caldav:test': (_event, id, serverUrl, username, password, authMethod) =>
    testConnection(credentialsOf({ id, serverUrl, username, password, authMethod })),
  'integrations:caldav:list-calendars': () =>
    calDAVAccounts().flatMap(({ id: accountId, name: accountName, calendars }) =>
      calendars
        .filter(({ readOnly }) => !readOnly)
        .map(({ id, displayName, color }) => ({ id, displayName, color, accountId, accountName })),
    ),
  'integrations:caldav:queue-status': () => getCalDAVQueueStatus(),
  'integrations:caldav:pending-for-event': (_event, uid) => getCalDAVPendingForEvent(textOf(uid)),
  'integrations:caldav:invitation-target': () => invitationAddTarget(),
  'integrations:caldav:add-invitation': (_event, request) => storeInvitation(Object(request), 'put'),
  'integrations:caldav:remove-invitation': (_event, request) => storeInvitation(Object(request), 'delete'),
  'integrations:caldav:queue-retry': async (_event, accountId) => {
    // A missing account id becomes null, not an empty text. The retry is awaited so that the
    // status read next already reflects it.
    await retryCalDAVQueue(textOf(accountId) || null, { releaseHeld: true })
    return getCalDAVQueueStatus()
  },
  'integrations:caldav:queue-discard': (_event, accountId) =>
    textOf(accountId)
      ? { success: true, discarded: discardCalDAVQueue(accountId) }
      : { success: false, discarded: 0 },
} satisfies Handlers

/**
 * The callers wrap the request in `Object()`, so null arrives here as an empty object and ends as
 * `invalid-mail` instead of throwing.
 */
async function storeInvitation(
  request: StoreInvitationRequest,
  action: 'put' | 'delete',
): Promise<StoreInvitationAnswer> {
  const pid = positiveInt(request.mail_pid)
  if (!pid) return { ok: false, reason: 'invalid-mail' }
  const icsRaw = await readMailInvitationIcsText(pid)
  if (!icsRaw) return { ok: false, reason: 'no-ics' }
  const sender = readMailInvitationSender(pid)
  const uid = textOf(request.uid)
  const result = await changeInvitationInCalDAV(action, {
    icsRaw,
    sender,
    expectedUid: uid,
    response: isInvitationResponse(request.response) ? request.response : undefined,
    attendeeEmail: textOf(request.attendee_email),
    summary: textOf(request.summary).slice(0, MAX_SUMMARY),
    replaceConfirmed: request.replace_confirmed === true,
  })
  // A skipped change has no `outcomes`, so this must come before they are counted.
  if ('skipped' in result) return { ok: false, reason: result.skipped }

  const count = (wanted: string) => result.outcomes.filter(({ status }) => status === wanted).length
  const [stored, queued] = [count('done'), count('queued')]
  const failures = result.outcomes.filter(outcome => outcome.status === 'failed')
  const foreign = failures.find(({ reason }) => reason === 'foreign-entry')
  // One stored or queued copy is enough. With one done, one queued and one failed, the answer is
  // ok with 1 and 1, and `error` still tells of the failure. With no outcomes at all, ok is false
  // and `error` null.
  const ok = stored + queued > 0
  // Reported by itself only when nothing succeeded; the page then gets the stored organizer and
  // the mail's sender to compare.
  if (foreign && !ok)
    return {
      ok,
      reason: 'foreign-entry',
      storedOrganizer: foreign.storedOrganizer,
      sender,
      error: foreign.error,
    }
  // Looked up only if something was queued, since only a waiting write can be held up by a refused
  // sign-in.
  const signInRefused = queued > 0 && getCalDAVPendingForEvent(uid).signInRefused
  return { ok, stored, queued, signInRefused, error: failures[0]?.error ?? null }
}
