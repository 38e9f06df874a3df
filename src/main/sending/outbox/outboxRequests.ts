/*
 * Answers the requests about mails waiting in the outbox. Delete and edit take the same path: read
 * the row, stop its undo timer, then mark the row as being edited, which is refused once the mail
 * is being sent. Undo ends in the same reopening as edit, but a timer that still runs is its
 * precondition. Retry resets the row and starts a run of the outbox.
 */
import { takeBackReply } from '#main/calendar/replies/takeBackReply.ts'
import { revisionOfDraft } from '#main/compose/drafts/draftRows.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isDraftsSpecialUse } from '#main/foundation/flags/flagLists.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { updateEventData } from '#main/threads/ThreadEventDAO.ts'
import type { CalendarReplyPayload } from '../calendarReplies.ts'
import type { Done } from '../channels.ts'
import { cancelDelayedSendTimer, listDelayedSends } from './delayedSends.ts'
import {
  discardOutboxItem,
  getOutboxCounts,
  getOutboxItemForEdit,
  getOutboxItems,
  markOutboxRowEditing,
  resetOutboxItem,
} from './OutboxDAO.ts'
import { reopenOutboxItemInCompose } from './outboxEdit.ts'
import { allowRetryOf, processOutboxWhenFree } from './processOutbox.ts'

export const outboxRequests = {
  'outbox:list': () =>
    getOutboxItems().map(({ compose_body: _, text_id: __, is_confirmed: ___, ...item }) => ({
      ...item,
      keepsDraft: isDraftsSpecialUse(revisionOfDraft(item.draft_pid ?? 0)?.role),
    })),
  'outbox:count': getOutboxCounts,

  'outbox:retry': (_event, id) => {
    const row = getOutboxItemForEdit(id)
    if (row) allowRetryOf(row)
    resetOutboxItem(id)
    // Reverses the failed mark that announceFailure left on the event of a calendar answer.
    if (row?.rsvp_event_id) updateEventData(row.rsvp_event_id, { queued: true, failed: false })
    // Not awaited, so ok means that the retry was requested, not that the mail has left.
    void guarded('[Outbox] Retry processing failed:', processOutboxWhenFree)
    return { ok: true }
  },

  'outbox:delete': (_event, id) => {
    const row = getOutboxItemForEdit(id)
    if (!row) return { ok: false }
    endDelay(row.id)
    if (!markOutboxRowEditing(row.id)) return { ok: false }
    discardOutboxItem(row)
    // Still readable after the discard, since the row was fetched before it.
    const reply = row.ics_payload_json as CalendarReplyPayload | null
    if (reply)
      void guarded('[Outbox] the calendar could not follow:', () => takeBackReply(row.mail_account_id, reply))
    return { ok: true }
  },

  'outbox:edit': async (_event, id) => {
    const row = getOutboxItemForEdit(id)
    if (!row) return { ok: false, error: 'not_found' }
    endDelay(row.id)
    return (await reopenOutboxItemInCompose(row)) ? { ok: true } : { ok: false, error: 'sending' }
  },

  'list-delayed-sends': () => listDelayedSends(),

  'cancel-delayed-send': (_event, sendId) =>
    guarded<Done, Done>('[Outbox] cancel-delayed-send failed:', () => undoSend(Number(sendId)), {
      ok: false,
      error: 'cancel_failed',
    }),
} satisfies Handlers

function endDelay(id: number): void {
  // Silent for a mail without a running timer, such as one that waits after a failed attempt.
  if (cancelDelayedSendTimer(id)) broadcast('delayed-send-cancelled', { id: String(id) })
}

async function undoSend(id: number): Promise<Done> {
  // A timer that fires removes its own entry first. For "42" after that, the cancel returns false,
  // no row is read and the undo is refused.
  const row = cancelDelayedSendTimer(id) && getOutboxItemForEdit(id)
  if (!row || !(await reopenOutboxItemInCompose(row)))
    return { ok: false, error: 'Send not found or already completed' }
  broadcast('delayed-send-cancelled', { id: String(id) })
  return { ok: true }
}
