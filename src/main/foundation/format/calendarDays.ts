interface DayBounds {
  /** First millisecond of the day. */
  start: number
  /** Last millisecond of the day. */
  end: number
}

/**
 * The bounds of the local calendar day that a strict "YYYY-MM-DD" names; null
 * for anything else, the 31st of February included. Days that a daylight-saving
 * change shortens or lengthens get their true length.
 */
export function parseLocalDayBounds(value: unknown): DayBounds | null {
  const match = /^(\d{4})-(\d{2})-(\d{2})$/.exec(String(value ?? '').trim())
  if (!match) return null
  const [year, month, day] = [Number(match[1]), Number(match[2]), Number(match[3])]
  const calendar = new Date(0)
  calendar.setUTCFullYear(year, month - 1, day)
  if (calendar.getUTCMonth() !== month - 1 || calendar.getUTCDate() !== day) return null
  return { start: startOfLocalDay(year, month, day), end: startOfLocalDay(year, month, day + 1) - 1 }
}

/**
 * A date that a user typed, as strict "YYYY-MM-DD"; null when it names no real
 * day. Understands that form, "D.M.YYYY" and "YYYY/M/D".
 */
export function normalizeDateInput(value: unknown): string | null {
  const text = String(value ?? '').trim()
  if (parseLocalDayBounds(text)) return text
  const german = /^(\d{1,2})\.(\d{1,2})\.(\d{4})$/.exec(text)
  const slashed = /^(\d{4})\/(\d{1,2})\/(\d{1,2})$/.exec(text)
  const parts = german ? [german[3], german[2], german[1]] : slashed?.slice(1)
  if (!parts) return null
  const strict = parts.map(part => (part ?? '').padStart(2, '0')).join('-')
  return parseLocalDayBounds(strict) ? strict : null
}

/** The first and the last day of a month or year, typed as "2014", "2014-6", "2014/6" or "6.2014"; null for any other text. */
export function parsePeriod(value: string): { first: string; last: string } | null {
  const [, year, month] =
    /^(\d{4})(?:[-/](\d{1,2}))?$/.exec(value.trim().replace(/^(\d{1,2})\.(\d{4})$/, '$2-$1')) ?? []
  const [from, to] = month ? [month, month] : ['1', '12']
  const lastDay = new Date(Date.UTC(2000 + (Number(year) % 400), Number(to), 0)).getUTCDate()
  const [first, last] = [`${from}-01`, `${to}-${lastDay}`].map(day => `${year}-${day!.padStart(5, '0')}`)
  return parseLocalDayBounds(first) ? { first: first!, last: last! } : null
}

function startOfLocalDay(year: number, month: number, day: number): number {
  const date = new Date(2000, 0, 1)
  date.setFullYear(year, month - 1, day)
  return date.getTime()
}
