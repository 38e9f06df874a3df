import { isCutOff } from '#main/attachments/reading/invitationFiles.ts'
import { guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { getConfig } from '#main/integrations/configs.ts'
import { changeOfEntry, prepareInvitationForCalDAV } from '../ics/CalDAVInvitation.ts'
import type { InvitationResponse } from '../shared/invitationKinds.ts'
import { reportFailure, type WriteOutcome } from './attemptWrite.ts'
import { calDAVAccounts } from './CalDAVSettingsPolicy.ts'
import { submitCalDAVWrite } from './CalDAVWriteQueue.ts'
import { CALDAV_RESULT } from './calDAVRequest.ts'

interface Invitation {
  icsRaw: string
  /** The event that the user saw; empty when it has no UID. */
  expectedUid: string
  response?: InvitationResponse
  attendeeEmail: string
  summary: string
  sender: string | null
  replaceConfirmed?: boolean
}

/** One outcome for each default calendar, or the reason why none was asked. */
type StoreResult = { outcomes: WriteOutcome[] } | { skipped: string }

/** Where "Add to calendar" writes. */
export function invitationAddTarget(): { available: boolean; calendars: string[] } {
  const targets = getConfig('caldav').enabled ? defaultCalendars() : []
  const calendars = targets.flatMap(({ account, calendar }) =>
    calendar ? [calendar.displayName || account.name] : [],
  )
  return { available: calendars.length > 0, calendars }
}

/** Follows the user's answer in the calendars that want it: a decline removes the entry. Never rejects. */
export function applyInvitationReplyToCalDAV(answer: Invitation): Promise<StoreResult> {
  return changeInvitationInCalDAV(
    answer.response === 'DECLINED' ? 'delete' : 'put',
    answer,
    'invitation-reply',
  )
}

/** As the user asks for on the card of an invitation or a cancellation. Never rejects. */
export function changeInvitationInCalDAV(
  wish: 'put' | 'delete',
  invitation: Invitation,
  source: 'manual' | 'invitation-reply' = 'manual',
): Promise<StoreResult> {
  const store = () => storeInvitation(invitation, source, wish)
  return guarded('[caldav] storing or removing an invitation failed:', store, { skipped: 'error' })
}

function defaultCalendars() {
  return calDAVAccounts()
    .filter(account => account.defaultCalendarId)
    .map(account => ({
      account,
      calendar: account.calendars.find(({ id }) => id === account.defaultCalendarId),
    }))
}

/** Nothing is awaited before every calendar's change is recorded, so an end of the app cannot lose one. */
async function storeInvitation(
  invitation: Invitation,
  source: 'manual' | 'invitation-reply',
  wish: 'put' | 'delete',
): Promise<StoreResult> {
  const { icsRaw, response, attendeeEmail, summary, sender, replaceConfirmed } = invitation
  const isAnswer = source === 'invitation-reply'
  if (!getConfig('caldav').enabled) return { skipped: 'disabled' }
  const targets = defaultCalendars().filter(({ account }) => !isAnswer || account.autoAddInvitations)
  if (targets.length === 0) return { skipped: isAnswer ? 'no-auto-add-account' : 'no-default-calendar' }

  const skip = (reason: string) => {
    console.warn('[caldav] invitation not stored:', reason)
    if (isAnswer && wish === 'put')
      reportFailure(invitation, t(`${CALDAV_RESULT}.invitationUnusable`, { reason }))
    return { skipped: reason }
  }
  const prepared = prepareInvitationForCalDAV(icsRaw, { attendeeEmail, partstat: response })
  if ('reason' in prepared) return skip(prepared.reason)
  const { uid, intent } = prepared
  const expectedUid = invitation.expectedUid.trim()
  if (expectedUid && !prepared.uidSynthesised && uid !== expectedUid) return skip('uid-mismatch')
  if (intent === 'ignore') return skip(`method-${prepared.method.toLowerCase()}`)
  if (intent === 'delete' && wish === 'put' && !isAnswer) return skip('cancelled')

  const action = wish === 'delete' ? 'delete' : intent
  if (action === 'put' && isCutOff(icsRaw)) return skip('incomplete')
  const change = {
    ...changeOfEntry(prepared, action),
    uid,
    source,
    summary: summary || null,
    sender,
    replaceConfirmed,
  } as const
  const outcomes = targets.map(async ({ account, calendar }): Promise<WriteOutcome> => {
    if (!calendar) return { status: 'failed', error: t(`${CALDAV_RESULT}.calendarNotFound`) }
    return submitCalDAVWrite({ ...change, accountId: account.id, calendarUrl: calendar.url })
  })
  return { outcomes: await Promise.all(outcomes) }
}
