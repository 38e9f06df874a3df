import { escapeText, utcStamp, writeLines } from '#main/calendar/shared/icsLines.ts'
import { type MapiPropertyMap, type MapiValue, namedKey, textProperty } from './mapiProperties.ts'

// An invitation inside a winmail.dat exists only as MAPI properties; the calendar features read iCalendar.
// A series becomes its first occurrence: a wrong rule would put it at wrong times, a missing one shows it once.

const PROPERTY = {
  globalObjectId: namedKey(0x0003),
  cleanGlobalObjectId: namedKey(0x0023),
  subject: 0x0037,
  organizerName: 0x0042,
  startDate: 0x0060,
  endDate: 0x0061,
  organizerEmail: 0x0065,
  body: 0x1000,
  location: namedKey(0x8208),
  startWhole: namedKey(0x820d),
  endWhole: namedKey(0x820e),
  sequence: namedKey(0x8201),
  lastChange: namedKey(0x001a),
  isAllDay: namedKey(0x8215),
  replacedTime: namedKey(0x8228),
}

/** As a property, and as an attribute of the container. */
const MEETING_CLASS = /^ipm\.(?:schedule\.meeting|microsoft schedule\.mtg)/i

/** How a GlobalObjectId (MS-OXOCAL) begins; the date follows if it names one date of a series. */
const OBJECT_ID_START = '040000008200E00074C5B7101A82E008'
const OBJECT_ID_DATE = 16
/** The data begins here, behind its length. */
const OBJECT_ID_DATA = 40
const FOREIGN_UID_MARKER = 'vCal-Uid'

/** A FILETIME counts 100 ns since 1601. */
const FILETIME_EPOCH_MS = Date.UTC(1601, 0, 1)
const LATEST_TIME_MS = Date.UTC(9999, 11, 31, 23, 59, 59)
/** Whole days begin at the sender's midnight: with this added, it is the same day in UTC from Honolulu to Auckland. */
const MIDNIGHT_TO_DAY_MS = 13 * 60 * 60_000

export interface TnefMeeting {
  uid: string
  method: 'REQUEST' | 'CANCEL' | 'REPLY'
  summary: string | null
  description: string | null
  location: string | null
  organizerEmail: string | null
  organizerName: string | null
  start: Date | null
  end: Date | null
  isAllDay: boolean
  /** The date of a series that the meeting replaces, as iCalendar writes it behind the name of a property. */
  replaces: string | null
  /** Without it, the organizer takes the answer to a changed meeting for one to an earlier version. */
  sequence: number | null
  lastChange: Date | null
}

/** Null for a message that is no meeting or has no id for it. */
export function extractMeetingFromProps(
  properties: MapiPropertyMap,
  messageClass: string | null,
): TnefMeeting | null {
  const kind = messageClass ?? ''
  const objectId = properties.get(PROPERTY.globalObjectId) ?? properties.get(PROPERTY.cleanGlobalObjectId)
  if (!MEETING_CLASS.test(kind) || !(objectId instanceof Buffer) || objectId.length < OBJECT_ID_DATA)
    return null
  const text = (key: number) => textProperty(properties, key)?.trim() ?? null
  const time = (key: number) => filetimeToDate(properties.get(key))
  const day = dayInObjectId(objectId)
  const replacedTime = day && time(PROPERTY.replacedTime)
  const sequence = properties.get(PROPERTY.sequence)
  const answerOrRequest = /resp/i.test(kind) ? 'REPLY' : 'REQUEST'
  return {
    uid: uidFromGlobalObjectId(day ? withoutDay(objectId) : objectId),
    method: /cancell?ed|cncl/i.test(kind) ? 'CANCEL' : answerOrRequest,
    summary: text(PROPERTY.subject),
    description: text(PROPERTY.body),
    location: text(PROPERTY.location),
    organizerEmail: text(PROPERTY.organizerEmail),
    organizerName: text(PROPERTY.organizerName),
    start: time(PROPERTY.startWhole) ?? time(PROPERTY.startDate),
    end: time(PROPERTY.endWhole) ?? time(PROPERTY.endDate),
    isAllDay: Boolean(properties.get(PROPERTY.isAllDay)),
    replaces: replacedTime ? `:${utcStamp(replacedTime.getTime())}` : day && `;VALUE=DATE:${day}`,
    sequence: typeof sequence === 'number' ? sequence : null,
    lastChange: time(PROPERTY.lastChange),
  }
}

