/**
 * Requests to the key server that the user chose, which may well stand in the local network. Every
 * failure is an error whose message is one of the KEYSERVER codes, or the network's own.
 */

const URL_INVALID = 'KEYSERVER_URL_INVALID'
const URL_NOT_HTTPS = 'KEYSERVER_URL_NOT_HTTPS'
const REDIRECT_REFUSED = 'KEYSERVER_REDIRECT_REFUSED'

const MAX_KEYSERVER_REDIRECTS = 3

/**
 * The first response that is no redirect, with its body unread. `timeoutMs` covers the whole
 * chain and the reading of the body.
 */
export async function fetchKeyserver(
  target: string,
  { timeoutMs }: { timeoutMs: number },
): Promise<Response> {
  const signal = AbortSignal.timeout(timeoutMs)
  const headers = { Accept: 'application/pgp-keys' }
  let url = parseHttpsUrl(target)
  for (let hop = 0; ; hop++) {
    const response = await fetch(url, { headers, redirect: 'manual', signal })
    if (response.status < 300 || response.status >= 400) return response
    await response.body?.cancel()
    const location = response.headers.get('location')
    if (!location || hop >= MAX_KEYSERVER_REDIRECTS) throw new Error(REDIRECT_REFUSED)
    url = parseRedirect(location, url)
  }
}

function parseRedirect(location: string, base: URL): URL {
  try {
    return parseHttpsUrl(location, base.href)
  } catch {
    throw new Error(REDIRECT_REFUSED)
  }
}

function parseHttpsUrl(input: string, base?: string): URL {
  const url = URL.parse(input, base)
  if (!url) throw new Error(URL_INVALID)
  if (url.protocol !== 'https:') throw new Error(URL_NOT_HTTPS)
  if (url.username || url.password) throw new Error(URL_INVALID)
  return url
}

/** What the path of a look-up is appended to, from the address in the settings. */
export function resolveKeyserverBase(input: unknown): string {
  const { origin, pathname } = parseHttpsUrl(typeof input === 'string' ? input.trim() : '')
  return `${origin}${pathname}`.replace(/\/+$/, '')
}

/** The address in a key's user ID such as "Alice <alice@example.test>", in lower case. */
export function emailOfUserId(userId: string): string | null {
  const address = (/<([^<>]+)>/.exec(userId)?.[1] ?? userId).trim().toLowerCase()
  return /^[^\s@<>]+@[^\s@<>]+$/.test(address) ? address : null
}

/**
 * Whether a key claims the address it was looked up by. The key signs its user IDs itself, so only
 * a mismatch says something.
 */
export function userIdsContainEmail(userIds: readonly (string | null | undefined)[], email: string): boolean {
  const wanted = email.trim().toLowerCase()
  return wanted !== '' && userIds.some(userId => emailOfUserId(userId ?? '') === wanted)
}
