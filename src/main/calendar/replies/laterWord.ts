import { readMailInvitationIcsText } from '#main/attachments/reading/invitationFiles.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { calendarMailSender } from '#main/foundation/addresses/calendarMailSender.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { getAllOwnAddresses, getOwnAddressesForAccount } from '#main/localCopy/accounts/OwnAddresses.ts'
import type { LaterWord } from '../channels.ts'
import { calendarEventFacts } from '../ics/CalDAVEventAuthority.ts'
import { dateInSeries, eventTimes } from '../shared/eventTimes.ts'
import { type IcsEvent, parseICS } from '../shared/IcsParser.ts'
import { mailtoAddress, mainEventOf, parseShownCalendar, propertyOf } from '../shared/icsLines.ts'
import { calendarCardKind } from '../shared/invitationKinds.ts'

const MAX_READ = 5
/** Each of them may have to be fetched, so only those that could say something of the event are. */
const LATER_MAILS = `
  SELECT later.pid, later.mail_account_id, later.mail_from, later.auth_dmarc_result FROM mails mail
  JOIN mails later ON later.mail_account_id = mail.mail_account_id
    AND later.sender_email IN (mail.sender_email, @organizer)
  WHERE mail.pid = @pid AND later.pid != mail.pid AND later.date >= mail.date
    AND later.mail_identity IS NOT mail.mail_identity
    AND EXISTS (SELECT 1 FROM attachments file WHERE file.mail_pid = later.pid
      AND (file.mime_type LIKE 'text/calendar%' OR file.filename LIKE '%.ics'))
  ORDER BY instr(zv_lower(ifnull(later.subject, '')), zv_lower(@title)) > 0 DESC, later.date DESC
  LIMIT ${MAX_READ}`

interface LaterMail {
  pid: number
  mail_account_id: number
  mail_from: unknown
  auth_dmarc_result: string | null
}

/**
 * Whether the event has been changed or cancelled in a later mail of the invitation's sender, or of the organizer of a
 * forwarded one.
 */
export async function laterWordOnEvent(mailPid: unknown, event: IcsEvent): Promise<LaterWord> {
  const pid = positiveInt(mailPid)
  if (!pid || !event.uid) return null
  const title = event.summary?.replaceAll('\\', '') ?? ''
  const organizer = mailtoAddress(event.organizer?.email) || null
  const mails = await dbAsync.all<LaterMail>(LATER_MAILS, [{ pid, title, organizer }], { lane: 'ui' })
  const changes: IcsEvent[] = []
  for (const mail of mails.filter(calendarMailSender)) {
    const later = parseICS((await readMailInvitationIcsText(mail.pid)) ?? '')
    if (later && supersedes(later, event)) changes.push(later)
  }
  const accountId = mails[0]?.mail_account_id ?? 0
  const own = isLocalMailAccount(accountId) ? getAllOwnAddresses() : getOwnAddressesForAccount(accountId)
  const [latest] = changes
    .filter(change => !(isForNamed(change) && isStillInvited(event, changes, own)))
    .toSorted((a, b) => sequenceOf(b) - sequenceOf(a))
  if (!latest) return null
  return calendarCardKind(latest) === 'cancelled' ? 'cancelled' : 'changed'
}

const guestsOf = ({ attendees }: IcsEvent) => attendees.map(({ email }) => mailtoAddress(email))
/** A cancellation is for those whom it names: the event may take place without them. */
const isForNamed = (change: IcsEvent) => change.method === 'CANCEL' && change.attendees.length > 0

/** Whether one of the user's addresses was invited that none of the cancellations names. */
function isStillInvited(event: IcsEvent, changes: IcsEvent[], own: Set<string>): boolean {
  const uninvited = new Set(changes.filter(isForNamed).flatMap(guestsOf))
  return guestsOf(event).some(guest => own.has(guest) && !uninvited.has(guest))
}

const sequenceOf = ({ sequence = 0 }: IcsEvent) => sequence
const stampOf = ({ raw }: IcsEvent) => calendarEventFacts(raw)?.stamp ?? ''

/** A changed date leaves the series as it is, and a changed series its dates; a cancelled one has none. */
export function supersedes(later: IcsEvent, event: IcsEvent): boolean {
  const kind = calendarCardKind(later)
  const isOfAllDates = kind === 'cancelled' && !later.recurrenceId
  if (later.uid !== event.uid || !(isOfAllDates || isSameDate(later, event))) return false
  if (kind === 'cancelled') return sequenceOf(later) >= sequenceOf(event)
  if (kind !== 'invitation') return false
  if (sequenceOf(later) !== sequenceOf(event)) return sequenceOf(later) > sequenceOf(event)
  // Another place needs no higher number, and some booking services never count.
  return placeAndTimeOf(later) !== placeAndTimeOf(event) && stampOf(later) > stampOf(event)
}

function placeAndTimeOf(event: IcsEvent): string {
  const times = eventTimes(event)
  return JSON.stringify([event.location, times?.start, times?.end])
}

/** The same program may name a date now in its zone and now in UTC, or by its time and by its midnight. */
function isSameDate(one: IcsEvent, other: IcsEvent): boolean {
  const [a, b] = [one, other].map(({ raw }) => {
    const calendar = parseShownCalendar(raw)
    const event = calendar && mainEventOf(calendar)
    const date = event && propertyOf(event, 'RECURRENCE-ID')
    return date && { calendar, date }
  })
  if (!a || !b) return !a && !b
  return (
    dateInSeries(a.date, a.calendar, b.date, b.calendar) === b.date.value ||
    dateInSeries(b.date, b.calendar, a.date, a.calendar) === a.date.value
  )
}
