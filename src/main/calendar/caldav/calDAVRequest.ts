/*
 * Sends the requests of a calendar account to its server and turns what goes wrong into one kind
 * of error. `checkedAddress` settles where a request may go, and `calDAVRequest` adds the sign-in
 * and hands back whatever status comes. A caller that cannot use the status makes a
 * `CalDAVFailure` of it with `statusFailure`. The flags of that failure steer `attemptWrite`: it
 * retries, drops the change or reports the sign-in by them.
 */
import { findElements, parseXml } from '#main/foundation/xml.ts'
import { t } from '#main/i18n/mainI18n.ts'
import {
  basicAuthorization,
  type HttpAnswer,
  type HttpRequest,
  httpRequest,
} from '#main/integrations/httpRequest.ts'
import { networkErrorMessage } from '#main/integrations/networkErrorMessage.ts'
import { replaceUpToLastGt } from '#main/mime/text/LinearScan.ts'
import type { CalDAVCredentials } from '../channels.ts'

export const CALDAV_RESULT = 'settings.integrations.caldav.result'
export const CALDAV_NAMESPACE = 'urn:ietf:params:xml:ns:caldav'

const IDLE_MS = 15_000
const DEADLINE_MS = 60_000
const DETAIL_SOURCE = 8192
const MAX_DETAIL = 200
/**
 * Statuses below 500 that are worth another try; `statusFailure` adds those from 500 up.
 */
const TRANSIENT_STATUSES = [408, 425, 429]

/** Why a request did not do what it should. The message is for the user. */
export class CalDAVFailure extends Error {
  /** Null when the server did not answer. */
  readonly status: number | null
  /** A later attempt may succeed. */
  readonly transient: boolean
  /**
   * Separate from `transient`: a 401 is not transient, yet `attemptWrite` keeps the change waiting
   * for it.
   */
  readonly isSignInRefused: boolean

  constructor(message: string, status: number | null = null, transient = false, isSignInRefused = false) {
    super(message)
    this.status = status
    this.transient = transient
    this.isSignInRefused = isSignInRefused
  }
}

export const isSignInRefusal = (status: number | null): boolean => status === 401 || status === 403

export function statusFailure(answer: HttpAnswer, transient = false): CalDAVFailure {
  const { status } = answer
  return new CalDAVFailure(
    statusMessage(answer),
    status,
    transient || status >= 500 || TRANSIENT_STATUSES.includes(status),
    isSignInRefusal(status) && !isAboutEntry(answer),
  )
}

/** With 403 a server also refuses a single entry, and then names the rule of its calendars that this breaks. */
function isAboutEntry({ body }: HttpAnswer): boolean {
  const reasons = findElements(parseXml(body), 'error').flatMap(({ children }) => children)
  // A 403 that names no CalDAV rule counts as a refused sign-in.
  return reasons.some(({ namespace }) => namespace === CALDAV_NAMESPACE)
}

function statusMessage({ status, body }: HttpAnswer): string {
  if (status === 401) return t(`${CALDAV_RESULT}.authFailed`, { status })
  if (status === 403) return t(`${CALDAV_RESULT}.forbidden`, { status })
  if (status === 404 || status === 410) return t(`${CALDAV_RESULT}.notFound`, { status })
  if (status >= 500) return t(`${CALDAV_RESULT}.serverError`, { status })
  // Cutting before the tags are taken out bounds the work on a huge error page; the second cut,
  // after white space is joined, bounds what the user reads.
  const text = replaceUpToLastGt(body.slice(0, DETAIL_SOURCE), /<[^>]*>/g, ' ')
  const detail = text.replace(/\s+/g, ' ').trim().slice(0, MAX_DETAIL)
  const message = t(`${CALDAV_RESULT}.httpError`, { status })
  return detail ? `${message}\n${t(`${CALDAV_RESULT}.response`, { body: detail })}` : message
}

export function calDAVBaseUrl(serverUrl: string): string {
  const address = serverUrl.trim().replace(/\/+$/, '')
  return /^https?:\/\//i.test(address) ? address : `https://${address}`
}

/** Throws for an address that the account's password must not go to. */
export function checkedAddress({ serverUrl }: CalDAVCredentials, address: string, base?: URL): URL {
  // `URL.parse` gives null for what is no address, and the optional chaining lets that fail like a
  // wrong scheme.
  const url = URL.parse(address, base?.href)
  if (url?.protocol !== 'https:' && url?.protocol !== 'http:')
    throw new CalDAVFailure(t(`${CALDAV_RESULT}.invalidUrl`))
  // An account entered without a scheme counts as https, so plain http is refused for it, too.
  if (url.protocol === 'http:' && /^https:/i.test(calDAVBaseUrl(serverUrl)))
    throw new CalDAVFailure(t(`${CALDAV_RESULT}.insecureAddress`))
  return url
}

/** Any status is an answer; without one it throws a `CalDAVFailure`. */
export async function calDAVRequest(
  { username, password, authMethod }: CalDAVCredentials,
  url: URL,
  request: Pick<HttpRequest, 'method' | 'headers' | 'body' | 'maxBytes'>,
): Promise<HttpAnswer> {
  const Authorization =
    authMethod === 'bearer' ? `Bearer ${password}` : basicAuthorization(username, password)
  try {
    return await httpRequest(url, {
      ...request,
      headers: { ...request.headers, Authorization },
      idleMs: IDLE_MS,
      deadlineMs: DEADLINE_MS,
      timeoutMessage: 'CalDAV request timed out',
    })
  } catch (error) {
    // The null status makes `attemptWrite` wait 15 minutes at the longest instead of 180.
    throw new CalDAVFailure(networkErrorMessage(error), null, true)
  }
}
