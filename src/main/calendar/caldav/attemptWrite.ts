import { t } from '#main/i18n/mainI18n.ts'
import { getConfig } from '#main/integrations/configs.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { CalDAVAccount } from '../channels.ts'
import {
  calendarEventFacts,
  type JudgedChange,
  judgeCalendarChange,
  withOriginSender,
} from '../ics/CalDAVEventAuthority.ts'
import { calDAVResourceName } from '../ics/CalDAVInvitation.ts'
import { withOwnMarks } from '../ics/ownMarks.ts'
import { cancelsOnlyDates, holdsOnlySingleDates, withOtherDates } from '../ics/singleDates.ts'
import { eventAt, findEvent, findMovedEvent, type PlacedEntry, writeEvent } from './CalDAVClient.ts'
import { calDAVAccounts } from './CalDAVSettingsPolicy.ts'
import { CALDAV_RESULT, CalDAVFailure, checkedAddress } from './calDAVRequest.ts'
import { entryLeftInPlace, withOtherAnswers } from './otherAnswers.ts'
import { type CalendarChange, type PendingWrite, postpone, removeRow } from './pendingWrites.ts'

const MINUTE = 60_000
/** The last one repeats. Of a server that is out of reach it is the third: a VPN comes back unannounced. */
const RETRY_MINUTES = [1, 5, 15, 60, 180]
/** For an account without a password, or whose calendars are still to be found. */
const INCOMPLETE_WAIT_MS = 5 * MINUTE
const GIVE_UP_AFTER_MS = 7 * 1440 * MINUTE
/** What is so overdue was kept back by a closed lid or a wrong clock, not by its server, and its attempts count anew. */
const PAUSE_MS = 60 * MINUTE
const QUEUE = 'settings.integrations.caldav.queue'

export type WriteOutcome =
  | { status: 'done' }
  /** `unanswered`: the server could not be reached. */
  | { status: 'queued'; unanswered?: boolean }
  /** No row is left. */
  | { status: 'failed'; error: string; reason?: 'foreign-entry'; storedOrganizer?: string | null }

/** The accounts about whose sign-in the user has been told. */
export const signInReported = new Set<string>()

/** One attempt, which settles the row. `isAwaited` when the one who asked for the change will tell its outcome. */
export async function attemptWrite(row: PendingWrite, isAwaited: boolean): Promise<WriteOutcome> {
  if (row.held) return { status: 'queued' }
  const log = (text: string) => console.warn(`[caldav] account ${row.accountId}: ${text}`)
  const finish = (outcome: WriteOutcome, isQuiet = isAwaited && row.source !== 'invitation-reply') => {
    removeRow(row)
    if (outcome.status === 'failed' && !isQuiet) reportFailure(row, outcome.error)
    return outcome
  }

  const account = resolveTarget(row)
  if (typeof account === 'string') {
    log(`pending calendar change dropped (${account})`)
    return finish({ status: 'failed', error: account }, true)
  }
  const hasCalendar = account.calendars.some(({ url }) => url === row.calendarUrl)
  if (!hasCalendar && account.calendars.length > 0) {
    log('pending calendar change dropped (calendar no longer configured)')
    return finish({ status: 'failed', error: '' })
  }
  const isComplete = account.password && hasCalendar
  const isOld = Date.now() - row.createdAt > GIVE_UP_AFTER_MS
  const giveUp = () => {
    log('calendar change given up after a week')
    return finish({ status: 'failed', error: t(`${QUEUE}.gaveUp`) }, false)
  }
  if (isOld && !isComplete) return giveUp()
  if (!account.password) reportSignIn(account, 'signInNoPassword')
  if (!isComplete) {
    postpone(row, INCOMPLETE_WAIT_MS)
    return { status: 'queued' }
  }

  try {
    const outcome = await deliver(row, account).catch(error => {
      // Somebody changed the entry between our read and our write: it is read and judged once more.
      if (error instanceof CalDAVFailure && error.status === 412 && error.transient)
        return deliver(row, account)
      throw error
    })
    signInReported.delete(account.id)
    if (outcome.status === 'failed')
      log(
        outcome.reason
          ? `${row.action} left out, the entry in the calendar is another sender's`
          : 'a single date left out, the calendar does not have its series',
      )
    return finish(outcome)
  } catch (failure) {
    if (!(failure instanceof CalDAVFailure)) throw failure
    const { status } = failure
    const answer = status ? `HTTP ${status}` : 'no response'
    if (failure.isSignInRefused) reportSignIn(account, 'signInRefused')
    else if (!failure.transient) {
      log(`${row.action} refused (${answer}), not retried`)
      return finish({ status: 'failed', error: failure.message })
    }
    const attempts = Date.now() - row.dueAt > PAUSE_MS ? 1 : row.attempts + 1
    if (isOld && attempts >= RETRY_MINUTES.length) return giveUp()
    log(`${row.action} failed (${answer}), will retry`)
    const last = status === null ? 2 : RETRY_MINUTES.length - 1
    const waitMs = RETRY_MINUTES[Math.min(attempts - 1, last)]! * MINUTE
    postpone({ ...row, attempts }, waitMs, failure)
    return { status: 'queued', unanswered: status === null }
  }
}

/** The account, or why the user no longer wants the change. Throws when the settings cannot be read. */
function resolveTarget(row: PendingWrite): CalDAVAccount | string {
  const config = getConfig('caldav')
  if (!config.enabled) return 'integration disabled'
  const account = calDAVAccounts(config).find(({ id }) => id === row.accountId)
  if (!account) return 'account removed'
  return row.source === 'invitation-reply' && !account.autoAddInvitations ? 'auto-add switched off' : account
}

