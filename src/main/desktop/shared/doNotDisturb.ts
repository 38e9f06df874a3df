import { readSetting } from '#main/foundation/settings.ts'
import { deadlinePassed } from '#main/foundation/wallClock.ts'
import { desktopSettings } from '../settings.ts'

/** Twice the longest time that the user can choose: an end beyond it was set while the clock was ahead. */
const TOO_LONG_A_QUIET_MS = 48 * 60 * 60_000

/** Its end counts from that moment on: after a sleep, mail may come in before a job has switched the setting off. */
export function isDoNotDisturbOn(): boolean {
  const endTime = Number(readSetting(desktopSettings.dndEndTime) || 0)
  const isOver = endTime !== 0 && deadlinePassed(endTime, TOO_LONG_A_QUIET_MS)
  return readSetting(desktopSettings.dndEnabled) && !isOver
}
