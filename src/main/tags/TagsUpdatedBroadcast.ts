import { broadcast } from '#main/runtime/windowEvents.ts'

const ANNOUNCE_DELAY_MS = 750

let isScheduled = false

/** For callers that change many tags in a row: the windows hear of it once, shortly after the first call. */
export function announceTagsUpdated(): void {
  if (isScheduled) return
  isScheduled = true
  setTimeout(() => {
    isScheduled = false
    broadcast('mail-tags-updated')
    broadcast('refresh-all-mail-data-from-db')
  }, ANNOUNCE_DELAY_MS).unref()
}
