import type { EventName, Events } from '#bridge/channels.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import type { AppWindow, Page } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'

const REFRESH_DEBOUNCE_MS = 2_000
const REFRESH_MAX_WAIT_MS = 5_000
const PROGRESS_THROTTLE_MS = 400

/** Stages that a large synchronisation reports in storms. */
const THROTTLED_SYNC_STAGES = [
  'mailbox-metadata-progress',
  'mailbox-body-progress',
  'mailbox-hydration-progress',
]

type RefreshPayload = Parameters<Events['refresh-all-mail-data-from-db']>[0]

/** Refresh requests that wait to go out as one. */
interface RefreshBurst {
  since: number
  timer: NodeJS.Timeout
  payload: RefreshPayload
}

let mainWindow: AppWindow | null = null
let burst: RefreshBurst | null = null
let lastProgressAt = 0
const broadcastListeners: ((channel: EventName) => void)[] = []

/**
 * Pushes an event to every window. Two channels that come in storms are thinned
 * out: the request to reload the mail data, which goes to the main window while
 * there is one, and the progress of a synchronisation.
 */
export function broadcast<C extends EventName>(channel: C, ...payload: Parameters<Events[C]>): void {
  for (const listener of broadcastListeners) listener(channel)
  if (channel === 'refresh-all-mail-data-from-db') {
    scheduleRefresh(payload[0] as RefreshPayload)
  } else if (channel !== 'imap-sync-progress' || isProgressDue(payload[0])) {
    // What a prepared window has to say would stand in it when it opens, days later.
    const receivers = channel === 'show-toast' ? pagesOf(windows.all()) : windowPages()
    for (const page of receivers) sendTo(page, channel, ...payload)
  }
}

/** For what the main process shows by itself, and must follow the same changes as the windows. */
export function onBroadcast(listener: (channel: EventName) => void): void {
  broadcastListeners.push(listener)
}

/** Leaves out the page that already shows the change. */
export function broadcastExcept<C extends EventName>(
  channel: C,
  payload: Parameters<Events[C]>[0],
  pageId?: number,
): void {
  for (const page of windowPages()) {
    if (page.id !== pageId) page.send(channel, payload)
  }
}

/** Pushes an event to one page. */
export function sendTo<C extends EventName>(page: Page, channel: C, ...payload: Parameters<Events[C]>): void {
  page.send(channel, ...payload)
}

export function setMainWindow(window: AppWindow | null): void {
  mainWindow = window
}

export function getMainWindow(): AppWindow | null {
  return mainWindow && !mainWindow.isDestroyed() ? mainWindow : null
}

/** Two seconds after the last request of a burst, five after its first at the latest. */
function scheduleRefresh(payload: RefreshPayload): void {
  const since = burst?.since ?? Date.now()
  if (burst) clearTimeout(burst.timer)
  const wait = Math.max(0, Math.min(REFRESH_DEBOUNCE_MS, REFRESH_MAX_WAIT_MS - wallAgeMs(since)))
  burst = { since, payload: mergeRefresh(burst?.payload, payload), timer: setTimeout(sendRefresh, wait) }
}

function mergeRefresh(pending: RefreshPayload, added: RefreshPayload): RefreshPayload {
  const merged = { ...pending, ...added }
  if (pending?.reloadMailList) merged.reloadMailList = true
  return Object.keys(merged).length > 0 ? merged : undefined
}

function sendRefresh(): void {
  const payload = burst?.payload
  burst = null
  const page = getMainWindow()?.page
  const receivers = page && !page.isDestroyed() ? [page] : windowPages()
  for (const receiver of receivers) sendTo(receiver, 'refresh-all-mail-data-from-db', payload)
}

function isProgressDue(payload: unknown): boolean {
  const { stage } = (payload ?? {}) as { stage?: unknown }
  if (!THROTTLED_SYNC_STAGES.includes(String(stage))) return true
  if (wallAgeMs(lastProgressAt) < PROGRESS_THROTTLE_MS) return false
  lastProgressAt = Date.now()
  return true
}

function windowPages(): Page[] {
  return pagesOf([...windows.all(), ...windows.prepared()])
}

function pagesOf(all: AppWindow[]): Page[] {
  return all.filter(window => !window.isDestroyed() && !window.page.isDestroyed()).map(({ page }) => page)
}
