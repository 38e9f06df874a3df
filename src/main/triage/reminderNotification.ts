import { isDoNotDisturbOn } from '#main/desktop/shared/doNotDisturb.ts'
import { guarded } from '#main/foundation/failures.ts'
import { type ClickTarget, showNotification } from '#main/runtime/SystemNotifications.ts'
import { notificationTextWhileLocked } from '#main/security/AppLockMain.ts'
import { notifications } from '#platform/notifications.ts'

interface ReminderText {
  title: string
  body: string
}

/** `notify` is the switch that the user set on the snooze or the follow-up. */
export function wantsNotification(notify: number): boolean {
  return notify === 1 && !isDoNotDisturbOn()
}

/** While the app is locked it shows `neutral`, which tells nothing of the mail. Never throws. */
export function showReminder(
  label: 'snooze' | 'follow-up',
  opens: ClickTarget,
  text: ReminderText,
  neutral: ReminderText,
): void {
  guarded(`[${label}] notification failed:`, () => {
    if (!notifications.isSupported()) return
    showNotification(label, opens, { ...notificationTextWhileLocked(text, neutral), silent: false })
  })
}
