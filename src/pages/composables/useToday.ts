import { onScopeDispose, type ShallowRef, shallowRef } from 'vue'
import { currentZone } from '#main/foundation/format/localeFormats.ts'

const CHECK_MS = 60_000
const dayAndZone = () => `${new Date().toDateString()} ${currentZone()}`

/** Changes at midnight, and when the computer gets another time zone: what names days is to be read again then. */
export function useToday(): Readonly<ShallowRef<Date>> {
  const today = shallowRef(new Date())
  let shown = dayAndZone()
  const check = setInterval(() => {
    if (dayAndZone() === shown) return
    shown = dayAndZone()
    today.value = new Date()
  }, CHECK_MS)
  onScopeDispose(() => clearInterval(check))
  return today
}
