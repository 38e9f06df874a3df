/*
 * Holds toasts and undo offers that arrive before anything asks for them. Each take function first
 * ends its own subscription, then empties its array into the result, so nothing is handed over
 * twice.
 */
import type { DesktopEvents } from '#main/desktop/channels.ts'
import type { Toast } from '#main/runtime/channels.ts'

/** What the main process tells a window that cannot show it yet. */
const notices: Toast[] = []
const offers: Parameters<DesktopEvents['offer-undo']>[0][] = []
let stopCollecting = () => {}
let stopCollectingOffers = () => {}

export function collectNotices(): void {
  const { on } = window.channelAPI
  stopCollecting = on('show-toast', notice => void notices.push(notice))
  stopCollectingOffers = on('offer-undo', offer => void offers.push(offer))
}

export function takeEarlyNotices(): Toast[] {
  stopCollecting()
  return notices.splice(0)
}

export function takeEarlyOffers(): typeof offers {
  stopCollectingOffers()
  return offers.splice(0)
}
