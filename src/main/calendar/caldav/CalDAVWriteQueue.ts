import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { onePassAtATime } from '#main/foundation/onePassAtATime.ts'
import { calendarEventFacts, judgeCalendarChange } from '../ics/CalDAVEventAuthority.ts'
import { cancelsOnlyDates, holdsOnlySingleDates, withOtherDates } from '../ics/singleDates.ts'
import {
  attemptWrite,
  foreignEntry,
  judged,
  reportFailure,
  signInReported,
  type WriteOutcome,
  withoutSeries,
} from './attemptWrite.ts'
import { calDAVAccounts } from './CalDAVSettingsPolicy.ts'
import { leftForOthers, withOtherAnswers } from './otherAnswers.ts'
import {
  announceQueueChange,
  type CalendarChange,
  dueKeys,
  type EventKey,
  enqueue,
  followCalendars,
  loadRow,
  makeDue,
  makeUnansweredDue,
} from './pendingWrites.ts'

const BATCH_SIZE = 20
const MAX_BATCHES = 10

/** The last attempt of each event; the next one waits for it. */
const chains = new Map<string, Promise<WriteOutcome>>()

/** Every change of a calendar goes through here. It is on disk before this returns its promise, which never rejects. */
export async function submitCalDAVWrite(change: CalendarChange): Promise<WriteOutcome> {
  try {
    const refusal = displacementRefusal(change)
    if (refusal?.status === 'failed' && change.source === 'invitation-reply')
      reportFailure(change, refusal.error)
    if (refusal) return refusal
    enqueue(besideWaiting(change))
  } catch (error) {
    console.error('[caldav] recording a calendar change failed:', error)
    return { status: 'failed', error: errorMessage(error) }
  }
  return networkMonitor.isOnline ? runKey(change, true) : { status: 'queued' }
}

/** A mail needs the same authority over a waiting change as over a stored entry. */
function displacementRefusal(change: CalendarChange): WriteOutcome | null {
  const waiting = loadRow(change)
  if (!waiting) return null
  const own = calendarEventFacts(waiting.ics)
  // What a rule took from a stranger may be forged itself, and must not keep the organizer's change out.
  const isFromOrganizer = waiting.sender && [own?.organizer, own?.sentBy].includes(waiting.sender)
  if (waiting.source === 'rule' && !isFromOrganizer) return null
  const verdict = judgeCalendarChange(
    { facts: own && { ...own, originSender: waiting.sender } },
    judged(change),
  )
  const isByUser = change.source !== 'rule'
  // The user may change his mind about a mail that nobody vouches for.
  const isSecondThought = isByUser && change.sender === waiting.sender
  if (verdict === 'refuse' && !isSecondThought) return foreignEntry(own?.organizer)
  // What was declined may be accepted again, if only by an older mail.
  if (verdict === 'nothing' && !(isByUser && waiting.action === 'delete')) return { status: 'queued' }
  const isDateOfDeleted = waiting.action === 'delete' && holdsOnlySingleDates(change.ics)
  return isDateOfDeleted && !cancelsOnlyDates(change.ics) ? withoutSeries() : null
}

/** A rule that acts late brings the event as the user has answered it meanwhile. */
function isAnswered(change: CalendarChange, waiting: CalendarChange): boolean {
  if (change.source !== 'rule' || change.action !== 'put' || waiting.source !== 'invitation-reply')
    return false
  const [incoming = 0, answered = 0] = [change, waiting].map(({ ics }) => calendarEventFacts(ics)?.sequence)
  return incoming <= answered
}

/** One row waits for each event, so what is changed of a series joins what waits for its other dates. */
function besideWaiting(newest: CalendarChange): CalendarChange {
  const waiting = loadRow(newest)
  if (!waiting) return newest
  const left = waiting.action === 'put' && leftForOthers(newest, waiting.ics)
  if (left) return { ...waiting, ics: left }
  const change = withOtherAnswers(newest, waiting.ics)
  const ics = withOtherDates(change.ics, waiting.ics)
  if (holdsOnlySingleDates(change.ics) || isAnswered(newest, waiting))
    return waiting.action === 'delete' ? waiting : { ...waiting, ics }
  const isSameSeries =
    waiting.action === 'put' && waiting.sender === change.sender && !change.replaceConfirmed
  return isSameSeries ? { ...change, ics } : change
}

function runKey(key: EventKey, isAwaited: boolean): Promise<WriteOutcome> {
  const name = [key.accountId, key.calendarUrl, key.uid].join('\0')
  const attempt = async (): Promise<WriteOutcome> => {
    const row = loadRow(key)
    return row ? attemptWrite(row, isAwaited) : { status: 'done' }
  }
  const outcome: Promise<WriteOutcome> = Promise.resolve(chains.get(name))
    .then(() => guarded('[caldav] pending calendar change failed:', attempt, { status: 'queued' } as const))
    .finally(() => {
      if (chains.get(name) === outcome) chains.delete(name)
      announceQueueChange()
    })
  chains.set(name, outcome)
  return outcome
}

/** Attempts what is due. A call during a run leads to another one. Never rejects. */
export async function processCalDAVWriteQueue({ networkRestored = false } = {}): Promise<void> {
  if (networkRestored) guarded('[caldav] pending calendar changes: reschedule failed:', makeUnansweredDue)
  await attemptDue()
}

const attemptDue = onePassAtATime(() =>
  guarded('[caldav] processing pending calendar changes failed:', attemptInBatches),
)

async function attemptInBatches(): Promise<void> {
  const silentAccounts = new Set<string>()
  for (let batch = 0; batch < MAX_BATCHES && networkMonitor.isOnline; batch++) {
    const keys = dueKeys(BATCH_SIZE, silentAccounts)
    for (const key of keys) {
      if (silentAccounts.has(key.accountId)) continue
      const outcome = await runKey(key, false)
      if (outcome.status === 'queued' && outcome.unanswered) silentAccounts.add(key.accountId)
    }
    if (keys.length < BATCH_SIZE) return
  }
}

/** Ends the waits of one account's changes, or of all. Never rejects. */
export async function retryCalDAVQueue(
  accountId: string | null = null,
  { releaseHeld = false } = {},
): Promise<void> {
  if (accountId) signInReported.delete(accountId)
  else signInReported.clear()
  guarded('[caldav] retrying pending calendar changes failed:', () => {
    calDAVAccounts().forEach(followCalendars)
    makeDue(accountId, releaseHeld)
  })
  await processCalDAVWriteQueue()
}
