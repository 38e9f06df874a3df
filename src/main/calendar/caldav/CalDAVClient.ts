import { cutAt } from '#main/foundation/cutText.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { findElements, findText, parseXml, type XmlElement } from '#main/foundation/xml.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { TestResult } from '#main/integrations/channels.ts'
import { type HttpAnswer, isSuccess } from '#main/integrations/httpRequest.ts'
import type { CalDAVCalendar, CalDAVCredentials, CalDAVDiscovery } from '../channels.ts'
import { mainEventOf, parseCalendar, propertyOf } from '../shared/icsLines.ts'
import {
  CALDAV_NAMESPACE,
  CALDAV_RESULT,
  CalDAVFailure,
  calDAVBaseUrl,
  calDAVRequest,
  checkedAddress,
  isSignInRefusal,
  statusFailure,
} from './calDAVRequest.ts'

const MAX_PROPERTIES_BYTES = 256 * 1024
const MAX_LIST_BYTES = 4 * 1024 * 1024
const MAX_EVENT_BYTES = 2 * 1024 * 1024
const MAX_WRITE_ANSWER_BYTES = 64 * 1024
const MAX_UIDS_READ = 5
const MAX_CALENDARS_SEARCHED = 20
const MAX_CALENDARS = 500
const MAX_CALENDAR_NAME = 200
const MAX_CALENDAR_HREF = 2048
const MAX_CTAG = 256
const DEFAULT_CALENDAR_COLOR = '#3B82F6'

const NAMESPACES = `xmlns:d="DAV:" xmlns:c="${CALDAV_NAMESPACE}" xmlns:cs="http://calendarserver.org/ns/" xmlns:ic="http://apple.com/ns/ical/"`

const WRITE_RIGHTS = ['all', 'write', 'write-content']

const isGone = (status: number) => status === 404 || status === 410

export async function testConnection(account: CalDAVCredentials): Promise<TestResult> {
  try {
    const base = checkedAddress(account, calDAVBaseUrl(account.serverUrl))
    const answer = await propfind(account, base, ['d:resourcetype'])
    const works = ({ status }: HttpAnswer) => status === 207 || status === 200
    const place = works(answer) ? null : await redirectOf(account)
    if (!works(place ? await propfind(account, place, ['d:resourcetype']) : answer))
      throw statusFailure(answer)
    return { success: true, message: t(`${CALDAV_RESULT}.connected`) }
  } catch (error) {
    return { success: false, message: errorMessage(error) }
  }
}

/** From the server's address to the user's principal, from there to the calendar home, and what that holds. */
export async function discoverCalendars(account: CalDAVCredentials): Promise<CalDAVDiscovery> {
  /** An href is relative to the address that told it, which may be on another host than the typed one. */
  const follow = async (url: URL, property: string) => {
    const answer = await propfind(account, url, [property])
    const failure = isSuccess(answer.status) ? null : statusFailure(answer)
    // Without what this answer would have told, the search goes on in the wrong place and finds none.
    if (failure?.transient) throw failure
    const [element] = findElements(parseXml(answer.body), property.split(':')[1]!)
    const href = element && findText(element, 'href')
    return href ? checkedAddress(account, href, url) : null
  }
  try {
    const start = checkedAddress(account, calDAVBaseUrl(account.serverUrl))
    const principalAt = async (url: URL | null) => url && follow(url, 'd:current-user-principal')
    const principal =
      (await principalAt(wellKnownOf(account)).catch(() => null)) ??
      (await principalAt(await redirectOf(account))) ??
      (await principalAt(start)) ??
      start
    const home = (await follow(principal, 'c:calendar-home-set')) ?? principal
    const properties = [
      'd:displayname',
      'd:resourcetype',
      'cs:getctag',
      'ic:calendar-color',
      'c:supported-calendar-component-set',
      'd:current-user-privilege-set',
    ]
    const listing = await propfind(account, home, properties, '1')
    if (!isSuccess(listing.status)) throw statusFailure(listing)
    return {
      success: true,
      calendars: calendarsOf(parseXml(listing.body), href => checkedAddress(account, href, home)),
    }
  } catch (error) {
    const mayWorkLater = error instanceof CalDAVFailure && error.transient
    return { success: false, calendars: [], error: errorMessage(error), mayWorkLater }
  }
}

const wellKnownOf = (account: CalDAVCredentials) =>
  checkedAddress(account, `${calDAVBaseUrl(account.serverUrl)}/.well-known/caldav`)

/** Many servers have their calendars below a path that only this redirect tells. The password goes to no other server. */
async function redirectOf(account: CalDAVCredentials): Promise<URL | null> {
  const wellKnown = wellKnownOf(account)
  const answer = await propfind(account, wellKnown, ['d:current-user-principal']).catch(() => null)
  const named = URL.parse(answer?.headers.location ?? '', wellKnown.href)
  const isSameServer = Boolean(answer?.headers.location) && named?.hostname === wellKnown.hostname
  // Behind a proxy some servers name themselves by http, so only the path counts.
  return isSameServer ? new URL(named!.pathname, wellKnown) : null
}

