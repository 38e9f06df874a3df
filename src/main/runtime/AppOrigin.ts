import { percentDecoded } from '#main/foundation/percentDecoded.ts'

/**
 * Decides whether an address is the app's own page document. Every guard asks
 * here, in the main process as well as in the bridge.
 */
export interface DocumentBase {
  protocol: string
  host: string
  pathname: string
}

const WINDOWS_DRIVE_PATH = /^\/[a-z]:\//i
const ESCAPE_RUN = /(?:%[0-9a-f]{2})+/gi
const APP_PROTOCOLS = ['file:', 'http:', 'https:']
const INERT_FRAME_URLS = ['about:srcdoc', 'about:blank']

function normalizePathname(pathname: string): string {
  const decoded = pathname.replace(ESCAPE_RUN, percentDecoded)
  return WINDOWS_DRIVE_PATH.test(decoded) ? decoded.toLowerCase() : decoded
}

function toBase(url: unknown): DocumentBase | null {
  if (typeof url !== 'string') return null
  const parsed = URL.parse(url)
  if (!parsed) return null
  return { protocol: parsed.protocol, host: parsed.host, pathname: normalizePathname(parsed.pathname) }
}

export function parseAppBase(rendererUrl: unknown): DocumentBase | null {
  const base = toBase(rendererUrl)
  return base && APP_PROTOCOLS.includes(base.protocol) ? base : null
}

/** One document serves every route, so query and fragment never count. */
export function isAppRendererUrl(url: unknown, base: DocumentBase | null): boolean {
  const candidate = toBase(url)
  return (
    base !== null &&
    candidate !== null &&
    candidate.protocol === base.protocol &&
    candidate.host === base.host &&
    candidate.pathname === base.pathname
  )
}

/**
 * A window stays on the app's document. Frames show only what the page puts into
 * them itself, and never the app: a form in a mail would otherwise load it there.
 */
export function classifyNavigation(
  url: string,
  isMainFrame: boolean,
  base: DocumentBase | null,
): 'allow' | 'deny' {
  const allowed = isMainFrame ? isAppRendererUrl(url, base) : INERT_FRAME_URLS.includes(url)
  return allowed ? 'allow' : 'deny'
}
