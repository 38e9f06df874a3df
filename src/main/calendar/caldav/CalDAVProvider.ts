/*
 * Carries out the rule action that puts a mail's event into a CalDAV calendar. The action looks up
 * the calendar by id, then builds the change from the mail's calendar attachment or, where there
 * is none, from the mail itself as a one-hour event, and hands it to the write queue. The helpers
 * return either content to write or a finished action result, and the `success` field tells the
 * two apart, so a finished result ends the action before anything is submitted.
 */
import { isCutOff, readMailInvitationIcsText } from '#main/attachments/reading/invitationFiles.ts'
import { calendarMailSender } from '#main/foundation/addresses/calendarMailSender.ts'
import { cleanSenderName, visibleDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { t } from '#main/i18n/mainI18n.ts'
import {
  type ActionContext,
  actionFields,
  type IntegrationActionResult,
  type IntegrationProvider,
} from '#main/integrations/provider.ts'
import { checkBatchSignIn } from '#main/localCopy/accounts/BatchSignInCheck.ts'
import { lastAnswerTo } from '#main/sending/calendarReplies.ts'
import { changeOfEntry, hexDigest, prepareInvitationForCalDAV } from '../ics/CalDAVInvitation.ts'
import { holdsOnlySingleDates } from '../ics/singleDates.ts'
import { wasDeclinedElsewhere } from '../replies/answerElsewhere.ts'
import { laterWordOnEvent } from '../replies/laterWord.ts'
import { parseICS } from '../shared/IcsParser.ts'
import { escapeParamText, escapeText, utcStamp, writeLines } from '../shared/icsLines.ts'
import { isCalendarAttachment } from '../shared/invitationKinds.ts'
import { calDAVAccounts } from './CalDAVSettingsPolicy.ts'
import { submitCalDAVWrite } from './CalDAVWriteQueue.ts'
import { CALDAV_RESULT } from './calDAVRequest.ts'
import type { CalendarChange } from './pendingWrites.ts'

const EVENT_LENGTH_MS = 3_600_000

/**
 * The part of a change that depends on the mail; executeAction adds the place, source, summary and
 * sender. It must not gain a `success` field, which marks a finished result.
 */
type Content = Pick<CalendarChange, 'uid' | 'ics' | 'action' | 'addOnly'>

const failure = (error: string): IntegrationActionResult => ({ success: false, error })

export const calDAVProvider: IntegrationProvider = {
  name: 'CalDAV Calendar',
  description: 'Sync calendar invitations from emails to CalDAV calendars.',

  async executeAction(value, context) {
    const { calendarId, accountId } = actionFields(value, 'calendarId')
    if (!calendarId) return failure(t(`${CALDAV_RESULT}.noCalendar`))
    const places = calDAVAccounts().flatMap(account =>
      account.calendars
        .filter(({ id }) => id === calendarId)
        .map(({ url }) => ({ accountId: account.id, calendarUrl: url })),
    )
    // The same calendar id may turn up under several accounts. With places in accounts A and B, an
    // accountId of B picks B, while a missing or unknown one falls back to A, the first.
    const place = places.find(candidate => candidate.accountId === accountId) ?? places[0]
    if (!place) return failure(t(`${CALDAV_RESULT}.calendarNotFound`))

    // One calendar attachment is enough to choose the invitation. If that cannot be read or used,
    // the action ends there and does not fall back to an event made from the mail.
    const content = context.attachments.some(isCalendarAttachment)
      ? await invitationOf(context)
      : eventFromMail(context)
    if ('success' in content) return content
    const outcome = await submitCalDAVWrite({
      ...place,
      ...content,
      source: 'rule',
      summary: context.subject || null,
      sender: calendarMailSender(context.mail ?? { mail_from: context.from }),
    })
    // A queued write counts as success too, because a change of this event still waits in the
    // queue; the flag lets the caller tell it from a finished one.
    if (outcome.status !== 'failed')
      return { success: true, ...(outcome.status === 'queued' && { queued: true }) }
    // The calendar lacks a series that the user has declined, and nobody misses a date of it.
    const isOfDeclined =
      holdsOnlySingleDates(content.ics) &&
      lastAnswerTo(context.mailAccountId, content)?.response === 'DECLINED'
    return isOfDeclined ? { success: true } : failure(outcome.error)
  },
}

/** The action's result where the text cannot be had. */
async function textOf({ mailPid, mailAccountId }: ActionContext): Promise<string | IntegrationActionResult> {
  const text = await readMailInvitationIcsText(mailPid)
  if (text) return text
  const unreadable = failure(t(`${CALDAV_RESULT}.invitationUnreadable`))
  const { blocked } = await checkBatchSignIn([], [mailAccountId], { label: 'caldav' })
  // An unreachable mail account ends the attempt here, with `isUnsent` set on the failure. Any
  // other finding leads to one more read.
  if (blocked.get(mailAccountId)?.reason === 'unreachable') return { ...unreadable, isUnsent: true }
  // The line may have been cut only for a moment.
  return (await readMailInvitationIcsText(mailPid)) || unreadable
}

/** The action's result where there is nothing to write. */
async function invitationOf(context: ActionContext): Promise<Content | IntegrationActionResult> {
  const { mailPid, mailAccountId, date } = context
  const text = await textOf(context)
  if (typeof text !== 'string') return text
  const prepared = prepareInvitationForCalDAV(text)
  const unusable = (reason: string) => failure(t(`${CALDAV_RESULT}.invitationUnusable`, { reason }))
  if ('reason' in prepared) return unusable(prepared.reason)
  const { uid, intent, method } = prepared
  // Only a put needs the whole text, since it would store an incomplete event; a deletion goes on.
  if (intent === 'put' && isCutOff(text)) return unusable('incomplete')
  // Having nothing to do is a success for the rule, whereas `unusable` reports a failure.
  const skip = (reason: string) => {
    console.info(`[caldav] calendar action skipped: ${reason}`)
    return { success: true }
  }
  if (intent === 'ignore') return skip(`invitation method ${method}`)
  const change = { uid, ...changeOfEntry(prepared, intent) }
  const event = parseICS(text)
  // A deletion goes ahead whatever the user answered. Without a parsed event, the checks below
  // have nothing to look up.
  if (intent === 'delete' || !event) return change
  // The rule may act long after the mail came, and after those that came later. A later mail asks the user anew.
  const answer = lastAnswerTo(mailAccountId, event, { mailPid, date })
  // The recorded answer is tested first, so the awaited lookup runs only when that answer is not a
  // decline.
  if (answer?.response === 'DECLINED' || (await wasDeclinedElsewhere(mailPid, event, answer?.givenAt)))
    return skip('the user has declined')
  const laterWord = await laterWordOnEvent(mailPid, event)
  if (laterWord === 'cancelled') return skip('it has been cancelled since')
  return { ...change, addOnly: laterWord === 'changed' }
}

/** A mail and its copies always give the same UID, so a rule that runs again adds no second entry. */
function eventFromMail({ mail, mailPid, subject, from: [sender], date, preview }: ActionContext): Content {
  const messageId = mail?.message_id?.trim()
  // The prefixes keep a message id of 42 apart from a mailPid of 42. Changing them or the digest
  // length would give mails already stored a new UID, and a second entry.
  const uid = `zv-mail-${hexDigest(messageId ? `message-id:${messageId}` : `pid:${mailPid}`, 32)}@pendravell`
  const address = visibleDisplayText(sender?.address)
  const name = cleanSenderName(sender?.name, address)
  // A missing or zero date makes the event start now. A date of 1,700,000,000,000 ms ends it at
  // 1,700,003,600,000.
  const start = date || Date.now()
  const ics = writeLines([
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Pendravell//CalDAV Integration//EN',
    'BEGIN:VEVENT',
    `UID:${uid}`,
    `DTSTAMP:${utcStamp(Date.now())}`,
    `DTSTART:${utcStamp(start)}`,
    `DTEND:${utcStamp(start + EVENT_LENGTH_MS)}`,
    `SUMMARY:${escapeText(visibleDisplayText(subject) || t('settings.integrations.caldav.queue.untitledEvent'))}`,
    `DESCRIPTION:${escapeText(t(`${CALDAV_RESULT}.eventFromMail`, { name, preview }))}`,
    ...(address ? [`ORGANIZER;CN=${escapeParamText(name)}:mailto:${address}`] : []),
    'END:VEVENT',
    'END:VCALENDAR',
  ])
  return { uid, ics, action: 'put', addOnly: true }
}
