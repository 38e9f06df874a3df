/*
 * Does the recurring work on reminders: it looks for answers, fires what is due and deletes what
 * is old. Both checks first relocate a reminder to a living copy of its mail and then search for
 * an answer from there; only the due run goes on to fire. Rows are guarded one by one, so a broken
 * one doesn't hold up the others, and the changes of a run are announced together.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { visibleDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { guarded } from '#main/foundation/failures.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { FOLLOW_UP_OPEN_SQL } from '#main/localCopy/columns/FollowUpSql.ts'
import { correctSetAhead } from '#main/localCopy/mails/setAhead.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { FollowUp } from '../channels.ts'
import { showReminder, wantsNotification } from '../reminderNotification.ts'
import { triageSettings } from '../settings.ts'
import { accountsToReadFirst } from './accountsToReadFirst.ts'
import { findNewAnswer, identityOf } from './answers.ts'
import { announceFollowUpChanges, findTrackedMail, resolveFollowUp, type TrackedMail } from './FollowUpDAO.ts'

const DAY_MS = 24 * 60 * 60_000
const REMINDERS_PER_RUN = 50
const RETENTION_DAYS = 90

/**
 * Includes reminders that have fired but were not dismissed, so a late answer still resolves them.
 */
const OPEN = `SELECT * FROM follow_up_reminders fu WHERE ${FOLLOW_UP_OPEN_SQL} ORDER BY id`
/**
 * The longest overdue come first. What exceeds the limit stays pending and is found by a later
 * run.
 */
const DUE = `
  SELECT * FROM follow_up_reminders
  WHERE status = 'pending' AND remind_at <= ? AND mail_account_id NOT IN (SELECT value FROM json_each(?))
  ORDER BY remind_at LIMIT ${REMINDERS_PER_RUN}`

const RELOCATE = `
  UPDATE follow_up_reminders
  SET mail_pid = @pid, mail_account_id = @accountId, thread_id = @threadId, identity = @identity,
    identity_kind = iif(@identity IS NULL, NULL, 'message-id')
  WHERE id = @id`

/**
 * Held in memory only, so the first check after a start cleans up.
 */
let lastCleanup = 0

/** Resolves the open reminders whose answer has arrived, and returns their number. Never throws. */
export function checkForReplies(): number {
  if (!readSetting(triageSettings.followUpEnabled)) return 0
  const check = () => {
    const open = db.prepare<[], FollowUp>(OPEN).all()
    // The empty array drops rows that have no answer as well as rows that failed.
    const replied = open.flatMap(
      reminder =>
        guarded('checkForReplies row error:', () => resolveIfAnswered(reminder, relocate(reminder))) ?? [],
    )
    announceFollowUpChanges(replied)
    return replied.length
  }
  return guarded('checkForReplies error:', check, 0)
}

/** The periodic look for answers; once a day, and also while the feature is off, it clears away old reminders. */
export function runFollowUpReplyCheck(): void {
  if (wallAgeMs(lastCleanup) > DAY_MS) {
    // Set before the cleanup runs, so a failing one is tried again after a day and not at every
    // check.
    lastCleanup = Date.now()
    guarded('cron followup cleanup error:', () => cleanupResolvedFollowUps())
  }
  checkForReplies()
}

/**
 * Returns how many reminders fired. One whose answer is there already does not, and one whose answer may still lie
 * unread on the server waits.
 */
export function processDueFollowUps(): number {
  // Has to come before the query, which compares the corrected times with the clock.
  correctSetAhead('follow_up_reminders', 'remind_at')
  const changed = db
    .prepare<[number, string], FollowUp>(DUE)
    .all(Date.now(), JSON.stringify(accountsToReadFirst(processDueFollowUps)))
    .map(reminder =>
      guarded('processDueFollowUps row error:', () => {
        // The search for an answer uses the conversation and date of the copy found here, so
        // relocating comes first.
        const mail = relocate(reminder)
        return resolveIfAnswered(reminder, mail) ?? fire(reminder, mail)
      }),
    )
  announceFollowUpChanges(changed)
  // Rows resolved as 'replied' were announced above but don't count as fired.
  return changed.filter(reminder => reminder?.status === 'reminded').length
}

