import { CONTACT_LINK_KINDS, type ContactLink, type ContactLinkKind } from '#main/foundation/contactLinks.ts'
import { isContactLinkKind, LINK_SPECS, type LinkSpec } from './linkKinds.ts'

export const MAX_CONTACT_LINKS = 100
const MAX_LINK_LENGTH = 2048
const SCHEME = /^[a-z][a-z\d+.-]*:/i
const BARE_HOST = /^(?:\/\/)?[a-z\d-]+(?:\.[a-z\d-]+)+(?::\d+)?(?:[/?#]|$)/i

/** Only http(s), and without a user name or password, which could disguise the host. */
function asWebUrl(value: string): URL | null {
  if (/\s/.test(value)) return null
  const hasScheme = SCHEME.test(value)
  if (!hasScheme && !BARE_HOST.test(value)) return null
  const url = URL.parse(hasScheme ? value : `https://${value.replace(/^\/\//, '')}`)
  if (!url || !/^https?:$/.test(url.protocol)) return null
  return url.hostname.includes('.') && !url.username && !url.password ? url : null
}

function hostMatches({ hosts, hostPattern }: LinkSpec, url: URL): boolean {
  const host = url.hostname.replace(/\.$/, '')
  return hostPattern?.test(host) || hosts.some(own => host === own || host.endsWith(`.${own}`))
}

/** The web address that a link opens, if any. */
export function contactLinkHref(link: ContactLink): string | null {
  const spec = LINK_SPECS[link.kind]
  const value = link.value.trim()
  const url = asWebUrl(value)
  if (!spec.profileUrl) return url?.href ?? null
  // "john.doe" is a handle, although it looks like a host.
  if (url && (SCHEME.test(value) || value.includes('/') || hostMatches(spec, url))) return url.href
  return spec.profileUrl(value)
}

/** A value from a file. Without a kind, its host tells the kind; an unknown host is a website. */
export function importedContactLink(text: string, namedKind?: ContactLinkKind): ContactLink | null {
  const value = text.trim()
  if (!value) return null
  const url = asWebUrl(value)
  const isAt = (kind: ContactLinkKind) => url !== null && hostMatches(LINK_SPECS[kind], url)
  const kind = namedKind ?? CONTACT_LINK_KINDS.find(isAt) ?? 'website'
  return { kind, value: (url && isAt(kind) && LINK_SPECS[kind].valueFromUrl?.(url)) || value }
}

export function contactLinksFromCell(cell: string): ContactLink[] {
  return cell.split(/[;,\s]+/).flatMap(piece => importedContactLink(piece) ?? [])
}

/** The sound links of a list from outside, each once. Nothing for what is no list, so that stored links stay. */
export function sanitizeContactLinks(list: unknown): ContactLink[] | undefined {
  if (!Array.isArray(list)) return undefined
  const kept = new Map<string, ContactLink>()
  for (const entry of list) {
    const kind: unknown = entry?.kind
    const value = typeof entry?.value === 'string' ? entry.value.trim() : ''
    if (!isContactLinkKind(kind) || !value || value.length > MAX_LINK_LENGTH || /\p{Cc}/u.test(value))
      continue
    const key = `${kind}\0${value.toLowerCase()}`
    if (!kept.has(key)) kept.set(key, { kind, value })
    if (kept.size === MAX_CONTACT_LINKS) break
  }
  return [...kept.values()]
}

export function mergeContactLinks(...lists: (readonly (ContactLink | null)[])[]): ContactLink[] {
  return sanitizeContactLinks(lists.flat()) ?? []
}
