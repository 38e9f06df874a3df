import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'

const MAX_AHEAD_MS = 86_400_000
/** Old programs name the zone by letters, of which the platform knows only the American ones and GMT. */
const ZONE_NAME = /(?<=:\d\d )[a-z]+(?: dst)?$/i
const OFFSETS: [names: RegExp, offset: string][] = [
  [/^(?:BST|WEST|CET|MET|MEZ)$/i, '+0100'],
  [/^(?:CEST|MEST|MESZ|MET DST|EET)$/i, '+0200'],
  [/^(?:EEST|MSK)$/i, '+0300'],
  [/^(?:HKT|SGT)$/i, '+0800'],
  [/^(?:JST|KST)$/i, '+0900'],
]

/**
 * The first of the dates under which a mail can be filed: its own, that of its file, and when it was received. One from
 * the future would stay on top of every list.
 */
export function importedMailDate(
  { date, headers }: Pick<ParsedMessage, 'date' | 'headers'>,
  fallbackDate?: Date,
): Date | undefined {
  const headerOf = (name: string) => headers.find(({ key }) => key === name)?.value ?? ''
  const receivedAt = headerOf('received').split(';').slice(1).at(-1)
  const dates = [date ?? dateWithNamedZone(headerOf('date')), fallbackDate, dateWithNamedZone(receivedAt)]
  return dates.find(one => one && one.getTime() > 0 && one.getTime() <= Date.now() + MAX_AHEAD_MS)
}

function dateWithNamedZone(text = ''): Date {
  const date = new Date(text)
  if (!Number.isNaN(date.getTime())) return date
  const offsetOf = (zone: string) => OFFSETS.find(([names]) => names.test(zone))?.[1] ?? '+0000'
  return new Date(text.trim().replace(ZONE_NAME, offsetOf))
}
