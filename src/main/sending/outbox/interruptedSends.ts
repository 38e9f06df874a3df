import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { updateEventData } from '#main/threads/ThreadEventDAO.ts'
import { hasBccApart } from './acceptedBefore.ts'
import { clearAwayDelivered } from './deliveredMail.ts'
import { isSendSettledElsewhere, MAX_ATTEMPTS, type OutboxRow } from './OutboxDAO.ts'

/** A post-send job, or the mail in the Sent folder: either exists only after the server took it. Some providers file it themselves. */
const WAS_ACCEPTED = `
  SELECT 1 FROM pending_sent_copies WHERE mail_account_id = @accountId AND message_id = @messageId
  UNION ALL
  SELECT 1 FROM mails m JOIN mailboxes mb ON mb.id = m.mailbox_id
  WHERE m.message_id = @messageId AND m.mail_account_id = @accountId AND mb.special_use = 'sent' AND NOT @hasBccApart`

const SETTLE = `
  UPDATE outbox SET status = @status, last_error = @error, refused_json = ifnull(refused_json, '[]'), is_confirmed = 0
  WHERE id = @id`

/**
 * Settles the rows whose attempt never came to an end. Without a record of its acceptance
 * nobody can tell whether the server has the mail: it is tried again, and the attempt stays
 * charged, so that an app which keeps crashing cannot send one mail without bound.
 *
 * `includeEditing` is for the start of the app. The user took such a mail back, so it is
 * not sent but waits for them.
 */
export function resetInterruptedSends({ includeEditing = false } = {}): void {
  const rows = db
    .prepare<[number], OutboxRow>("SELECT * FROM outbox WHERE status = 'sending' OR ? AND status = 'editing'")
    .all(Number(includeEditing))
    .filter(({ id }) => !isSendSettledElsewhere(id))
  for (const row of rows) {
    if (wasAccepted(row)) {
      guarded('[Outbox] could not record the answer:', () =>
        updateEventData(row.rsvp_event_id, { queued: false, failed: false }),
      )
      clearAwayDelivered(row.id, row.draft_pid, row.refused_json ?? [])
    } else if (row.status === 'editing') settle(row, 'failed', row.last_error)
    else if (row.attempts >= MAX_ATTEMPTS) settle(row, 'failed', t('outboxPanel.error.interrupted'))
    else settle(row, 'pending', row.last_error)
  }
  if (rows.length > 0) console.log(`[Outbox] Settled ${rows.length} interrupted send(s)`)
}

function wasAccepted(row: OutboxRow): boolean {
  // The job and the copy in Sent are from when the others got it.
  if (row.named_json)
    return [row.to_addresses, row.cc_addresses, row.bcc_addresses].every(list => !list?.length)
  const accountId = row.mail_account_id
  const messageId = getSanitizedMessageId(row.message_id)
  const wanted = { accountId, messageId, hasBccApart: Number(hasBccApart(row)) }
  return db.prepare(WAS_ACCEPTED).get(wanted) !== undefined
}

function settle({ id }: OutboxRow, status: 'pending' | 'failed', error: string | null): void {
  db.prepare(SETTLE).run({ id, status, error })
}
