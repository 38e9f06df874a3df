import { setTimeout as sleep } from 'node:timers/promises'
import { writeReadState, writeSeenRows } from '#main/actions/flags/readState.ts'
import { moveEachToMailbox, moveOneToMailbox, type SingleMoveOutcome } from '#main/actions/move/singleMove.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import {
  displayedSender,
  formatMailAddressDisplay,
  visibleDisplayText,
} from '#main/foundation/addresses/displayTexts.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { positiveIds } from '#main/foundation/positiveIds.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { isAllMail } from '#main/localCopy/folders/AllMailPath.ts'
import { ORPHANED_SNOOZED_MAIL_SQL, SNOOZED_FOLDER_IDS_SQL } from '#main/localCopy/mails/SnoozeSql.ts'
import {
  correctWakeUpsSetAhead,
  endSnooze,
  giveSnoozeUp,
  noteWakeUpBegun,
  pointSnoozeAt,
  postponeWakeUp,
} from '#main/localCopy/mails/snoozeRows.ts'
import { asOneChange } from '#main/queue/begunChanges.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'
import type { Snooze } from '../channels.ts'
import { type ReminderTarget, showReminder, wantsNotification } from '../reminderNotification.ts'
import { announceSnoozeChange, copiesForSnooze, readSnoozedMail, type SnoozedMail } from './SnoozeDAO.ts'
import { ensureLocalInbox, snoozedFolderPaths } from './snoozedFolder.ts'
import { checkDueInterruptedSnoozes } from './snoozeRepair.ts'

const WAKE_UPS_PER_RUN = 50
/** How many mails move with one command. */
const MAILS_AT_ONCE = 25
/** The waits after the first, second, third and fourth failed move back. */
const UNSNOOZE_BACKOFF_MS = [5, 15, 60, 240].map(minutes => minutes * 60_000)
const UNSNOOZE_MAX_ATTEMPTS = 5
const UNSNOOZE_MAX_ATTEMPTS_PERMANENT = 3
const MARK_UNREAD_RETRY_MS = 1_500

/** "expired": its time has come. "canceled": the user lifted it. "undone": as if it had never been. */
type WakeReason = 'expired' | 'canceled' | 'undone'

// A mail is never moved out before its move in has happened. A snooze whose mail was deleted elsewhere stays, as a
// sync may bring the mail back; such rows pile up, and must not use up the places of a run. Those that were due before a
// backup was restored may have ended long ago: only the server's Snoozed folder tells.
const DUE_SNOOZES = `
  SELECT s.id, s.mail_account_id, s.unsnooze_attempts FROM snoozed_mails s
  WHERE s.status = 'pending' AND s.wake_at <= ? AND s.move_state <> 'initializing'
    AND NOT EXISTS (
      SELECT 1 FROM pending_actions q
      WHERE q.id = s.queued_move_action_id AND q.status IN ('pending', 'processing', 'failed'))
    AND NOT EXISTS (
      SELECT 1 FROM restored_folders r
      WHERE r.mail_account_id = s.mail_account_id AND r.mailbox_id IN (${SNOOZED_FOLDER_IDS_SQL})
        AND s.wake_at < r.restored_at)
    AND (EXISTS (SELECT 1 FROM mails WHERE pid = s.mail_pid)
      OR EXISTS (SELECT 1 FROM mails WHERE mail_account_id = s.mail_account_id AND mail_identity = s.identity))
  ORDER BY s.wake_at, (SELECT date FROM mails WHERE pid = s.mail_pid) DESC LIMIT ${WAKE_UPS_PER_RUN}`

/** Runs of the job overlap when the server is slow, and the user may ask meanwhile; a mail must move only once. */
const waking = new Set<number>()

