import { domainToUnicode } from 'node:url'
import { getDomain, parse } from 'tldts'
import { parseAddress } from '#main/connections/web/urlSchemes.ts'
import { normalizeText } from '#main/foundation/foldCase.ts'

// A link is read as a browser would open it, and its text as the reader sees it.

const MAX_NESTED_TARGETS = 3
const MAX_CHECKED_URL_LENGTH = 8192
/** Of what a link shows, with all that is not seen of it. */
const MAX_READ_TEXT = 64 * 1024
const INVISIBLE = /[\p{Default_Ignorable_Code_Point}\u2800\ufff9-\ufffb]/gu
// Arrows and emoji are symbols (S), the latter in two halves (Cs).
const OPENING = /[\s"'«»\u2018-\u201f‹›([<{•·\p{S}\p{Cs}]/u
const CLOSING = /[\s"'«»\u2018-\u201f‹›)\]>}.,;:!?•·\p{S}\p{Cs}]/u
const FILE_SERVICES = [
  'sharepoint.com',
  '1drv.ms',
  'google.com',
  'dropbox.com',
  'box.com',
  'icloud.com',
  'github.com',
  'gitlab.com',
  'bitbucket.org',
  'atlassian.net',
  'sentry.io',
]
const WEB_ADDRESS = /^https?:\/\//i

export interface LinkTarget {
  url: string
  /** In ASCII. */
  host: string
  /** In Unicode, without "www.". */
  domain: string
  /** Set for a web address with sign-in data; empty when that is a password alone. */
  username: string | undefined
}

/** Undefined for an address without a host. */
export function readLinkDestination(href: string): LinkTarget | undefined {
  const url = parseAddress(href)
  const host = url?.hostname.toLowerCase().replace(/\.$/, '')
  if (!url || !host) return undefined
  const hasCredentials = /^https?:$/.test(url.protocol) && Boolean(url.username || url.password)
  return {
    url: href.slice(0, MAX_CHECKED_URL_LENGTH),
    host,
    domain: (domainToUnicode(host) || host).replace(/^www\./, ''),
    username: hasCredentials ? url.username : undefined,
  }
}

/** The link itself, then the addresses that its query forwards to, two levels deep. */
export function linkTargets(href: string): LinkTarget[] {
  const link = readLinkDestination(href)
  if (!link) return []
  const carried = carriedAddresses(link.url)
  const nested = [...carried, ...carried.flatMap(carriedAddresses)].slice(0, MAX_NESTED_TARGETS)
  return [link, ...nested.flatMap(address => readLinkDestination(address) ?? [])]
}

/** The sites that a forwarding link names behind its own host, in the ways in which such services write them. */
export function namedDomains(url: string): string[] {
  const behindHost = decoded(decoded(/^\w+:\/\/[^/?#]*(.*)$/s.exec(url)?.[1] ?? ''))
  const rest = behindHost.replace(/(?<=https?-3a__[^/_]*)-2d/gi, '-')
  const addresses = rest.matchAll(/https?(?::\/\/?|-3a__)([^\s/?#&_;]+)/gi)
  const domains = rest.matchAll(/[?&]d(?:omain)?=([^\s/?#&_;]+)/gi)
  return [...addresses, ...Array.from(domains).filter(([, name = '']) => parse(name).isIcann)].flatMap(
    ([, host]) => readLinkDestination(`https://${host}`)?.domain ?? [],
  )
}

function carriedAddresses(url: string): string[] {
  const query = /\?([^#]*)/.exec(url)?.[1] ?? ''
  return query
    .split('&')
    .filter(piece => piece.includes('='))
    .map(piece => decoded(decoded(piece.slice(piece.indexOf('=') + 1))))
    .filter(value => WEB_ADDRESS.test(value))
}

export function decoded(value: string): string {
  try {
    return /%[0-9a-f]{2}/i.test(value) ? decodeURIComponent(value.replaceAll('+', ' ')) : value
  } catch {
    return value
  }
}

/** Without invisible characters and the punctuation around it; what an override reverses is turned back. */
export function readLinkText(text: string): string {
  const visible = text
    .slice(0, MAX_READ_TEXT)
    .replace(/\u202e([^\u202c]*)/g, (_, run: string) => [...run].reverse().join(''))
    .replace(INVISIBLE, '')
  const seen = normalizeText(visible, 'NFKC').replaceAll('\u3002', '.')
  let start = 0
  let end = seen.length
  while (start < end && OPENING.test(seen[start]!)) start++
  while (end > start && CLOSING.test(seen[end - 1]!)) end--
  return seen.slice(start, end)
}

/** These are written like domains. */
const PRODUCTS = /^(?:ADO|ASP|Json|ML|Paint|VB)\.NET$/

/** The domain that the text of a link presents itself as. The name of a file or a product is none. */
export function shownDomain(text: string, href: string): string | undefined {
  if (WEB_ADDRESS.test(text)) return readLinkDestination(text.split(/\s/, 1)[0]!)?.domain
  const name = /^([a-z0-9][a-z0-9.-]*\.[a-z]{2,})(?::\d{1,5})?(?:\/.*)?$/i.exec(text)?.[1]
  if (!name || text.includes('@') || !parse(name).isIcann || PRODUCTS.test(name) || isFileName(name, href))
    return undefined
  return readLinkDestination(`https://${name}`)?.domain
}

/** Some endings of files are also top-level domains. */
function isFileName(name: string, href: string): boolean {
  if (/^[^.]+\.(?:zip|mov|py)$/i.test(name)) return true
  if (!/^[^.]+\.(?:md|ps|rs|sh|pl|pm|cc|ai)$/i.test(name)) return false
  const isShared = FILE_SERVICES.includes(getDomain(href) ?? '')
  return (
    isShared ||
    decoded(href.slice(0, MAX_CHECKED_URL_LENGTH)).toLowerCase().includes(`/${name.toLowerCase()}`)
  )
}
