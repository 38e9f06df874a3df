/** The app opens no other kind of address, whichever mail or page names it. */
const ALLOWED_URL_SCHEMES = ['http:', 'https:', 'mailto:']

/** In lower case with the colon; null, and a line in the log, for what is no absolute address. */
function protocolOf(url: unknown): string | null {
  if (typeof url !== 'string' || !url) {
    console.error('[Security] Invalid URL')
    return null
  }
  const parsed = URL.parse(url)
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