/** Such as "20260815"; null for a whole series or a single event. */
function dayInObjectId(id: Buffer): string | null {
  if (!id.toString('hex').toUpperCase().startsWith(OBJECT_ID_START)) return null
  const [year, month, day] = [
    id.readUInt16BE(OBJECT_ID_DATE),
    id[OBJECT_ID_DATE + 2]!,
    id[OBJECT_ID_DATE + 3]!,
  ]
  const text = `${year}-${String(month).padStart(2, '0')}-${String(day).padStart(2, '0')}`
  return Number.isNaN(Date.parse(`${text}T00:00Z`)) ? null : text.replaceAll('-', '')
}

/** The id of the series. */
const withoutDay = (id: Buffer) => Buffer.from(id).fill(0, OBJECT_ID_DATE, OBJECT_ID_DATE + 4)

/** An invitation that came from another calendar keeps its own UID inside the id. */
function uidFromGlobalObjectId(id: Buffer): string {
  const dataEnd = OBJECT_ID_DATA + id.readUInt32LE(OBJECT_ID_DATA - 4)
  const data = dataEnd <= id.length ? id.toString('latin1', OBJECT_ID_DATA, dataEnd) : ''
  const marker = data.indexOf(FOREIGN_UID_MARKER)
  const foreign = marker < 0 ? '' : data.slice(marker + FOREIGN_UID_MARKER.length).replace(/^\p{Cc}+/u, '')
  return foreign.split('\0', 1)[0]!.trim() || id.toString('hex').toUpperCase()
}

function filetimeToDate(value: MapiValue | undefined): Date | null {
  if (typeof value !== 'bigint' || value === 0n) return null
  const time = Number(value / 10_000n) + FILETIME_EPOCH_MS
  return time <= LATEST_TIME_MS ? new Date(time) : null
}

/** Null for a meeting without a start. */
export function buildIcsFromMeeting(meeting: TnefMeeting): string | null {
  const { start, end, summary, location, description, organizerEmail, organizerName } = meeting
  const { isAllDay, lastChange, replaces, sequence } = meeting
  if (!start) return null
  const commonName = organizerName ? `;CN=${escapeText(organizerName)}` : ''
  const lines = [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Pendravell//TNEF Meeting//EN',
    `METHOD:${meeting.method}`,
    'BEGIN:VEVENT',
    `UID:${meeting.uid}`,
    `DTSTART${isAllDay ? dayOf(start) : `:${utcStamp(start.getTime())}`}`,
    end && `DTEND${isAllDay ? dayOf(end) : `:${utcStamp(end.getTime())}`}`,
    summary && `SUMMARY:${escapeText(summary)}`,
    location && `LOCATION:${escapeText(location)}`,
    description && `DESCRIPTION:${escapeText(description)}`,
    organizerEmail && `ORGANIZER${commonName}:mailto:${organizerEmail}`,
    lastChange && `DTSTAMP:${utcStamp(lastChange.getTime())}`,
    sequence !== null && `SEQUENCE:${sequence}`,
    replaces && `RECURRENCE-ID${replaces}`,
    'END:VEVENT',
    'END:VCALENDAR',
  ]
  return writeLines(lines.flatMap(line => line || []))
}

const dayOf = (midnight: Date) =>
  `;VALUE=DATE:${utcStamp(midnight.getTime() + MIDNIGHT_TO_DAY_MS).slice(0, 8)}`