/** Returns how many snoozes were resolved. */
export async function processDueSnoozes(): Promise<number> {
  if (correctWakeUpsSetAhead()) announceSnoozeChange()
  await checkDueInterruptedSnoozes()
  const due = db
    .prepare<[number], Pick<Snooze, 'id' | 'mail_account_id' | 'unsnooze_attempts'>>(DUE_SNOOZES)
    .all(Date.now())
  if (due.length === WAKE_UPS_PER_RUN) {
    const retrying = due.filter(snooze => snooze.unsnooze_attempts > 0).length
    console.warn(
      '[Snooze] 50-limit reached — some due snoozes deferred to next cron run',
      `(${retrying} of them retrying after a failed wake-up)`,
    )
  }
  // A server that does not answer keeps back the mails of its own account alone.
  const wakeInTurn = async (ofAccount: typeof due) => {
    const how: WakeUp = { markUnread: true, reason: 'expired', announced: new Set() }
    let woken = 0
    for (const { id } of ofAccount) woken += await wakeTogether([id], how)
    return woken
  }
  const counts = await Promise.all(
    [...Map.groupBy(due, snooze => snooze.mail_account_id).values()].map(wakeInTurn),
  )
  return counts.reduce((sum, woken) => sum + woken, 0)
}

/** Only an undo leaves the mails as they were. What an end of the app cuts off, the next start does. */
export async function unsnoozeMany(
  ids: unknown,
  markUnread = true,
): Promise<{ attempted: number; success: number }> {
  const snoozeIds = positiveIds(ids)
  const how = byUser(markUnread)
  let success = 0
  await asOneChange('wake', { snoozeIds, markUnread }, async () => {
    for (const group of chunkArray(snoozeIds, MAILS_AT_ONCE)) success += await wakeTogether(group, how)
  })
  if (success > 0) broadcast('refresh-all-mail-data-from-db')
  return { attempted: snoozeIds.length, success }
}

/** Brings the mail back. True when the snooze is resolved; never rejects. */
export async function unsnoozeNow(id: number, markUnread = true): Promise<boolean> {
  return (await wakeTogether([id], byUser(markUnread))) > 0
}

interface WakeUp {
  markUnread: boolean
  reason: WakeReason
  /** What notifications were shown for so far: one for all mails of a conversation that were snoozed together. */
  announced?: Set<string>
}

/** Only an undo leaves the mail as it was. */
const byUser = (markUnread: boolean): WakeUp => ({ markUnread, reason: markUnread ? 'canceled' : 'undone' })

/** "closed": the snooze is over, but there is nothing to mark or to announce. */
type Outcome = 'back' | 'closed' | 'failed'

interface Waking {
  snooze: Snooze
  mail: SnoozedMail
  target: string
  /** Without one the mail has to move. */
  outcome?: Outcome
}

/** Returns how many snoozes are resolved. */
async function wakeTogether(ids: readonly number[], how: WakeUp): Promise<number> {
  const free = ids.filter(id => !waking.has(id))
  for (const id of free) waking.add(id)
  try {
    const begun = free.flatMap(id => guarded('unsnoozeNow error:', () => beginWakeUp(id, how.reason)) ?? [])
    const toMove = begun.filter(({ outcome }) => !outcome)
    for (const group of Map.groupBy(toMove, ({ snooze, target }) =>
      formatMailboxId(target, snooze.mail_account_id),
    ).values())
      await moveBack(group)

    let resolved = 0
    for (const one of begun) {
      if (one.outcome === 'back') await guarded('unsnoozeNow error:', () => noteBack(one, how))
      if (one.outcome !== 'failed') resolved++
    }
    if (begun.length > 0) announceSnoozeChange()
    return resolved
  } catch (error) {
    console.error('unsnoozeNow error:', error)
    return 0
  } finally {
    for (const id of free) waking.delete(id)
  }
}

async function noteBack({ snooze, mail }: Waking, how: WakeUp): Promise<void> {
  writeWakeEvent(snooze, mail, how.reason)
  if (how.markUnread) await markAsUnread(mail.pid)
  const conversation = `${snooze.wake_at} ${mail.thread_id ?? mail.pid}`
  if (!how.announced || how.announced.has(conversation) || !wantsNotification(snooze.notify)) return
  how.announced.add(conversation)
  notify(mail, mail, senderLine(mail))
}

