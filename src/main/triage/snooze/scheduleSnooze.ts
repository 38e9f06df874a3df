import { moveEachToMailbox, type SingleMoveOutcome } from '#main/actions/move/singleMove.ts'
import { rowsInInbox } from '#main/actions/move/wholeMessages.ts'
import { betweenWorkerWrites } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import { inPortions } from '#main/foundation/inPortions.ts'
import { formatMailboxId, type MailboxAddress } from '#main/foundation/mailboxIds.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { positiveIds } from '#main/foundation/positiveIds.ts'
import { resolveMailIdentity } from '#main/identity/storedId.ts'
import { readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { beginSnooze, endSnooze, settleMoveIn } from '#main/localCopy/mails/snoozeRows.ts'
import { asOneChange, pidsByFolder } from '#main/queue/begunChanges.ts'
import { retryAction } from '#main/queue/endings/retryAndDiscard.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'
import type {
  ManySnoozesRequest,
  ManySnoozesResult,
  SnoozeRefusal,
  SnoozeRequest,
  SnoozeResult,
} from '../channels.ts'
import { announceSnoozeChange, readSnoozedMail, type SnoozedMail } from './SnoozeDAO.ts'
import { ensureSnoozedMailbox, snoozedFolderPaths } from './snoozedFolder.ts'
import { mailsWithoutWayBack } from './wayBack.ts'

export const MIN_LEAD_MS = 5_000
const MAX_LEAD_MS = 20 * 365.25 * 24 * 60 * 60_000

/** They move with one command. When the app ends in its middle, the next start looks for each of them by itself. */
const MAILS_AT_ONCE = 25

const UNKNOWN: SnoozeResult = { ok: false, reason: 'unknown' }

/** Moves the mail into the Snoozed folder until `wake_at`; one that is snoozed already gets the new time. */
export async function scheduleSnooze(request: SnoozeRequest): Promise<SnoozeResult> {
  const [result] = await scheduleTogether([request])
  return result!
}

/** The mails of one command. What an end of the app cuts off, the next start does. */
export async function scheduleSnoozes({
  mailPids,
  ...details
}: ManySnoozesRequest): Promise<ManySnoozesResult> {
  const pids = inInboxIfThere(positiveIds(mailPids))
  const result: ManySnoozesResult = { snoozedPids: [] }
  const withoutFolder = new Set<number>()
  const snoozeAll = async () => {
    for (const group of chunkArray(pids, MAILS_AT_ONCE)) {
      const results = await scheduleTogether(
        group.map(mailPid => ({ mailPid, ...details })),
        withoutFolder,
      )
      for (const [index, one] of results.entries())
        if (one.ok) result.snoozedPids.push(group[index]!)
        else result.refusal = one.reason
    }
  }
  const mails = pidsByFolder((await inPortions(pids, readPlaces)).flat())
  await asOneChange('snooze', { mails, ...details }, snoozeAll)
  return result
}

/** Who snoozes a mail that he sees in Gmail's Starred wants it out of the inbox, and it keeps its star. */
function inInboxIfThere(pids: readonly number[]): number[] {
  const inInbox = rowsInInbox(pids)
  for (const { pid, accountId, path } of readPlaces(inInbox.keys()))
    if (snoozedFolderPaths(accountId).includes(path)) inInbox.delete(pid)
  return [...new Set(pids.map(pid => inInbox.get(pid) ?? pid))]
}

/** A snooze whose mail has to go into the Snoozed folder. */
interface BegunSnooze {
  snoozeId: number
  mail: SnoozedMail
  from: string
  to: MailboxAddress
  wake_at: number
}

/** `withoutFolder`: accounts whose server could not be asked for a Snoozed folder, and is not asked for each mail. */
async function scheduleTogether(
  requests: readonly SnoozeRequest[],
  withoutFolder = new Set<number>(),
): Promise<SnoozeResult[]> {
  const begun: (SnoozeResult | BegunSnooze)[] = []
  const staying = await mailsWithoutWayBack(requests.map(({ mailPid }) => mailPid))
  for (const request of requests) {
    const start = async () =>
      staying.has(request.mailPid) ? refusal('move-failed') : begin(request, withoutFolder)
    begun.push(await guarded('scheduleSnooze error:', start, UNKNOWN))
  }
  const moving = begun.filter(one => 'snoozeId' in one)
  const moves = new Map<number, SingleMoveOutcome>()
  for (const group of Map.groupBy(moving, ({ to }) => formatMailboxId(to.path, to.accountId)).values()) {
    const items = group.map(({ mail, from, to }) => ({
      mailPid: mail.pid,
      mailUid: mail.uid ?? 0,
      mail_account_id: to.accountId,
      current_mailbox_path: from,
      mailUidValidity: mail.uid_validity,
    }))
    const options = new Map(group.map(({ mail, snoozeId }) => [mail.pid, { snoozeId }]))
    for (const [pid, outcome] of await moveEachToMailbox(items, group[0]!.to, options, true))
      moves.set(pid, outcome)
  }
  const results = await betweenWorkerWrites(() =>
    begun.map(one =>
      'snoozeId' in one
        ? guarded('scheduleSnooze error:', () => settle(one, moves.get(one.mail.pid)!), UNKNOWN)
        : one,
    ),
  )
  if (results.some(one => one.ok)) announceSnoozeChange()
  return results
}

async function begin(
  request: SnoozeRequest,
  withoutFolder: Set<number>,
): Promise<SnoozeResult | BegunSnooze> {
  const { wake_at, mailPid: pid } = request
  const now = Date.now()
  if (!(wake_at > now + MIN_LEAD_MS && wake_at <= now + MAX_LEAD_MS)) return refusal('invalid-wake-time')
  const named = readSnoozedMail(pid)
  if (!named) return refusal('mail-not-found')
  const accountId = named.mail_account_id || Number(request.mail_account_id)
  const snoozedPath = withoutFolder.has(accountId) ? null : await ensureSnoozedMailbox(accountId)
  if (!snoozedPath) {
    withoutFolder.add(accountId)
    return refusal('mailbox-needs-connection')
  }
  return betweenWorkerWrites(() => beginIn(snoozedPath, accountId, request))
}

function beginIn(snoozedPath: string, accountId: number, request: SnoozeRequest): SnoozeResult | BegunSnooze {
  const { wake_at, mailPid: pid, note, notify } = request
  // Again: the mail may have moved while the folder was being created.
  const mail = readSnoozedMail(pid)
  if (!mail) return refusal('mail-not-found')
  const from = mail.path || request.current_mailbox_path || readPlaces([pid])[0]?.path || ''
  const isThere = snoozedFolderPaths(accountId).includes(from)
  // Before any server work, so that a crash during the move leaves something for the next start to repair.
  const { id: snoozeId, known } = beginSnooze({
    pid,
    accountId,
    identity: resolveMailIdentity(mail)?.value ?? null,
    origin: isThere ? 'INBOX' : from,
    isThere,
    wake_at,
    note: note === '' ? null : note,
    notify: notify == null ? undefined : Number(Boolean(notify)),
  })
  // Its move into the folder may have failed.
  if (known?.queued_move_action_id) retryAction(known.queued_move_action_id)
  if (known) return scheduled(mail, { to: snoozedPath, wake_at, rescheduled: true })
  if (isThere) return scheduled(mail, { to: snoozedPath, wake_at })
  return { snoozeId, mail, from, to: { accountId, path: snoozedPath }, wake_at }
}

function settle({ snoozeId, mail, to, wake_at }: BegunSnooze, move: SingleMoveOutcome): SnoozeResult {
  if (move.failureKind === 'moved-not-locatable') {
    if (!settleMoveIn(snoozeId)) {
      console.error('[Snooze] moved to Snoozed, but the wake-up went with the mail row')
      return refusal('move-failed')
    }
    console.warn('[Snooze] moved to Snoozed, the row follows with the sync')
  } else if (!move.success) {
    endSnooze(snoozeId)
    return refusal('move-failed')
  }
  return {
    ...scheduled(mail, { to: to.path, wake_at }),
    ...(move.queuedActionId && { queuedForSync: true }),
  }
}

function scheduled(
  { pid, thread_id }: SnoozedMail,
  data: { to: string; wake_at: number; rescheduled?: true },
): { ok: true } {
  guarded('snooze event failed:', () =>
    createEvent({ thread_id, mail_pid: pid, event_type: 'snoozed', data }),
  )
  return { ok: true }
}

function refusal(reason: SnoozeRefusal): SnoozeResult {
  console.warn('scheduleSnooze error:', reason)
  return { ok: false, reason }
}
