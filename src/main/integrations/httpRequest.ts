import { setMaxListeners } from 'node:events'
import http, { type IncomingHttpHeaders } from 'node:http'
import https from 'node:https'
import { StringDecoder } from 'node:string_decoder'

const USER_AGENT = 'Pendravell/1.0'

export interface HttpRequest {
  method: string
  /** A later name replaces an earlier one in any letter case. */
  headers?: Record<string, string>
  body?: string | Buffer
  /** The answer is cut here, and its connection closed. */
  maxBytes: number
  /** For silence on the connection. */
  idleMs: number
  /** For the whole exchange. */
  deadlineMs?: number
  timeoutMessage: string
}

export interface HttpAnswer {
  status: number
  body: string
  headers: IncomingHttpHeaders
  truncated: boolean
}

export const isSuccess = (status: number): boolean => status >= 200 && status < 300

/** The service has done nothing, and wants another sign-in or a pause first. */
export const isPutOff = (status: number): boolean => status === 401 || status === 429

export function basicAuthorization(user: string, password: string): string {
  return `Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`
}

const exit = new AbortController()
setMaxListeners(0, exit.signal)
export const appExit: AbortSignal = exit.signal

/** At the quit: what has not reached its service yet fails as unsent, in time to be noted for the next start. */
export const giveUpUnsentRequests = () => exit.abort()

/**
 * One request to an address that the user or the build named: no retry, and no redirect, which
 * would carry the credentials elsewhere. Any status is an answer. A time-out rejects with the code
 * ETIMEDOUT, and every error tells with `isUnsent` that no connection came about. A user name and
 * password inside the address are not used.
 */
export function httpRequest(url: URL, options: HttpRequest): Promise<HttpAnswer> {
  const { method, body, maxBytes, idleMs, deadlineMs, timeoutMessage } = options
  const headers = {
    ...options.headers,
    'User-Agent': USER_AGENT,
    ...(body !== undefined && { 'Content-Length': Buffer.byteLength(body) }),
  }
  const target = Object.assign(new URL(url), { username: '', password: '' })
  const { promise, resolve, reject } = Promise.withResolvers<HttpAnswer>()
  const { request: send } = url.protocol === 'https:' ? https : http
  let isUnsent = true
  const fail = (error: Error) => reject(Object.assign(error, { isUnsent }))

  const request = send(target, { method, headers, timeout: idleMs, agent: false }, response => {
    const decoder = new StringDecoder()
    let text = ''
    let room = maxBytes
    const settle = (truncated: boolean) =>
      resolve({ status: response.statusCode ?? 0, body: text, headers: response.headers, truncated })
    response.on('data', (chunk: Buffer) => {
      text += decoder.write(chunk.subarray(0, Math.max(room, 0)))
      room -= chunk.length
      if (room < 0) settle(true)
    })
    response.on('end', () => settle(false))
    response.on('error', fail)
  })
  const giveUp = () => isUnsent && fail(new Error('The app is closing'))
  appExit.addEventListener('abort', giveUp)
  if (appExit.aborted) giveUp()
  const timeOut = () => fail(Object.assign(new Error(timeoutMessage), { code: 'ETIMEDOUT' }))
  const deadline = deadlineMs ? setTimeout(timeOut, deadlineMs) : undefined
  // Over TLS nothing is sent before the certificate is accepted.
  const connected = url.protocol === 'https:' ? 'secureConnect' : 'connect'
  request.on('socket', socket =>
    socket.once(connected, () => {
      isUnsent = false
    }),
  )
  request.on('timeout', timeOut).on('error', fail).end(body)
  return promise.finally(() => {
    clearTimeout(deadline)
    appExit.removeEventListener('abort', giveUp)
    request.destroy()
  })
}