/** For a mail that another device snoozed: nothing here says where it came from, so it goes to the inbox. */
export async function wakeOrphanedSnoozedMail(pid: number): Promise<boolean> {
  const isOrphan = db
    .prepare(`SELECT 1 FROM mails m WHERE m.pid = ? AND ${ORPHANED_SNOOZED_MAIL_SQL}`)
    .get(pid)
  const mail = isOrphan ? readSnoozedMail(pid) : undefined
  if (!mail?.path) return false
  ensureLocalInbox(mail.mail_account_id)
  const move = await moveOneToMailbox(pid, 'INBOX')
  announceSnoozeChange()
  return move.success
}

/** A sync may have replaced the row that the snooze names; the identity finds the mail again. */
function locateMail(snooze: Snooze): SnoozedMail | undefined {
  const snoozedPaths = snoozedFolderPaths(snooze.mail_account_id)
  const isSnoozed = (mail: SnoozedMail) => snoozedPaths.includes(mail.path ?? '')
  const named = readSnoozedMail(snooze.mail_pid)
  if (named && isSnoozed(named)) return named

  const copies = copiesForSnooze(snooze)
  const mail =
    copies.find(isSnoozed) ??
    named ??
    copies.find(copy => copy.path === snooze.original_mailbox_path) ??
    copies[0]
  if (mail && mail !== named) {
    console.log('[Snooze] mail row was replaced, resolved by identity')
    pointSnoozeAt(snooze.id, mail.pid)
  }
  return mail
}

function targetPathOf(
  { mail_account_id: accountId, original_mailbox_path: origin }: Snooze,
  reason: WakeReason,
): string {
  // From Gmail's archive, a mail whose time has come goes where the user sees it.
  if (isAllMail(accountId, origin)) return reason === 'undone' ? origin : 'INBOX'
  if (db.prepare('SELECT 1 FROM mailboxes WHERE mail_account_id = ? AND path = ?').get(accountId, origin)) {
    return snoozedFolderPaths(accountId).includes(origin) ? 'INBOX' : origin
  }
  console.warn(`[Snooze] the folder of origin is gone in account ${accountId}, waking into INBOX`, {
    path: maskName(origin),
  })
  return 'INBOX'
}

function beginWakeUp(id: number, reason: WakeReason): Waking | undefined {
  const snooze = db
    .prepare<[number], Snooze>(`SELECT * FROM snoozed_mails WHERE id = ? AND status = 'pending'`)
    .get(id)
  // The user may have given it a later time while the job was busy with the ones before it.
  if (!snooze || (reason === 'expired' && snooze.wake_at > Date.now())) return undefined
  // Its mail is on its way into Snoozed, and would stay there with nothing to wake it.
  if (snooze.move_state === 'initializing') return undefined
  const mail = locateMail(snooze)
  if (!mail?.path) return undefined

  const target = targetPathOf(snooze, reason)
  const snoozedPaths = snoozedFolderPaths(snooze.mail_account_id)
  const wasCutOff = snooze.wake_started_at !== null && mail.path === target
  if (snoozedPaths.length > 0 && !snoozedPaths.includes(mail.path) && !wasCutOff) {
    console.log('[Snooze] the mail left Snoozed without this wake-up, snooze closed')
    endSnooze(id)
    return { snooze, mail, target, outcome: 'closed' }
  }
  if (mail.path === target) {
    endSnooze(id)
    return { snooze, mail, target, outcome: 'back' }
  }
  noteWakeUpBegun(id)
  return { snooze, mail, target }
}

