import { formatLocaleDateTime } from '#main/foundation/format/localeFormats.ts'
import type { MessageKey } from '#main/i18n/mainI18n.ts'

const HOUR_MS = 60 * 60_000
const MORNING_HOUR = 9
const END_OF_WORK_HOUR = 17
const EVENING_HOURS = [17, 20, 22, 23]
const MONDAY = 1
const THURSDAY = 4

/** The named choices of the snooze menu, in its order, each with its local time. Without one it is not offered. */
const PRESETS = {
  today: {
    label: 'messageContextMenu.snoozeToday',
    at(now) {
      const time = timeOn(now, 0, Math.max(END_OF_WORK_HOUR, now.getHours() + 1))
      return time > now.getTime() ? time : time + HOUR_MS
    },
  },
  tonight: {
    label: 'messageContextMenu.snoozeTonight',
    at: now => EVENING_HOURS.map(hour => timeOn(now, 0, hour)).find(time => time > now.getTime()) ?? null,
  },
  tomorrow: {
    label: 'messageContextMenu.snoozeTomorrow',
    at: now => timeOn(now, 1, MORNING_HOUR),
  },
  this_week: {
    label: 'messageContextMenu.snoozeThisWeek',
    at: now => timeOn(now, daysUntil(THURSDAY, now), MORNING_HOUR),
  },
  next_week: {
    label: 'messageContextMenu.snoozeNextWeek',
    at: now => timeOn(now, daysUntil(MONDAY, now), MORNING_HOUR),
  },
} as const satisfies Record<string, { label: MessageKey; at: (now: Date) => number | null }>

export type SnoozePreset = keyof typeof PRESETS

/** Null for "tonight" after the last evening hour, and for anything that is no preset. */
export function computeSnoozePresetTimestamp(preset: string, now: Date | number = Date.now()): number | null {
  return Object.hasOwn(PRESETS, preset) ? PRESETS[preset as SnoozePreset].at(new Date(now)) : null
}

/** The presets worth a line in a menu: each time once, and "later this week" only while that is not in the next. */
export function offeredSnoozePresets(now = Date.now()) {
  const nextWeek = computeSnoozePresetTimestamp('next_week', now)!
  return (Object.keys(PRESETS) as SnoozePreset[])
    .flatMap(preset => {
      const at = computeSnoozePresetTimestamp(preset, now)
      const isOffered = at !== null && (preset !== 'this_week' || at < nextWeek)
      return isOffered ? { preset, label: PRESETS[preset].label, at } : []
    })
    .filter(({ at }, i, all) => all.findIndex(other => other.at === at) === i)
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

/** 1 to 7, so that on the weekday itself the next one is meant. */
function daysUntil(weekday: number, now: Date): number {
  return (weekday - now.getDay() + 7) % 7 || 7
}