/** Throws for a refused sign-in, and for an answer that was cut: half a list is not the list. */
async function propfind(
  account: CalDAVCredentials,
  url: URL,
  properties: string[],
  depth = '0',
): Promise<HttpAnswer> {
  const asked = properties.map(name => `<${name}/>`).join('')
  const answer = await calDAVRequest(account, url, {
    method: 'PROPFIND',
    headers: { Depth: depth, 'Content-Type': 'application/xml; charset=utf-8' },
    body: `<?xml version="1.0" encoding="utf-8"?><d:propfind ${NAMESPACES}><d:prop>${asked}</d:prop></d:propfind>`,
    maxBytes: depth === '0' ? MAX_PROPERTIES_BYTES : MAX_LIST_BYTES,
  })
  if (isSignInRefusal(answer.status)) throw statusFailure(answer)
  if (answer.truncated) throw new CalDAVFailure(t(`${CALDAV_RESULT}.answerTooLarge`))
  return answer
}

function calendarsOf(multistatus: XmlElement, resolve: (href: string) => URL): CalDAVCalendar[] {
  const calendars = findElements(multistatus, 'response').filter(response => {
    const href = findText(response, 'href')
    const types = findElements(response, 'resourcetype').flatMap(({ children }) => children)
    const isCalendar = types.some(
      ({ name, namespace }) => name === 'calendar' && namespace === CALDAV_NAMESPACE,
    )
    // Lists of tasks are calendars, too. One that names nothing takes everything.
    const components = findElements(response, 'comp').map(({ attributes }) => attributes.name?.toUpperCase())
    const takesEvents = components.length === 0 || components.includes('VEVENT')
    return isCalendar && takesEvents && href !== '' && href.length <= MAX_CALENDAR_HREF
  })
  if (calendars.length > MAX_CALENDARS)
    console.warn(`[caldav] the server lists more than ${MAX_CALENDARS} calendars, the rest is left out`)
  return calendars.slice(0, MAX_CALENDARS).map(response => {
    const id = findText(response, 'href')
    const ctag = findText(response, 'getctag')
    const rights = rightsIn(response)
    return {
      id,
      displayName: cutAt(findText(response, 'displayname'), MAX_CALENDAR_NAME) || 'Unnamed Calendar',
      color:
        /^#([\da-f]{6}|[\da-f]{3}$)/i.exec(findText(response, 'calendar-color'))?.[0] ??
        DEFAULT_CALENDAR_COLOR,
      ...(ctag && ctag.length <= MAX_CTAG && { ctag }),
      url: resolve(id).href,
      ...(rights.length > 0 && !mayWrite(rights) && { readOnly: true }),
    }
  })
}

const rightsIn = (answer: XmlElement) =>
  findElements(answer, 'privilege').flatMap(({ children }) => children.map(({ name }) => name))
const mayWrite = (rights: string[]) => WRITE_RIGHTS.some(right => rights.includes(right))

interface StoredEntry {
  /** Null when it is too large to read. */
  ics: string | null
  etag: string
}

/** Null when there is none. Throws a `CalDAVFailure`, also for a page that stands in place of the calendar. */
async function getEvent(account: CalDAVCredentials, url: URL): Promise<StoredEntry | null> {
  const answer = await calDAVRequest(account, url, { method: 'GET', maxBytes: MAX_EVENT_BYTES })
  if (isGone(answer.status)) return null
  // The sign-in page of a hotel, or of a company outside its VPN.
  const isHtml = /^text\/html/i.test(answer.headers['content-type'] ?? '')
  if (answer.status < 400 && (isHtml || !isSuccess(answer.status)))
    throw new CalDAVFailure(statusFailure(answer).message, null, true)
  if (!isSuccess(answer.status)) throw statusFailure(answer)
  return { ics: answer.truncated ? null : answer.body, etag: answer.headers.etag?.trim() ?? '' }
}

export interface PlacedEntry {
  url: URL
  /** Null when there is none. */
  entry: StoredEntry | null
}

/**
 * An event by its UID: at `url`, or where another program or the server itself has put it in the same calendar. Some servers
 * never manage to search: with `mayMiss` the event then counts as new.
 */
export async function findEvent(
  account: CalDAVCredentials,
  url: URL,
  uid: string,
  mayMiss: boolean,
): Promise<PlacedEntry> {
  const entry = await getEvent(account, url)
  if (entry) return { url, entry }
  const calendar = new URL('.', url)
  const hrefs = await searchUid(account, calendar, uid).catch(error => {
    if (mayMiss) return []
    throw error
  })
  return (await eventAmong(account, hrefs, calendar, uid)) ?? { url, entry: null }
}

/** The text that was searched for may also stand inside of other UIDs. */
async function eventAmong(account: CalDAVCredentials, hrefs: string[], calendar: URL, uid: string) {
  for (const href of hrefs.slice(0, MAX_UIDS_READ)) {
    const found = await eventAt(account, checkedAddress(account, href, calendar), uid)
    if (found) return found
  }
  return null
}

