/*
 * Parses the first calendar text of a mail into an event, on which the queries for the reply
 * identity, later word, former facts, pending changes and recorded answer depend; they give
 * nothing without it. Actions call the main process, then reload or set the state that is
 * returned. The answer shown comes from the conversation's history or, failing that, from what was
 * just given here. What was added or removed is remembered only in this instance.
 */
import { computed, ref } from 'vue'
import type { StoreInvitationAnswer } from '#main/calendar/channels.ts'
import { parseICS } from '#main/calendar/shared/IcsParser.ts'
import { unescapeText } from '#main/calendar/shared/icsLines.ts'
import {
  calendarCardKind,
  type InvitationResponse,
  isInvitationResponse,
} from '#main/calendar/shared/invitationKinds.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { confirmDanger } from '#pages/composables/useConfirm.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { t } from '#pages/i18n.ts'

/**
 * The invitation in a mail, and what the user can do with it. The actions throw a text for the user. `threadId` is
 * asked anew: after the first sync, a mail that is already open gets its conversation late.
 */
export function useInvitation(mail: Mail, threadId: () => string | null) {
  const { calendarAPI, integrationsAPI } = window
  const { data: event, reload: readEvent } = useQuery(async () =>
    parseICS((await calendarAPI.getFirstIcsTextForMailPid(mail.pid))?.text ?? ''),
  )
  // Being online again may bring a text that could not be had before; an event already read is
  // kept.
  useEvent('network:status-changed', ({ isOnline }) => {
    if (isOnline && !event.value) void readEvent()
  })
  const title = computed(() => unescapeText(event.value?.summary).trim())
  // Needs an event: the queries check for one first, while `respond` leaves that to its caller.
  const inMail = () => ({
    mail_account_id: mail.mail_account_id,
    mail_pid: mail.pid,
    original_message_id: mail.message_id,
    ics: event.value!,
  })

  const { data: identity } = useQuery(async () => {
    const found = event.value && (await calendarAPI.resolveReplyIdentity(inMail()))
    return found?.ok ? found : null
  })
  const { data: laterWord } = useQuery(
    async () =>
      event.value && calendarCardKind(event.value) === 'invitation'
        ? calendarAPI.laterWord(mail.pid, event.value)
        : null,
    { staleOn: ['refresh-all-mail-data-from-db'] },
  )
  const { data: former, reload: compareAgain } = useQuery(async () =>
    event.value && calendarCardKind(event.value) === 'invitation' ? calendarAPI.formerFacts(inMail()) : null,
  )
  const { data: target } = useQuery(() => integrationsAPI.caldavInvitationTarget())
  const { data: pending } = useQuery(
    async () => (event.value?.uid ? integrationsAPI.caldavPendingForEvent(event.value.uid) : null),
    { staleOn: ['integrations:caldav:queue-changed'] },
  )

  const { data: recorded, reload } = useQuery(
    async () => {
      // Both are read before the first await, since Vue notices reactive reads only up to there.
      const { value: invitation } = event
      const conversation = threadId()
      if (!invitation || !conversation) return undefined
      // The last matching entry counts, so a changed answer replaces the earlier one. The message
      // id also finds an answer recorded under another pid.
      const history = await window.threadhistoryAPI.getThreadEvents(conversation)
      // An update of the invitation comes in a mail of its own, and asks again.
      const last = history.findLast(
        ({ event_type, mail_pid, data }) =>
          event_type === 'calendar_rsvp' &&
          (mail_pid === mail.pid || parseRowJsonObject(data).message_id === mail.message_id),
      )
      const { response, queued, failed } = parseRowJsonObject(last?.data)
      return isInvitationResponse(response)
        ? { response, queued: Boolean(queued), failed: Boolean(failed) }
        : undefined
    },
    { staleOn: ['refresh-all-mail-data-from-db'] },
  )
  /** For a mail that has no conversation yet, and so no history. */
  const justGiven = ref<typeof recorded.value>()
  // History wins as soon as it has an answer, so the one kept here cannot hide a newer one.
  const answer = computed(() => recorded.value ?? justGiven.value)

  /** What the user has just done with the event in the calendar. */
  const stored = ref<'added' | 'removed'>()

  async function respond(response: InvitationResponse): Promise<void> {
    const result = await calendarAPI.sendReply({ ...inMail(), response })
    // Thrown before any state changes, so a failed reply leaves the former answer in place.
    if (!result.ok)
      throw new Error(t('calendar.card.notAnswered', { error: result.error ?? result.reason ?? '' }))
    // What was done in the calendar belonged to the answer before.
    stored.value = undefined
    if (!threadId()) justGiven.value = { response, queued: Boolean(result.queued), failed: false }
    // Both depend on the reply: the history for the answer, the comparison for the former facts.
    await Promise.all([reload(), compareAgain()])
  }

  const inCalendar = () => ({
    mail_pid: mail.pid,
    uid: event.value?.uid,
    summary: title.value,
    response: answer.value?.response,
    attendee_email: identity.value?.attendeeEmail,
  })
  // An error is shown as it is, while a mere refusal has its reason put into a translated
  // sentence.
  function checkStored({ ok, error, reason = '' }: StoreInvitationAnswer): void {
    if (error) throw new Error(error)
    if (!ok) throw new Error(t('settings.integrations.caldav.result.invitationUnusable', { reason }))
  }

  // The first call never replaces a foreign entry. If the calendar reports one, the user is asked,
  // and a yes calls this again with the confirmation; a no ends without an error. The second round
  // does not ask again, so a repeated refusal is thrown by `checkStored`.
  async function addToCalendar(isReplacing = false): Promise<void> {
    const result = await integrationsAPI.caldavAddInvitation({
      ...inCalendar(),
      replace_confirmed: isReplacing,
    })
    if (result.reason === 'foreign-entry' && !isReplacing) {
      const unknown = t('settings.integrations.common.mailUnknownSender')
      const isSure = await confirmDanger(
        t('calendar.card.replaceTitle'),
        t('calendar.card.replaceMessage', {
          organizer: result.storedOrganizer ?? unknown,
          sender: result.sender ?? unknown,
        }),
        t('calendar.card.replace'),
      )
      return isSure ? addToCalendar(true) : undefined
    }
    // Set before the check, which may throw, so that a failed attempt also clears an older note. A
    // result that is ok but not stored gives neither note nor error.
    stored.value = result.stored ? 'added' : undefined
    checkStored(result)
  }

  async function removeFromCalendar(): Promise<void> {
    const result = await integrationsAPI.caldavRemoveInvitation(inCalendar())
    // Also set before the check, for the same reason as when adding.
    stored.value = result.stored ? 'removed' : undefined
    checkStored(result)
  }

  async function openInSystem(): Promise<void> {
    // Needs an event, whose raw text is handed over; a falsy result becomes the user's error text.
    if (!(await calendarAPI.openIcsText(event.value!.raw, title.value, mail.pid)))
      throw new Error(t('reading.files.openFailed'))
  }

  return {
    event,
    title,
    laterWord,
    former,
    identity,
    target,
    pending,
    answer,
    stored,
    respond,
    addToCalendar,
    removeFromCalendar,
    openInSystem,
  }
}
