import { moveMessageToMailbox } from '#main/actions/move/singleMove.ts'
import { guarded } from '#main/foundation/failures.ts'
import { resolveMailIdentity } from '#main/identity/storedId.ts'
import { beginSnooze, endSnooze, settleMoveIn } from '#main/localCopy/mails/snoozeRows.ts'
import { retryAction } from '#main/queue/endings/retryAndDiscard.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'
import type { SnoozeRefusal, SnoozeRequest, SnoozeResult } from '../channels.ts'
import { announceSnoozeChange, readSnoozedMail, type SnoozedMail } from './SnoozeDAO.ts'
import { ensureSnoozedMailbox, snoozedFolderPaths } from './snoozedFolder.ts'

export const MIN_LEAD_MS = 5_000
const MAX_LEAD_MS = 20 * 365.25 * 24 * 60 * 60_000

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
  const isThere = snoozedFolderPaths(accountId).includes(fromPath ?? '')
  // Before any server work, so that a crash during the move leaves something for the next start to repair.
  const { id: snoozeId, known } = beginSnooze({
    pid,
    accountId,
    identity: resolveMailIdentity(mail)?.value ?? null,
    origin: isThere ? 'INBOX' : (fromPath ?? ''),
    isThere,
    wake_at,
    note: request.note || null,
    notify: Number(Boolean(request.notify ?? true)),
  })
  // Its move into the folder may have failed.
  if (known?.queued_move_action_id) retryAction(known.queued_move_action_id)
  if (known) return scheduled(mail, { to: snoozedPath, wake_at, rescheduled: true })
  if (isThere) return scheduled(mail, { to: snoozedPath, wake_at })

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