/** Mails of one account that go to one folder. Each gets its outcome. */
async function moveBack(group: Waking[]): Promise<void> {
  const { snooze, target } = group[0]!
  const to = { accountId: snooze.mail_account_id, path: target }
  if (target === 'INBOX') ensureLocalInbox(to.accountId)
  const items = group.map(({ mail }) => ({
    mailPid: mail.pid,
    mailUid: mail.uid ?? 0,
    mail_account_id: to.accountId,
    current_mailbox_path: mail.path!,
    mailUidValidity: mail.uid_validity,
  }))
  // The move deletes the snooze in the transaction that places the mail's row.
  const options = new Map(group.map(({ mail, snooze }) => [mail.pid, { wakesSnoozeId: snooze.id }]))
  const moves = await moveEachToMailbox(items, to, options, true)
  for (const one of group) one.outcome = outcomeOf(one, moves.get(one.mail.pid)!)
}

function outcomeOf({ snooze, mail }: Waking, move: SingleMoveOutcome): Outcome {
  // Whoever brought it back elsewhere has dealt with it.
  if (move.success) return move.movedBefore && snooze.wake_started_at === null ? 'closed' : 'back'
  if (move.failureKind === 'moved-not-locatable') {
    console.warn('[Snooze] wake-up move landed but the new UID was not locatable, snooze resolved')
    endSnooze(snooze.id)
    return 'closed'
  }
  handleUnsnoozeFailure(snooze, mail, move.failureKind)
  return 'failed'
}

/** Tries again later, and in the end gives up: the mail then counts as an orphan, which the user can bring back. */
function handleUnsnoozeFailure(
  { id, unsnooze_attempts }: Snooze,
  mail: SnoozedMail,
  kind: SingleMoveOutcome['failureKind'],
): void {
  const attempts = unsnooze_attempts + 1
  if (attempts >= (kind === 'permanent' ? UNSNOOZE_MAX_ATTEMPTS_PERMANENT : UNSNOOZE_MAX_ATTEMPTS)) {
    // Whatever the user's switches say: this is the last that is heard of the mail.
    const failed = t('mainProcess.toast.snoozeRemoveFailed')
    notify(mail, 'main-window', failed, failed)
    giveSnoozeUp(id, 'unsnooze_failed', attempts)
    console.error('[Snooze] wake-up kept failing, row quarantined', { id, attempts, kind })
    return
  }
  const waitMs = UNSNOOZE_BACKOFF_MS[attempts - 1]!
  postponeWakeUp(id, attempts, waitMs)
  console.warn('[Snooze] wake-up failed, retrying later', { id, attempts, kind, waitMs })
}

function writeWakeEvent(
  { wake_at, note }: Snooze,
  { pid, thread_id }: SnoozedMail,
  reason: WakeReason,
): void {
  const actor = reason === 'expired' ? 'system' : 'user'
  const data = { wake_at, reason, ...(note && { note }) }
  guarded('unsnooze event failed:', () =>
    createEvent({ thread_id, mail_pid: pid, event_type: 'unsnoozed', actor, data }),
  )
}

/** Where the server refuses it, the mail is unread at least here. */
async function markAsUnread(pid: number): Promise<void> {
  const tryToMark = async () => !readSnoozedMail(pid) || writeReadState([pid], false)
  for (const attempt of [1, 2]) {
    if (await guarded(`[Snooze] mark-unread attempt ${attempt} failed for pid=${pid}:`, tryToMark)) return
    if (attempt === 1) await sleep(MARK_UNREAD_RETRY_MS)
  }
  await guarded('[Snooze] could not mark the mail unread:', () => writeSeenRows([pid], false))
}

function senderLine(mail: SnoozedMail): string {
  const sender = formatMailAddressDisplay(displayedSender(mail.mail_from))
  return sender && t('mainProcess.notification.snoozeFrom', { sender })
}

function notify(
  mail: SnoozedMail,
  opens: ReminderTarget,
  body: string,
  neutralBody = t('mainProcess.notification.snoozeEndedBody'),
): void {
  const neutral = { title: t('mainProcess.notification.snoozeEndedTitle'), body: neutralBody }
  showReminder(
    'snooze',
    opens,
    { title: visibleDisplayText(mail.subject) || neutral.title, body: body || neutral.body },
    neutral,
  )
}
