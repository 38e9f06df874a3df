/** The "From " lines between the messages of an mbox file. */

const DAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat']
/**
 * The position is the zero-based month that Date.UTC takes and getUTCMonth returns, so the list
 * serves both reading and writing.
 */
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']
const UNKNOWN_SENDER = 'unknown@localhost'

/** "From ann@example.org Sun Oct  4 08:05:09 2026", with up to two zones before the year. */
const ASCTIME =
  /^From [^\r\n]+? [A-Za-z]{3} (?<month>[A-Za-z]{3}) +(?<day>\d\d?) (?<hour>\d\d?):(?<minute>\d\d)(?::(?<second>\d\d))?(?<zones>(?: [A-Za-z]{1,5}| [+-]\d{4}){0,2}) (?<year>\d{4})/
/** What earlier versions of this app wrote. */
const LEGACY =
  /^From \S+ [A-Za-z]{3} (?<day>\d\d) (?<month>[A-Za-z]{3}) (?<year>\d{4}) (?<hour>\d\d):(?<minute>\d\d):(?<second>\d\d) GMT/
const LOOSE = /^From \S+@\S+ .*\d:\d\d/

export const isDatedSeparator = (head: string): boolean => ASCTIME.test(head) || LEGACY.test(head)

/**
 * The loose pattern asks for little more than an address and a time, which a sentence can contain
 * as well, so it counts only after a blank line.
 */
export const isMboxSeparator = (head: string, afterBlankLine: boolean): boolean =>
  isDatedSeparator(head) || (afterBlankLine && LOOSE.test(head))

export function separatorDateOf(head: string): Date | undefined {
  const dated = (ASCTIME.exec(head) ?? LEGACY.exec(head))?.groups
  // Without a known pattern, the platform parses whatever follows the address. A bare "From "
  // leaves an empty text, hence an invalid date and undefined.
  const date = new Date(dated ? instantOf(dated) : head.replace(/^From \S*\s*/, '').trim())
  return Number.isNaN(date.getTime()) ? undefined : date
}

function instantOf({
  year,
  month,
  day,
  hour,
  minute,
  second = '0',
  zones = '',
}: Record<string, string | undefined>): number {
  const monthIndex = MONTHS.findIndex(name => name.toLowerCase() === month?.toLowerCase())
  if (monthIndex < 0) return Number.NaN
  const [, sign = '+', hours = '0', minutes = '0'] = /([+-])(\d\d)(\d\d)/.exec(zones) ?? []
  // The sign applies to both parts: "-0330" gives -180 - 30 = -210, so 08:05 becomes 11:35 UTC.
  // Date.UTC carries minutes beyond the hour. Zones given by letters count as UTC.
  const offsetMinutes = Number(sign + hours) * 60 + Number(sign + minutes)
  return Date.UTC(
    Number(year),
    monthIndex,
    Number(day),
    Number(hour),
    Number(minute) - offsetMinutes,
    Number(second),
  )
}

/** Without its line ending. */
export function mboxFromLine(sender: string | undefined, moment: Date | number | string | undefined): string {
  // A missing or invalid moment becomes the start of 1970, so the line always has a readable date.
  const date = new Date(new Date(moment ?? 0).getTime() || 0)
  const address = sender?.replace(/[<>\s]/g, '').replace(/[^!-~]/g, '_') || UNKNOWN_SENDER
  const time = date.toUTCString().split(' ')[4]
  return `From ${address} ${DAYS[date.getUTCDay()]} ${MONTHS[date.getUTCMonth()]} ${String(date.getUTCDate()).padStart(2)} ${time} ${date.getUTCFullYear()}`
}
