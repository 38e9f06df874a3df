import { formatLocaleDateTime } from '#main/foundation/format/localeFormats.ts'

/** The named choices of the snooze menu, in its order. All times are local. */
const SNOOZE_PRESETS = ['today', 'tonight', 'tomorrow', 'this_week', 'next_week'] as const
export type SnoozePreset = (typeof SNOOZE_PRESETS)[number]

export const PRESET_LABELS = {
  today: 'messageContextMenu.snoozeToday',
  tonight: 'messageContextMenu.snoozeTonight',
  tomorrow: 'messageContextMenu.snoozeTomorrow',
  this_week: 'messageContextMenu.snoozeThisWeek',
  next_week: 'messageContextMenu.snoozeNextWeek',
} as const satisfies Record<SnoozePreset, string>

const HOUR_MS = 60 * 60_000
const MORNING_HOUR = 9
const END_OF_WORK_HOUR = 17
const EVENING_HOURS = [17, 20, 22, 23]
const MONDAY = 1
const THURSDAY = 4

/** Null for "tonight" after the last evening hour, and for anything that is no preset. */
export function computeSnoozePresetTimestamp(preset: string, now: Date | number = Date.now()): number | null {
  const date = new Date(now)
  const daysUntil = (weekday: number) => (weekday - date.getDay() + 7) % 7 || 7
  switch (preset) {
    case 'today': {
      const time = timeOn(date, 0, Math.max(END_OF_WORK_HOUR, date.getHours() + 1))
      return time > date.getTime() ? time : time + HOUR_MS
    }
    case 'tonight':
      return EVENING_HOURS.map(hour => timeOn(date, 0, hour)).find(time => time > date.getTime()) ?? null
    case 'tomorrow':
      return timeOn(date, 1, MORNING_HOUR)
    case 'this_week':
      return timeOn(date, daysUntil(THURSDAY), MORNING_HOUR)
    case 'next_week':
      return timeOn(date, daysUntil(MONDAY), MORNING_HOUR)
    default:
      return null
  }
}

/** The presets worth a line in a menu: each time once, and "later this week" only while it comes before "next week". */
export function offeredSnoozePresets(now = Date.now()): { preset: SnoozePreset; at: number }[] {
  const nextWeek = computeSnoozePresetTimestamp('next_week', now)!
  return SNOOZE_PRESETS.flatMap(preset => {
    const at = computeSnoozePresetTimestamp(preset, now)
    return at === null || at > nextWeek ? [] : { preset, at }
  }).filter(({ at }, i, all) => all.findIndex(other => other.at === at) === i)
}

/** The time alone for today, with weekday and date otherwise. */
export function formatSnoozePreview(wakeAt: number, locale: string): string {
  const isToday = new Date(wakeAt).toDateString() === new Date().toDateString()
  const day = isToday ? {} : ({ weekday: 'short', month: 'short', day: 'numeric' } as const)
  return formatLocaleDateTime(wakeAt, locale, { ...day, hour: '2-digit', minute: '2-digit' })
}

/** Days are added on the calendar, so a change of daylight-saving time does not shift the hour. */
function timeOn(date: Date, daysAhead: number, hour: number): number {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + daysAhead, hour).getTime()
}
