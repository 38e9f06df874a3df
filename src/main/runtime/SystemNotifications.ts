import { notifications } from '#platform/notifications.ts'
import type { SystemNotification } from '#platform/types.ts'
import { resolveAssetPath } from './developmentRun.ts'
import { isLeaving } from './exitState.ts'
import { revealMainWindow } from './mainWindowState.ts'

const MAX_HELD = 100
export const MAX_BODY_CHARS = 240

/** What a click on a notification opens. */
type ClickTarget = 'main-window' | ClickedMail
/** As it was when it was announced; the click may come hours later. */
export interface ClickedMail {
  pid: number
  accountId: number
  messageId: string | null
  subject: string | null
}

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
  | 'rule'
  | 'saved-file'

const held = new Set<SystemNotification>()
let openMail: (mail: ClickedMail) => void = revealMainWindow

export function provideClickedMailOpener(open: (mail: ClickedMail) => void): void {
  openMail = open
}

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
    else openMail(opens)
  })
  notification.on('close', () => held.delete(notification))
  notification.on('failed', reason => {
    console.warn(`[${label}] notification failed:`, reason)
    held.delete(notification)
  })
}
