import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { MAX_BODY_CHARS, showNotification } from '#main/runtime/SystemNotifications.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { notificationTextWhileLocked } from '#main/security/AppLockMain.ts'
import { updateEventData } from '#main/threads/ThreadEventDAO.ts'
import { windows } from '#platform/windows.ts'
import type { RejectedRecipient } from '../channels.ts'
import { suggestFollowUp } from '../followUpSuggestion.ts'
import { sendingPausedToastKey, unsentToastKey } from '../shared/noticeKeys.ts'
import { areRefusedForGood, describeRejectedRecipients } from '../shared/rejectedRecipients.ts'
import { getOutboxCounts, type OutboxRow } from './OutboxDAO.ts'

/** As long as the notice of one stays. */
const IN_A_ROW_MS = 5_000
/** So many that have waited, and leave one after the other, are told of in one notice. */
const MANY = 3
let lastSent = { at: Number.NEGATIVE_INFINITY, count: 0 }

export function announceDelivery(
  row: OutboxRow,
  messageId: string,
  rejected: RejectedRecipient[] = [],
): void {
  const subject = subjectOf(row)
  const inARow = rejected.length > 0 ? 0 : countInARow()
  broadcast('delayed-send-completed', { id: String(row.id), status: 'sent' })
  if (rejected.length > 0) {
    broadcast('show-toast', {
      type: 'warning',
      title: t('compose.send_.partialTitle'),
      message: t('outboxPanel.toast.partialMessage', {
        subject,
        list: describeRejectedRecipients(rejected, t),
      }),
      key: unsentToastKey(row.id),
      timeoutMs: 0,
    })
    notifyOfRefused(row.subject, rejected)
  }
  // The first ones may be awaited already, and a new reminder would end that.
  if (!row.named_json && inARow < MANY) {
    const mail = {
      mail_account_id: row.mail_account_id,
      subject: row.subject ?? '',
      to: row.to_addresses,
      cc: row.cc_addresses ?? [],
      bcc: row.bcc_addresses ?? [],
    }
    suggestFollowUp(mail, messageId, rejected)
  }
  // Behind the offer, which takes its place: the other way round, a screen reader would read out both.
  if (rejected.length === 0) tellOfSent(subject, inARow)
}

function countInARow(): number {
  const isNext = performance.now() - lastSent.at < IN_A_ROW_MS
  lastSent = { at: performance.now(), count: isNext ? lastSent.count + 1 : 1 }
  return lastSent.count
}

function tellOfSent(subject: string, count: number): void {
  broadcast(
    'show-toast',
    count >= MANY
      ? {
          type: 'success',
          title: t('outboxPanel.title'),
          message: t('outboxPanel.toast.manySent', { count }),
          key: 'sent-mails',
          replaces: true,
        }
      : {
          type: 'success',
          title: t('compose.send_.sentTitle'),
          message: t('outboxPanel.toast.sentMessage', { subject }),
        },
  )
}

/** The outbox will try again, but the user may have to change something. The main window tells it by itself. */
export function announceRefusal(row: OutboxRow, error: string): void {
  notifyDesktop(t('outboxPanel.toast.sendFailedTitle'), refusalText(row, error))
}

/** It leaves by itself later. The main window tells that by itself, too. */
export function announceWait(row: OutboxRow, error: string): void {
  const subject = subjectOf(row)
  notifyDesktop(t('compose.window.queuedTitle'), t('outboxPanel.toast.waitsMessage', { subject, error }))
}

/** At a quit: what has not left by now waits for the next start, and until then nobody else tells of it. */
export function announceWaitingAtQuit(): void {
  // A quit may come before it is open.
  if (!db?.open) return
  const { pending: count } = getOutboxCounts()
  if (count === 0) return
  const title = t(`outboxPanel.atQuit.${count === 1 ? 'one' : 'many'}`, { count })
  const body = t('outboxPanel.atQuit.text')
  showNotification('outbox', 'main-window', { title, body, outlivesApp: true })
}

/** Says nothing of recipients who may still get the mail. */
export function notifyOfRefused(subject: string | null, refused: readonly RejectedRecipient[]): void {
  if (!areRefusedForGood(refused)) return
  const list = describeRejectedRecipients(refused, t)
  notifyDesktop(
    t('compose.send_.partialTitle'),
    t('outboxPanel.toast.partialMessage', { subject: subjectOf({ subject }), list }),
  )
}

export function announceFailure(row: OutboxRow, error: string): void {
  const title = t('outboxPanel.toast.sendFailedTitle')
  tellOfTrouble(unsentToastKey(row.id), title, refusalText(row, error))
  broadcast('delayed-send-completed', { id: String(row.id), status: 'failed' })
  const eventId = row.rsvp_event_id
  if (!eventId) return
  guarded('[Outbox] RSVP event correction failed:', () => {
    updateEventData(eventId, { queued: false, failed: true })
    broadcast('refresh-all-mail-data-from-db')
  })
}

export function announcePause(accountId: number, message: string): void {
  tellOfTrouble(sendingPausedToastKey(accountId), t('outboxPanel.toast.smtpPausedTitle'), message)
}

/** The notice stays until it is closed or the trouble is over. */
function tellOfTrouble(key: string, title: string, message: string): void {
  broadcast('show-toast', { type: 'error', title, message, key, timeoutMs: 0 })
  notifyDesktop(title, message)
}

/** For a user who is looking elsewhere. */
function notifyDesktop(title: string, message: string): void {
  guarded('[Outbox] notification failed:', () => {
    if (windows.all().some(window => window.isFocused())) return
    const text = notificationTextWhileLocked({ title, body: message.slice(0, MAX_BODY_CHARS) }, { title })
    showNotification('outbox', 'main-window', { ...text, silent: false })
  })
}

const refusalText = (row: OutboxRow, error: string): string =>
  t('outboxPanel.toast.sendFailedMessage', { subject: subjectOf(row), error })

function subjectOf(row: Pick<OutboxRow, 'subject'>): string {
  return row.subject || t('outboxPanel.noSubject')
}