const placeIn = (calendarUrl: string, account: CalDAVAccount, name = '') =>
  checkedAddress(account, `${calendarUrl.replace(/\/+$/, '')}/${name}`)

async function deliver(row: PendingWrite, account: CalDAVAccount): Promise<WriteOutcome> {
  const place = placeIn(row.calendarUrl, account, calDAVResourceName(row.uid))
  const hasFailed = row.attempts > 0
  const inPlace = await findEvent(account, place, row.uid, hasFailed)
  const found = inPlace.entry ? inPlace : ((await findMoved(row, account)) ?? inPlace)
  const outcome = await changeEvent(row, account, found)
  if (!(outcome instanceof URL)) return outcome
  const elsewhere = await eventAt(account, outcome, row.uid)
  const second = elsewhere && (await changeEvent(row, account, elsewhere))
  return !second || second instanceof URL ? { status: 'done' } : second
}

/**
 * The entry that the user has moved to another calendar, where only an earlier version can be meant: of one version, two
 * calendars may each have got an entry of their own.
 */
async function findMoved(row: PendingWrite, account: CalDAVAccount): Promise<PlacedEntry | null> {
  const isOfEntry = row.action === 'delete' || holdsOnlySingleDates(row.ics)
  const { sequence = 0 } = calendarEventFacts(row.ics) ?? {}
  if (!isOfEntry && sequence === 0) return null
  const others = account.calendars.filter(({ url }) => url !== row.calendarUrl)
  const found = await findMovedEvent(
    account,
    others.map(({ url }) => placeIn(url, account)),
    row.uid,
  )
  const isEarlier = (calendarEventFacts(found?.entry?.ics ?? null)?.sequence ?? sequence) < sequence
  return isOfEntry || isEarlier ? found : null
}

/** The address of the event when the server has it in another place than the one that was found. */
async function changeEvent(
  row: PendingWrite,
  account: CalDAVAccount,
  { url, entry }: PlacedEntry,
): Promise<WriteOutcome | URL> {
  const facts = entry && calendarEventFacts(entry.ics)
  const isSingleDate = row.action === 'put' && holdsOnlySingleDates(row.ics)
  if (isSingleDate && !entry?.ics) {
    // Nothing is left to cancel; who accepts or adds the date hears why there is no entry.
    if (cancelsOnlyDates(row.ics)) return { status: 'done' }
    return withoutSeries()
  }
  const change = judged(row)
  const verdict = judgeCalendarChange(entry && { facts }, change)
  if (verdict === 'refuse') return foreignEntry(facts?.organizer)
  if (verdict === 'write') {
    const isReplaced = change.confirmed && !isSingleDate
    const text = textToStore(row, change, isReplaced ? null : entry?.ics)
    return (await writeEvent(account, url, text, entry)) ?? { status: 'done' }
  }
  return { status: 'done' }
}

/** Null to delete the entry, whose text is `known`. */
function textToStore(row: PendingWrite, change: JudgedChange, known: string | null | undefined) {
  const inPlace = known && entryLeftInPlace(row, known)
  if (inPlace || row.action === 'delete') return inPlace || null
  if (!known) return withOriginSender(row.ics, null, change)
  const { ics } = withOtherAnswers(row, known)
  return withOriginSender(withOwnMarks(withOtherDates(ics, known), known), calendarEventFacts(known), change)
}

export function judged({
  action,
  ics,
  sender,
  source,
  replaceConfirmed,
  addOnly,
}: CalendarChange): JudgedChange {
  return {
    action,
    incoming: calendarEventFacts(ics),
    sender,
    confirmed: source === 'manual' && Boolean(replaceConfirmed),
    ownDecision: source !== 'rule' && (action === 'delete' || cancelsOnlyDates(ics)),
    addOnly: source === 'rule' && action === 'put' && Boolean(addOnly),
  }
}

export function foreignEntry(storedOrganizer: string | null = null): WriteOutcome {
  return {
    status: 'failed',
    error: t(`${CALDAV_RESULT}.foreignEntry`),
    reason: 'foreign-entry',
    storedOrganizer,
  }
}

/** One date of a series that the calendar does not have. */
export const withoutSeries = (): WriteOutcome => ({
  status: 'failed',
  error: t(`${CALDAV_RESULT}.occurrenceOnly`),
})

export function reportFailure({ summary }: Pick<CalendarChange, 'summary'>, error: string): void {
  broadcast('show-toast', {
    type: 'error',
    title: t(`${QUEUE}.toastFailedTitle`),
    message: t(`${QUEUE}.toastFailedMessage`, {
      event: summary || t(`${QUEUE}.untitledEvent`),
      error,
    }).trim(),
  })
}

function reportSignIn({ id, name }: CalDAVAccount, problem: 'signInRefused' | 'signInNoPassword'): void {
  if (signInReported.has(id)) return
  signInReported.add(id)
  const path = [
    t('header.settings'),
    t('settings.sections.integrations'),
    t('settings.integrations.caldav.title'),
  ]
  broadcast('show-toast', {
    type: 'warning',
    title: t(`${QUEUE}.signInTitle`),
    message: t(`${QUEUE}.${problem}`, {
      name: name || t('settings.integrations.caldav.unnamedAccount'),
      path: path.join(' → '),
    }),
    timeoutMs: 0,
    key: `caldav-sign-in:${id}`,
  })
}