/**
 * The age counts from created_at, not from the day of resolving. With 90 days kept, a call with a
 * time 91 days ahead deletes what was resolved today.
 */
export function cleanupResolvedFollowUps(now = Date.now()): number {
  const deleted = db
    .prepare(`DELETE FROM follow_up_reminders AS fu WHERE NOT ${FOLLOW_UP_OPEN_SQL} AND created_at < ?`)
    .run(now - RETENTION_DAYS * DAY_MS).changes
  if (deleted > 0)
    console.log(`[FollowUp] Deleted ${deleted} resolved reminder(s) older than ${RETENTION_DAYS} days`)
  // Clears a dead pid only where an identity can still find another copy. These rows are not part
  // of the returned number.
  const released = db
    .prepare(`
      UPDATE follow_up_reminders SET mail_pid = NULL
      WHERE mail_pid IS NOT NULL AND identity IS NOT NULL AND NOT EXISTS (SELECT 1 FROM mails WHERE pid = mail_pid)`)
    .run().changes
  if (released > 0) console.log(`[FollowUp] Released ${released} stale locator(s)`)
  return deleted
}

/** Points the reminder at a living copy of its mail and at that copy's conversation, and returns the copy. */
function relocate(reminder: FollowUp): TrackedMail | undefined {
  // Rows without a stored identity get one from the tracked message id; it is saved when the row
  // is rewritten below.
  const identity = reminder.identity ?? identityOf(reminder.tracked_message_id)
  const mail = findTrackedMail(reminder.mail_pid, reminder.mail_account_id, identity)
  const pid = mail?.pid ?? null
  // A reminder that was set before the sent copy was stored knows no conversation yet.
  const threadId = mail?.thread_id || reminder.thread_id
  const accountId = mail?.mail_account_id ?? reminder.mail_account_id
  // Writes only on a difference, so most checks of a settled reminder cost no update. When no copy
  // is left the pid becomes null, while account and conversation stay.
  const isElsewhere = pid !== reminder.mail_pid || accountId !== reminder.mail_account_id
  if (isElsewhere || threadId !== reminder.thread_id)
    db.prepare(RELOCATE).run({ id: reminder.id, pid, accountId, threadId, identity })
  return mail
}

function resolveIfAnswered(reminder: FollowUp, mail: TrackedMail | undefined): FollowUp | undefined {
  const replyPid = findNewAnswer(reminder, mail)
  return replyPid === undefined ? undefined : resolveFollowUp(reminder.id, 'replied', replyPid)
}

function fire({ id }: FollowUp, mail: TrackedMail | undefined): FollowUp | undefined {
  // Changes the status before anything is shown, so a reminder that is no longer pending shows
  // nothing. The returned row already holds the relocated pid.
  const reminder = resolveFollowUp(id, 'reminded')
  if (!reminder) return undefined
  const neutral = { title: t('toastContainer.followUpDefault'), body: t('toastContainer.noReplyReceived') }
  const subject = visibleDisplayText(mail?.subject) || neutral.title
  const [first = '', ...others] = Array.isArray(reminder.tracked_recipients)
    ? reminder.tracked_recipients
    : []
  // Three recipients a@x, b@x and c@x become "a@x +2".
  const recipients = others.length > 0 ? `${first} +${others.length}` : first
  // Turning notifications off silences only this part; the windows get their broadcast either way.
  if (wantsNotification(reminder.notify)) {
    const body = recipients ? t('toastContainer.noReplyFrom', { recipients }) : neutral.body
    const opens = mail ?? 'main-window'
    showReminder('follow-up', opens, { title: t('toastContainer.followUpTitle', { subject }), body }, neutral)
  }
  broadcast('followup-reminder-fired', {
    id,
    mail_pid: reminder.mail_pid,
    thread_id: reminder.thread_id,
    subject,
    recipients,
  })
  return reminder
}
