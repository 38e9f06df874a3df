import { moveMessageToMailbox } from '#main/actions/move/singleMove.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { resolveMailIdentity } from '#main/identity/storedId.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'
import type { SnoozeRefusal, SnoozeRequest, SnoozeResult } from '../channels.ts'
import { announceSnoozeChange, deleteSnooze, readSnoozedMail, type SnoozedMail } from './SnoozeDAO.ts'
import { ensureSnoozedMailbox, snoozedFolderPaths } from './snoozedFolder.ts'

const MIN_LEAD_MS = 5_000
const MAX_LEAD_MS = 20 * 365.25 * 24 * 60 * 60_000

// With the failures of an earlier wake-up kept, the next start would wake the mail within a minute.
const RESCHEDULE = `
  UPDATE snoozed_mails SET wake_at = @wake_at, note = @note, notify = @notify, mail_pid = @pid,
    unsnooze_attempts = 0, wake_started_at = NULL
  WHERE id = (
    SELECT s.id FROM snoozed_mails s
    WHERE s.status = 'pending' AND (s.mail_pid = @pid OR (s.mail_account_id = @accountId AND s.identity = @identity))
      AND EXISTS (
        SELECT 1 FROM mails m JOIN mailboxes mb ON mb.id = m.mailbox_id
        WHERE (m.pid = @pid OR (m.mail_account_id = @accountId AND m.mail_identity = @identity))
          AND mb.path = @snoozedPath)
    ORDER BY s.mail_pid = @pid DESC LIMIT 1)`

const INSERT = `
  INSERT INTO snoozed_mails (mail_pid, mail_account_id, original_mailbox_path, original_flags, wake_at, created_at,
    note, notify, identity, identity_kind, move_state)
  VALUES (@pid, @accountId, @origin, (SELECT flags FROM mails WHERE pid = @pid), @wake_at, @now,
    @note, @notify, @identity, iif(@identity IS NULL, NULL, 'message-id'), @moveState)`

const CONFIRM = `
  UPDATE snoozed_mails SET move_state = 'confirmed', queued_move_action_id = NULL WHERE id = ? AND status = 'pending'`

/** Moves the mail into the Snoozed folder until `wake_at`; one that is snoozed already gets the new time. */
export function scheduleSnooze(request: SnoozeRequest): Promise<SnoozeResult> {
  return guarded('scheduleSnooze error:', () => schedule(request), { ok: false, reason: 'unknown' } as const)
}

async function schedule(request: SnoozeRequest): Promise<SnoozeResult> {
  const { wake_at, mailPid: pid } = request
  const now = Date.now()
  if (!(wake_at > now + MIN_LEAD_MS && wake_at <= now + MAX_LEAD_MS)) return refusal('invalid-wake-time')
  const named = readSnoozedMail(pid)
  if (!named) return refusal('mail-not-found')
  const accountId = named.mail_account_id || Number(request.mail_account_id)
  const snoozedPath = await ensureSnoozedMailbox(accountId)
  if (!snoozedPath) return refusal('mailbox-needs-connection')

  // Again: the mail may have moved while the folder was being created.
  const mail = readSnoozedMail(pid)
  if (!mail) return refusal('mail-not-found')
  const fromPath = mail.path || request.current_mailbox_path
  const isThereAlready = snoozedFolderPaths(accountId).includes(fromPath ?? '')
  const row = {
    pid,
    accountId,
    wake_at,
    now,
    snoozedPath,
    note: request.note || null,
    notify: Number(Boolean(request.notify ?? true)),
    identity: resolveMailIdentity(mail)?.value ?? null,
    origin: isThereAlready ? 'INBOX' : fromPath,
    moveState: isThereAlready ? 'confirmed' : 'initializing',
  }
  if (db.prepare(RESCHEDULE).run(row).changes > 0)
    return scheduled(mail, { to: snoozedPath, wake_at, rescheduled: true })

  // Before any server work, so that a crash during the move leaves something for the next start to repair.
  const snoozeId = Number(db.prepare(INSERT).run(row).lastInsertRowid)
  if (isThereAlready) return scheduled(mail, { to: snoozedPath, wake_at })

  const options = { snoozeId, mailUidValidity: mail.uid_validity }
  const move = await moveMessageToMailbox(
    pid,
    mail.uid,
    mail.message_id,
    accountId,
    snoozedPath,
    fromPath,
    true,
    options,
  )
  if (move.failureKind === 'moved-not-locatable') {
    if (db.prepare(CONFIRM).run(snoozeId).changes === 0) {
      console.error('[Snooze] moved to Snoozed, but the wake-up went with the mail row')
      return refusal('move-failed')
    }
    console.warn('[Snooze] moved to Snoozed, the row follows with the sync')
  } else if (!move.success) {
    deleteSnooze(snoozeId)
    return refusal('move-failed')
  }
  return {
    ...scheduled(mail, { to: snoozedPath, wake_at }),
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
  announceSnoozeChange()
  return { ok: true }
}

function refusal(reason: SnoozeRefusal): SnoozeResult {
  console.warn('scheduleSnooze error:', reason)
  return { ok: false, reason }
}
