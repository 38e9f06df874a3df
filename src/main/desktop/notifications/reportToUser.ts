import { guarded } from '#main/foundation/failures.ts'
import type { Toast } from '#main/runtime/channels.ts'
import { MAX_BODY_CHARS, showNotification } from '#main/runtime/SystemNotifications.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { notificationTextWhileLocked } from '#main/security/AppLockMain.ts'

/** Whoever pressed a notification's button may not be looking at a window, so it is told both ways. */
export function reportToUser(
  type: Toast['type'],
  title: string,
  message: string,
  stays = type === 'warning',
): void {
  broadcast('show-toast', { type, title, message, ...(stays && { timeoutMs: 0 }) })
  guarded('[notification-action] failed to show notification:', () => {
    const text = notificationTextWhileLocked({ title, body: message.slice(0, MAX_BODY_CHARS) }, { title })
    showNotification('notification-action', 'main-window', { ...text, silent: true })
  })
}
