import { lstatSync } from 'node:fs'

/** Replaced with every change of the time zone. Windows has none. */
const ZONE_FILE = '/etc/localtime'

const stampOfZone = () => lstatSync(ZONE_FILE, { throwIfNoEntry: false })?.ctimeMs ?? Number.NaN

const presentZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone

let known = stampOfZone()

/** Node.js asks the system for its time zone only once, and a laptop travels while the app runs. Returns a new one. */
export function followSystemTimeZone(): string | null {
  const present = stampOfZone()
  if (process.env.TZ !== undefined || present === known) return null
  known = present
  const before = presentZone()
  // To remove the variable, even where there is none, has Node.js ask again.
  delete process.env.TZ
  return presentZone() === before ? null : presentZone()
}
