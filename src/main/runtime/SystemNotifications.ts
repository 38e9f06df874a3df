import { createThreadWindow } from '#main/desktop/createThreadWindow.ts'
import { getMailForMailPid } from '#main/localCopy/mails/mailsByPid.ts'
import { refuseWhileLocked } from '#main/security/AppLockMain.ts'
import { notifications } from '#platform/notifications.ts'
import type { SystemNotification } from '#platform/types.ts'
import { isLeaving } from './exitState.ts'
import { resolveAssetPath } from './MainProcessHelper.ts'
import { revealMainWindow } from './mainWindowState.ts'

const MAX_HELD = 100
export const MAX_BODY_CHARS = 240

/** What a click on a notification opens. */
export type ClickTarget = 'main-window' | { mailPid: number; subject?: string | null }

type Label =
  | 'new-mail'
  | 'bounce'
  | 'snooze'
  | 'follow-up'
  | 'newsletter'
  | 'migration'
  | 'initial-sync'
  | 'notification-action'
  | 'outbox'

const held = new Set<SystemNotification>()

/**
 * The one way to show a system notification. The caller sees to it that the text tells nothing
 * while the app is locked. `label` names it in the log.
 */
export function showNotification(
  label: Label,
  opens: ClickTarget,
  options: Parameters<typeof notifications.create>[0],
): SystemNotification {
  const icon = process.platform === 'darwin' ? undefined : resolveAssetPath('pages', 'icon.svg')
  const notification = notifications.create({ icon, ...options })
  holdNotification(notification, label, opens)
  notification.show()
  return notification
}

/** A service may keep notifications forever; the oldest are withdrawn, so that they don't pile up here. */
function holdNotification(notification: SystemNotification, label: Label, opens: ClickTarget): void {
  held.add(notification)
  for (const oldest of held.values().take(Math.max(0, held.size - MAX_HELD))) {
    held.delete(oldest)
    oldest.close()
  }
  notification.on('click', () => {
    if (!held.delete(notification) || isLeaving()) return
    if (opens === 'main-window') revealMainWindow()
    else openMailFromNotification(opens)
  })
  notification.on('close', () => held.delete(notification))
  notification.on('failed', reason => {
    console.warn(`[${label}] notification failed:`, reason)
    held.delete(notification)
  })
}

function openMailFromNotification({ mailPid, subject }: Exclude<ClickTarget, string>): void {
  if (refuseWhileLocked()) return
  try {
    if (getMailForMailPid(mailPid)) createThreadWindow({ mailPid, subject })
    else revealMainWindow()
  } catch (error) {
    console.error('[notification] opening the mail failed:', error)
    revealMainWindow()
  }
}