/**
 * An event that the user has moved to another calendar of his own: in one that somebody shares with him, it is that person's.
 * A calendar that cannot be searched counts as one without it.
 */
export async function findMovedEvent(
  account: CalDAVCredentials,
  calendars: URL[],
  uid: string,
): Promise<PlacedEntry | null> {
  for (const calendar of calendars.slice(0, MAX_CALENDARS_SEARCHED)) {
    const search = async () => eventAmong(account, await searchUid(account, calendar, uid), calendar, uid)
    const found = await search().catch(() => null)
    if (found && (await isOwnCalendar(account, calendar).catch(() => false))) return found
  }
  return null
}

/** One that belongs to somebody else, or only mirrors another one, is none. */
async function isOwnCalendar(account: CalDAVCredentials, calendar: URL): Promise<boolean> {
  const properties = ['d:owner', 'd:current-user-principal', 'd:current-user-privilege-set']
  const { body } = await propfind(account, calendar, properties)
  const answer = parseXml(body)
  const principal = (property: string) => {
    const [element] = findElements(answer, property)
    const href = element && findText(element, 'href')
    return href && URL.parse(href, calendar.href)?.pathname.replace(/\/$/, '')
  }
  const owner = principal('owner')
  return mayWrite(rightsIn(answer)) && Boolean(owner) && owner === principal('current-user-principal')
}

/** Null when another event lies there, or none. */
export async function eventAt(
  account: CalDAVCredentials,
  url: URL,
  uid: string,
): Promise<PlacedEntry | null> {
  const entry = await getEvent(account, url)
  return entry?.ics && uidOf(entry.ics) === uid ? { url, entry } : null
}

/** Throws when a later search may tell more. */
async function searchUid(account: CalDAVCredentials, calendar: URL, uid: string): Promise<string[]> {
  const wanted = uid.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  const answer = await calDAVRequest(account, calendar, {
    method: 'REPORT',
    headers: { Depth: '1', 'Content-Type': 'application/xml; charset=utf-8' },
    body: `<?xml version="1.0" encoding="utf-8"?><c:calendar-query ${NAMESPACES}><d:prop><d:getetag/></d:prop><c:filter><c:comp-filter name="VCALENDAR"><c:comp-filter name="VEVENT"><c:prop-filter name="UID"><c:text-match>${wanted}</c:text-match></c:prop-filter></c:comp-filter></c:comp-filter></c:filter></c:calendar-query>`,
    maxBytes: MAX_PROPERTIES_BYTES,
  })
  const failure = isSuccess(answer.status) ? null : statusFailure(answer)
  if (failure?.transient) throw failure
  const found = failure ? [] : findElements(parseXml(answer.body), 'response')
  return found.map(response => findText(response, 'href')).filter(Boolean)
}

function uidOf(ics: string): string | undefined {
  const calendar = parseCalendar(ics)
  const event = calendar && mainEventOf(calendar)
  return event ? propertyOf(event, 'UID')?.value.trim() : undefined
}

/**
 * Stores the text, or deletes the entry for null, provided that the server still holds what was
 * read. Throws a `CalDAVFailure`; a transient one with the status 412 when that has changed.
 * Nothing is stored where the server has the event in another place, such as a calendar that the user has moved it to:
 * that place is returned if the server tells it.
 */
export async function writeEvent(
  account: CalDAVCredentials,
  url: URL,
  ics: string | null,
  read: StoredEntry | null,
): Promise<URL | null> {
  const condition = conditionFor(read)
  // The organizer hears of a refusal by our mail, and not once more from a server that answers by itself.
  const about: Record<string, string> =
    ics === null ? { 'Schedule-Reply': 'F' } : { 'Content-Type': 'text/calendar; charset=utf-8' }
  const answer = await calDAVRequest(account, url, {
    method: ics === null ? 'DELETE' : 'PUT',
    headers: { ...condition, ...about },
    body: ics?.replace(/\r?\n/g, '\r\n'),
    maxBytes: MAX_WRITE_ANSWER_BYTES,
  })
  const { status, body } = answer
  if (isSuccess(status) || (ics === null && isGone(status))) return null
  const isStoredElsewhere =
    (status === 403 || status === 409) && /no-uid-conflict|unique-scheduling-object-resource/i.test(body)
  if (ics === null || !isStoredElsewhere) {
    const failure = statusFailure(answer, status === 412 && condition !== null)
    // The server has let the same password read a moment ago.
    throw status === 403 && failure.isSignInRefused
      ? new CalDAVFailure(t(`${CALDAV_RESULT}.readOnly`), status)
      : failure
  }
  const place = findText(parseXml(body), 'href')
  return place ? checkedAddress(account, place, url) : null
}

/** A weak ETag would never match. */
function conditionFor(read: StoredEntry | null): Record<string, string> | null {
  if (!read) return { 'If-None-Match': '*' }
  return read.etag && !/^W\//i.test(read.etag) ? { 'If-Match': read.etag } : null
}
