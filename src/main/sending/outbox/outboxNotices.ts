import { guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { updateEventData } from '#main/threads/ThreadEventDAO.ts'
import type { RejectedRecipient } from '../channels.ts'
import { suggestFollowUp } from '../followUpSuggestion.ts'
import { describeRejectedRecipients } from '../shared/rejectedRecipients.ts'
import type { OutboxRow } from './OutboxDAO.ts'

export function announceDelivery(
  row: OutboxRow,
  messageId: string,
  rejected: RejectedRecipient[] = [],
): void {
  const subject = subjectOf(row)
  broadcast('delayed-send-completed', { id: String(row.id), status: 'sent' })
  if (rejected.length > 0) {
    broadcast('show-toast', {
      type: 'warning',
      title: t('compose.send_.partialTitle'),
      message: t('outboxPanel.toast.partialMessage', {
        subject,
        list: describeRejectedRecipients(rejected, t),
      }),
      timeoutMs: 0,
    })
  } else {
    broadcast('show-toast', {
      type: 'success',
      title: t('compose.send_.sentTitle'),
      message: t('outboxPanel.toast.sentMessage', { subject }),
    })
  }
  const mail = {
    mail_account_id: row.mail_account_id,
    subject: row.subject ?? '',
    to: row.to_addresses,
    cc: row.cc_addresses ?? [],
    bcc: row.bcc_addresses ?? [],
  }
  suggestFollowUp(mail, messageId, rejected)
}

export function announceFailure(row: OutboxRow, error: string): void {
  broadcast('show-toast', {
    type: 'error',
    title: t('outboxPanel.toast.sendFailedTitle'),
    message: t('outboxPanel.toast.sendFailedMessage', { subject: subjectOf(row), error }),
  })
  broadcast('delayed-send-completed', { id: String(row.id), status: 'failed' })
  const eventId = row.rsvp_event_id
  if (!eventId) return
  guarded('[Outbox] RSVP event correction failed:', () => {
    updateEventData(eventId, { queued: false, failed: true })
    broadcast('refresh-all-mail-data-from-db')
  })
}

export function announcePause(message: string): void {
  broadcast('show-toast', { type: 'error', title: t('outboxPanel.toast.smtpPausedTitle'), message })
}

function subjectOf(row: OutboxRow): string {
  return row.subject || t('outboxPanel.noSubject')
}
