import { lstatSync } from 'node:fs'

/** Replaced with every change of the time zone. Windows has none. */
const ZONE_FILE = '/etc/localtime'

const stampOfZone = () => lstatSync(ZONE_FILE, { throwIfNoEntry: false })?.ctimeMs ?? Number.NaN

let known = stampOfZone()

/** Node.js asks the system for its time zone only once, and a laptop travels while the app runs. */
export function followSystemTimeZone(): void {
  const present = stampOfZone()
  if (process.env.TZ !== undefined || present === known) return
  known = present
  // To remove the variable, even where there is none, has Node.js ask again.
  delete process.env.TZ
}
