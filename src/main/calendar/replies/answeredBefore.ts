import { readMailInvitationIcsText } from '#main/attachments/reading/invitationFiles.ts'
import { calendarMailSender } from '#main/foundation/addresses/calendarMailSender.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { lastAnswerTo } from '#main/sending/calendarReplies.ts'
import type { FormerFacts, InvitationInMail } from '../channels.ts'
import { dateInSeries, type EventTimes, eventTimes } from '../shared/eventTimes.ts'
import { type IcsEvent, parseICS } from '../shared/IcsParser.ts'
import {
  mailtoAddress,
  mainEventOf,
  parseShownCalendar,
  propertyOf,
  unescapeText,
} from '../shared/icsLines.ts'
import { loadCalendarOriginalMailContext } from './invitationMail.ts'
import { supersedes } from './laterWord.ts'

/**
 * What this invitation changes of an event that the user has answered in an earlier mail: whoever thinks "I said yes" would
 * go there at the old time. Null where it changes nothing of that, or the earlier mail is gone.
 */
export async function formerFactsOf(invitation: InvitationInMail): Promise<FormerFacts | null> {
  const { ics, mail_pid, original_message_id: messageId } = invitation
  const accountId = positiveInt(invitation.mail_account_id)
  if (!accountId || !ics.uid) return null
  const toDate = lastAnswerTo(accountId, ics)
  // Who accepts a series has accepted each of its dates.
  const answer = toDate ?? lastAnswerTo(accountId, { uid: ics.uid })
  const { originalMailPid, original_message_id } = answer ?? {}
  const mail = answer && loadCalendarOriginalMailContext(accountId, originalMailPid, original_message_id)
  const answered = mail && parseICS((await readMailInvitationIcsText(mail.pid)) ?? '')
  if (!answered || (toDate && !supersedes(ics, answered))) return null
  const sender = calendarMailSender(loadCalendarOriginalMailContext(accountId, mail_pid, messageId))
  if (![calendarMailSender(mail), mailtoAddress(answered.organizer?.email)].includes(sender)) return null

  const times = toDate ? eventTimes(answered) : timesInSeries(answered, ics)
  const location = unescapeText(answered.location).trim()
  const former: FormerFacts = {
    ...(times && !isSameTime(times, eventTimes(ics)) && { times }),
    ...(location !== unescapeText(ics.location).trim() && { location }),
    ...(toDate && answered.rrule !== ics.rrule && { repeats: true }),
  }
  return Object.keys(former).length > 0 ? former : null
}

const isSameTime = (one: EventTimes, other: EventTimes | null) =>
  other !== null && Number(one.start) === Number(other.start) && Number(one.end) === Number(other.end)

/** When the date that the event changes would have been. */
function timesInSeries(series: IcsEvent, event: IcsEvent): EventTimes | null {
  const [calendar, changed] = [series, event].map(({ raw }) => parseShownCalendar(raw))
  const start = calendar && propertyOf(mainEventOf(calendar)!, 'DTSTART')
  const date = changed && propertyOf(mainEventOf(changed)!, 'RECURRENCE-ID')
  const value = start && date && dateInSeries(date, changed, start, calendar)
  const whole = eventTimes(series)
  const first = value && eventTimes({ ...series, dtstart: { ...series.dtstart!, value }, dtend: undefined })
  if (!whole || !first) return null
  return { ...first, end: new Date(Number(first.start) + Number(whole.end) - Number(whole.start)) }
}
