/*
 * Keeps the app icon's badge equal to the total of unread mails and flashes the main window on
 * request. Events that may change the count lead to a delayed refresh, which counts, sets the
 * badge and tells the pages if the number is new. Pages can also ask for a refresh directly, so
 * two may overlap.
 */
import type { EventName } from '#bridge/channels.ts'
import { guarded } from '#main/foundation/failures.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast, getMainWindow, onBroadcast } from '#main/runtime/windowEvents.ts'
import { app } from '#platform/app.ts'
import { dockSettings } from '../settings.ts'
import { getTotalUnreadCount } from './badgeCount.ts'

const SETTLE_MS = 250
const MAX_WAIT_MS = 1_000
const FLASH_ONCE_MS = 3_000

const STALE_ON: ReadonlySet<EventName> = new Set([
  'refresh-all-mail-data-from-db',
  'mailbox-counters-updated',
  'mail-seen-updated',
  'mail-moved',
  'mail-deleted',
  'special-folders-emptied',
  'imap-sync-done',
  'app-settings-updated',
] as const)

/**
 * No real count is -1, so the first refresh is broadcast even when it finds 0.
 */
let lastCount = -1
let lastRefresh = 0
let waiting: { since: number; timer: NodeJS.Timeout } | null = null

export const badgeRequests = {
  'badge:refresh': refreshUnreadBadge,
  'badge:count': getTotalUnreadCount,
} satisfies Handlers

/** Shows the badge and keeps it right from now on. */
export function followUnreadCount(): void {
  onBroadcast(channel => STALE_ON.has(channel) && scheduleUnreadBadgeRefresh())
  scheduleUnreadBadgeRefresh()
}

async function refreshUnreadBadge(): Promise<number> {
  const refresh = ++lastRefresh
  const count = readSetting(dockSettings.showBadge) ? await getTotalUnreadCount() : 0
  // Counting takes time, and a newer refresh may have begun meanwhile. The older one then leaves
  // the badge alone and only returns its number.
  if (refresh !== lastRefresh || isLeaving()) return count
  app.setBadgeCount(count)
  if (count !== lastCount) broadcast('badge:count-changed', count)
  lastCount = count
  return count
}

/** A job over many mails tells of each one; the count is taken once for all. */
function scheduleUnreadBadgeRefresh(): void {
  // Keeps the time of the first event in a burst, as MAX_WAIT_MS is measured from there.
  const since = waiting?.since ?? performance.now()
  clearTimeout(waiting?.timer)
  const refresh = () => {
    // Cleared before counting, so an event during the count schedules another refresh.
    waiting = null
    if (!isLeaving())
      void guarded('[badge] the number stays, as it could not be counted:', refreshUnreadBadge)
  }
  // Each event restarts the 250 ms, but never past one second after the first: an event at 900 ms
  // waits only 100.
  const wait = Math.max(0, Math.min(SETTLE_MS, since + MAX_WAIT_MS - performance.now()))
  waiting = { since, timer: setTimeout(refresh, wait).unref() }
}

/** Draws the eye to the main window in the dock or taskbar, until it gets the focus at the latest. */
export function bounceAppIcon(): void {
  const intensity = readSetting(dockSettings.bounceIntensity)
  if (process.platform === 'linux' || !readSetting(dockSettings.bounceOnNewMail) || intensity === 'off')
    return
  const window = getMainWindow()
  if (!window || window.isFocused()) return
  window.flashFrame(true)
  // The window is looked up again, as it may have closed within the three seconds.
  if (intensity !== 'untilFocus') setTimeout(() => getMainWindow()?.flashFrame(false), FLASH_ONCE_MS).unref()
}
