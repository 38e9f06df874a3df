import { onScopeDispose, type ShallowRef, shallowRef } from 'vue'
import { currentZone } from '#main/foundation/format/localeFormats.ts'

const CHECK_MS = 60_000
const dayAndZone = () => `${new Date().toDateString()} ${currentZone()}`

const today = shallowRef(new Date())
let shown = dayAndZone()

/**
 * Changes at midnight, and when the computer gets another time zone: what names days is to be read again then. Watched
 * only while somebody uses it.
 */
export function useToday(): Readonly<ShallowRef<Date>> {
  follow()
  const check = setInterval(follow, CHECK_MS)
  onScopeDispose(() => clearInterval(check))
  return today
}

function follow(): void {
  if (dayAndZone() === shown) return
  shown = dayAndZone()
  today.value = new Date()
}

/** The time now. What is worked out from it is worked out again when `useToday` changes. */
export const followedNow = (): Date => today.value && new Date()
