import { type LookupAddress, type LookupAllOptions, lookup as systemLookup } from 'node:dns'
import {
  Agent as HttpAgent,
  type IncomingMessage,
  type RequestOptions,
  request as requestHttp,
} from 'node:http'
import { Agent as HttpsAgent, request as requestHttps } from 'node:https'
import { isIP, type LookupFunction } from 'node:net'
import { fieldsOf } from '../errorFields.ts'
import { isPublicAddress } from './PublicAddress.ts'

/**
 * Requests to addresses that came out of a mail. The sender chose the address, so it must lead to
 * the public internet: never to this computer or its network, by a redirect or by a name either.
 * Every failure is an error whose message is one of the OUTBOUND codes, or the network's own.
 */

export interface GuardedRequest {
  method?: string
  headers?: Record<string, string>
  body?: string | Uint8Array
  /** For the whole chain of redirects and the reading of the body. */
  timeoutMs: number
  maxRedirects?: number
  /** For what is signed in itself, such as a revocation list. */
  allowHttp?: boolean
  /** For a source that the caller vouches for. */
  allowPrivateAddresses?: boolean
  /** In place of the guarded look-up. */
  lookup?: LookupFunction
}

type ResolveAll = (
  hostname: string,
  options: LookupAllOptions,
  callback: (error: NodeJS.ErrnoException | null, addresses: LookupAddress[]) => void,
) => void

const URL_INVALID = 'OUTBOUND_URL_INVALID'
const NOT_HTTPS = 'OUTBOUND_NOT_HTTPS'
export const PRIVATE_ADDRESS = 'OUTBOUND_PRIVATE_ADDRESS'
const REDIRECT_REFUSED = 'OUTBOUND_REDIRECT_REFUSED'
const TIMEOUT = 'OUTBOUND_TIMEOUT'
const BODY_TOO_LARGE = 'OUTBOUND_BODY_TOO_LARGE'

const DEFAULT_REDIRECTS = 3
const REDIRECT_STATUSES = [301, 302, 303, 307, 308]

/** How a response looks whose connection ended before its body did. */
const CUT_SHORT_CODES: unknown[] = ['ECONNRESET', 'ERR_STREAM_PREMATURE_CLOSE']

const guardedLookup = createGuardedLookup()

/** The body is still unread: use `readBodyWithLimit` or `discardBody`. */
export async function requestGuardedHttps(target: string, options: GuardedRequest): Promise<IncomingMessage> {
  const { allowHttp = false, allowPrivateAddresses = false, maxRedirects = DEFAULT_REDIRECTS } = options
  const schemes = allowHttp ? ['https:', 'http:'] : ['https:']
  const deadline = AbortSignal.timeout(options.timeoutMs)
  // Sockets of a shared agent may have been connected without the check.
  const agentOptions = {
    keepAlive: false,
    lookup: allowPrivateAddresses ? undefined : (options.lookup ?? guardedLookup),
  }
  const agents = { 'https:': new HttpsAgent(agentOptions), 'http:': new HttpAgent(agentOptions) }

  const { method = 'GET' } = options
  let { body } = options
  let url = parseUrl(target, undefined, schemes, NOT_HTTPS)
  for (let hop = 0; ; hop++) {
    if (!allowPrivateAddresses) refusePrivateLiteral(url)
    const headers = { ...options.headers }
    if (body !== undefined) headers['Content-Length'] = String(Buffer.byteLength(body))
    const agent = agents[url.protocol as keyof typeof agents]
    const response = await send(url, { method, headers, agent, signal: deadline }, body)

    const status = response.statusCode ?? 0
    // After anything but a GET, a 303 leads to a page about the work done: it is the outcome itself.
    const isFinal = !REDIRECT_STATUSES.includes(status) || (status === 303 && method !== 'GET')
    if (isFinal) return response
    discardBody(response)
    const { location } = response.headers
    if (!location || hop >= maxRedirects) throw new Error(REDIRECT_REFUSED)
    url = parseRedirect(location, url, schemes)
    if (status === 303) body = undefined
  }
}

function send(url: URL, options: RequestOptions, body?: string | Uint8Array): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const request = url.protocol === 'https:' ? requestHttps(url, options) : requestHttp(url, options)
    request.on('response', resolve)
    request.on('error', error => reject(options.signal?.aborted ? new Error(TIMEOUT) : error))
    request.end(body)
  })
}

function parseUrl(input: string, base: string | undefined, schemes: string[], schemeError: string): URL {
  const url = URL.parse(input, base)
  if (!url) throw new Error(URL_INVALID)
  if (!schemes.includes(url.protocol)) throw new Error(schemeError)
  if (url.username || url.password) throw new Error(URL_INVALID)
  return url
}

function parseRedirect(location: string, base: URL, schemes: string[]): URL {
  try {
    return parseUrl(location, base.href, schemes, REDIRECT_REFUSED)
  } catch {
    throw new Error(REDIRECT_REFUSED)
  }
}

/** A connection to an address in digits skips the look-up and its check. */
function refusePrivateLiteral(url: URL): void {
  const host = bareHost(url)
  if (isIP(host) && !isPublicAddress(host)) throw new Error(PRIVATE_ADDRESS)
}

/** The host name, an IPv6 address without its brackets. */
function bareHost(url: URL): string {
  return url.hostname.replace(/^\[(.*)\]$/, '$1')
}

/** Fails beyond `maxBytes`, and when the deadline of the request passes meanwhile. */
export async function readBodyWithLimit(response: IncomingMessage, maxBytes: number): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  try {
    for await (const chunk of response as AsyncIterable<Buffer>) {
      size += chunk.length
      if (size > maxBytes) throw new Error(BODY_TOO_LARGE)
      chunks.push(chunk)
    }
  } catch (error) {
    throw CUT_SHORT_CODES.includes(fieldsOf(error).code) ? new Error(TIMEOUT) : error
  }
  return Buffer.concat(chunks)
}

export function discardBody(response: IncomingMessage): void {
  response.destroy()
}

/**
 * For an address that the user's browser is about to open; nothing is requested. The browser
 * resolves the name again, so this is no protection against a name that changes its address.
 */
export async function assertPublicHttpTarget(target: string, lookup = guardedLookup): Promise<void> {
  const url = parseUrl(target, undefined, ['https:', 'http:'], URL_INVALID)
  refusePrivateLiteral(url)
  const host = bareHost(url)
  if (isIP(host)) return
  await new Promise<void>((resolve, reject) => {
    lookup(host, { all: true }, error => (error ? reject(error) : resolve()))
  })
}

/**
 * The look-up of a socket, so that exactly the addresses it then connects to are judged. One
 * private address refuses the whole name: a mixed answer is how one is smuggled in.
 */
export function createGuardedLookup(resolveAll: ResolveAll = systemLookup): LookupFunction {
  return (hostname, options, callback) => {
    const { family = 0, hints, all } = typeof options === 'number' ? { family: options } : options
    resolveAll(hostname, { family, hints, all: true }, (error, addresses) => {
      const [first] = addresses ?? []
      if (error) {
        callback(error, [])
      } else if (!first) {
        callback(Object.assign(new Error(`getaddrinfo ENOTFOUND ${hostname}`), { code: 'ENOTFOUND' }), [])
      } else if (!addresses.every(({ address }) => isPublicAddress(address))) {
        callback(new Error(PRIVATE_ADDRESS), [])
      } else if (all) {
        callback(null, addresses)
      } else {
        callback(null, first.address, first.family)
      }
    })
  }
}
