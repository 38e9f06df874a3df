/** The app opens no other kind of address, whichever mail or page names it. */
const ALLOWED_URL_SCHEMES = ['http:', 'https:', 'mailto:']

const WEB_HOST = /^[\0- ]*https?:[\\/]*(?:[^\\/?#]*@)?([^\\/?#]*)/i
/** Names have 255 letters at most, of which each may be escaped. A longer one leads nowhere, but takes seconds to read. */
const MAX_HOST_LENGTH = 1_000

/** Null for what is no absolute address. Whoever opens or judges an address of a stranger must read it here. */
export function parseAddress(text: string): URL | null {
  const host = WEB_HOST.exec(text.replace(/[\t\n\r]/g, ''))?.[1] ?? ''
  return host.length > MAX_HOST_LENGTH ? null : URL.parse(text)
}

/** In lower case with the colon; null, and a line in the log, for what is no absolute address. */
function protocolOf(url: unknown): string | null {
  if (typeof url !== 'string' || !url) {
    console.error('[Security] Invalid URL')
    return null
  }
  const parsed = parseAddress(url)
  if (!parsed) console.error('[Security] Could not parse a URL')
  return parsed?.protocol ?? null
}

export function isSafeExternalUrl(url: unknown): url is string {
  const protocol = protocolOf(url)
  if (protocol === null) return false
  if (ALLOWED_URL_SCHEMES.includes(protocol)) return true
  console.error('[Security] Blocked URL scheme:', protocol)
  return false
}
