/*
 * Maps the request names for snoozes, follow-ups, pins and reactions to the functions that do the
 * work, and merges in the bulk requests. Handlers drop the event and pass their arguments on; the
 * few wrapped in guarded answer false when the work throws. Lifting a snooze has two routes: the
 * unsnooze requests go through wakeUp.ts, which moves the mail back and announces the change
 * itself, while a cancel is handled right here.
 */
import { bulkRequests } from '#main/actions/bulk/bulkRequests.ts'
import { guarded } from '#main/foundation/failures.ts'
import { endSnooze } from '#main/localCopy/mails/snoozeRows.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import type { TriageRequests } from './channels.ts'
import {
  cancelFollowUp,
  countOpenFollowUps,
  dismissFollowUp,
  followUpStatesForPids,
  listFollowUps,
  listOpenFollowUps,
  rescheduleFollowUp,
  scheduleFollowUp,
} from './followUps/FollowUpDAO.ts'
import { bulkSetPin, setPinForMail, togglePin } from './PinDAO.ts'
import { getReactionsForMessageIds } from './reactions.ts'
import {
  announceSnoozeChange,
  listSnoozeOrphansByThread,
  listSnoozes,
  listSnoozesByThread,
} from './snooze/SnoozeDAO.ts'
import { scheduleSnooze, scheduleSnoozes } from './snooze/scheduleSnooze.ts'
import { unsnoozeMany, unsnoozeNow, wakeOrphanedSnoozedMail } from './snooze/wakeUp.ts'

/**
 * The default for markUnread covers only a missing argument: undefined becomes true, but null
 * becomes false, and wakeUp.ts then treats the call as an undo, so a mail from All Mail returns
 * there instead of to INBOX. bulkRequests is spread last, so a key it shares with this table would
 * win.
 */
export const triageSubsystem: Subsystem<TriageRequests> = {
  requests: {
    'snooze:schedule': (_event, request) => scheduleSnooze(request),
    'snooze:schedule-many': (_event, request) => scheduleSnoozes(request),
    'snooze:cancel': (_event, id) => {
      // Starts no move and sets no unread mark, unlike unsnooze-now.
      const isEnded = endSnooze(id)
      // Without an ended snooze nothing has changed, so nothing is announced.
      if (isEnded) announceSnoozeChange()
      return isEnded
    },
    'snooze:list': (_event, pid) => listSnoozes(pid),
    'snooze:list-by-thread': (_event, threadId) => listSnoozesByThread(threadId),
    'snooze:unsnooze-now': (_event, id, markUnread = true) => unsnoozeNow(id, Boolean(markUnread)),
    'snooze:unsnooze-many': (_event, ids, markUnread = true) => unsnoozeMany(ids, Boolean(markUnread)),
    'snooze:orphans-by-thread': (_event, threadId) => listSnoozeOrphansByThread(threadId),
    'snooze:wake-orphan': (_event, pid) =>
      guarded('wakeOrphanedSnoozedMail error:', () => wakeOrphanedSnoozedMail(pid), false),

    'followup:schedule': (_event, request) =>
      guarded('scheduleFollowUp error:', () => scheduleFollowUp(request), false),
    'followup:cancel': (_event, id) => cancelFollowUp(id),
    'followup:dismiss': (_event, id) => dismissFollowUp(id),
    'followup:reschedule': (_event, id, remindAt) =>
      guarded('rescheduleFollowUp error:', () => rescheduleFollowUp(id, remindAt), false),
    'followup:list': (_event, pid) => listFollowUps(pid),
    'followup:list-pending': () => listOpenFollowUps(),
    'followup:count-pending': () => countOpenFollowUps(),
    'followup:states-for-pids': (_event, pids) => followUpStatesForPids(pids),

    'pin:toggle': (_event, pid) => togglePin(pid),
    'pin:set': (_event, pid, pinned) => setPinForMail(pid, pinned),
    'pin:bulk-set': (_event, pids, pinned) => bulkSetPin(pids, pinned),

    'get-reactions-for-message-ids': (_event, messageIds, excluded) =>
      getReactionsForMessageIds(messageIds, excluded),
    ...bulkRequests,
  },
}
