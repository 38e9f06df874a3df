import { isDoNotDisturbOn } from '#main/desktop/shared/doNotDisturb.ts'
import { guarded } from '#main/foundation/failures.ts'
import { showNotification } from '#main/runtime/SystemNotifications.ts'
import { notificationTextWhileLocked } from '#main/security/AppLockMain.ts'
import { notifications } from '#platform/notifications.ts'

interface ReminderText {
  title: string
  body: string
}

/** What a click on it opens. */
export type ReminderTarget =
  'main-window' | { pid: number; mail_account_id: number; message_id: string | null; subject: string | null }

/** `notify` is the switch that the user set on the snooze or the follow-up. */
export function wantsNotification(notify: number): boolean {
  return notify === 1 && !isDoNotDisturbOn()
}

/** While the app is locked it shows `neutral`, which tells nothing of the mail. Never throws. */
export function showReminder(
  label: 'snooze' | 'follow-up',
  target: ReminderTarget,
  text: ReminderText,
  neutral: ReminderText,
): void {
  guarded(`[${label}] notification failed:`, () => {
    if (!notifications.isSupported()) return
    const opens =
      target === 'main-window'
        ? target
        : { ...target, accountId: target.mail_account_id, messageId: target.message_id }
    showNotification(label, opens, { ...notificationTextWhileLocked(text, neutral), silent: false })
  })
}
