/*
 * Gives the page its calls for snoozing, follow-ups, pins, reactions and actions on a whole scope
 * of mails. All of them sit in one `emailAPI` and go straight to their channels, apart from
 * `unsnoozeNow`, which has a default. A scope action is started with `bulkScopeRun` and stopped
 * with `bulkScopeCancel`, and its progress arrives separately through `onBulkScopeProgress`.
 */
import type { Calls } from '../../calls.ts'

export function triageBridge({ request, subscription, allow }: Calls) {
  const unsnoozeNow = request('snooze:unsnooze-now')
  // The state changes of snoozes, follow-ups and pins have no listener method below, unlike the
  // two events at the end of `emailAPI`.
  allow('snooze-state-changed', 'follow-up-state-changed', 'followup-reminder-fired', 'pin-state-changed')

  return {
    emailAPI: {
      scheduleSnooze: request('snooze:schedule'),
      scheduleSnoozes: request('snooze:schedule-many'),
      cancelSnooze: request('snooze:cancel'),
      listSnoozes: request('snooze:list'),
      listSnoozesByThread: request('snooze:list-by-thread'),
      // The default applies only to a missing or undefined value: `unsnoozeNow(3)` sends 3 and
      // true, while `unsnoozeNow(3, null)` sends null on.
      unsnoozeNow: (id: number, markUnread: boolean | null = true) => unsnoozeNow(id, markUnread),
      unsnoozeMany: request('snooze:unsnooze-many'),
      listSnoozeOrphansByThread: request('snooze:orphans-by-thread'),
      wakeSnoozeOrphan: request('snooze:wake-orphan'),

      scheduleFollowUp: request('followup:schedule'),
      cancelFollowUp: request('followup:cancel'),
      dismissFollowUp: request('followup:dismiss'),
      rescheduleFollowUp: request('followup:reschedule'),
      listFollowUps: request('followup:list'),
      listPendingFollowUps: request('followup:list-pending'),
      countPendingFollowUps: request('followup:count-pending'),
      getFollowUpStatesForPids: request('followup:states-for-pids'),

      togglePin: request('pin:toggle'),
      setPin: request('pin:set'),
      bulkSetPin: request('pin:bulk-set'),

      getReactionsForMessageIds: request('get-reactions-for-message-ids'),

      bulkScopeCount: request('bulk-scope-action:count'),
      bulkScopeAccounts: request('bulk-scope-action:accounts'),
      bulkScopePidsInTrash: request('bulk-scope-action:pids-in-trash'),
      bulkScopeNewestPid: request('bulk-scope-action:newest-pid'),
      bulkScopeRun: request('bulk-scope-action:run'),
      bulkScopeCancel: request('bulk-scope-action:cancel'),
      onBulkScopeProgress: subscription('bulk-scope-action-progress'),
      onBlockedSenderMoveFinished: subscription('blocked-sender-move-finished'),
    },
  }
}
