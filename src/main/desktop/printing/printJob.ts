const MAX_HEADER_LENGTH = 4_000
/** For a mail to all of a club, of which only the sender's own print tells who got it. */
const MAX_BCC_LENGTH = 1_000_000
const MAX_ATTACHMENTS = 200
const MAX_BODY_LENGTH = 50 * 1024 * 1024
const MAX_IMAGE_SOURCES = 256
const ANY_HTTPS = 'https:'
const ORIGIN = /^(https?:)\/\/(\*\.)?([a-z0-9-]+(?:\.[a-z0-9-]+)*)(?::(\d{1,5}))?$/

export interface PrintJob {
  subject: string
  from: string
  to: string
  cc: string
  /** Only of a mail that the user has written. */
  bcc?: string
  date: string
  attachments: string[]
  bodyHtml: string
  /** They become part of the document's policy, so they have one of two strict forms. */
  imageSources: string[]
}

/** Null without a usable body. A malformed picture source is dropped, and never widens what loads. */
export function parsePrintMailPayload(raw: unknown): PrintJob | null {
  const payload = Object(raw) as Record<string, unknown>
  if (typeof payload.html !== 'string' || payload.html.length > MAX_BODY_LENGTH) return null
  const header = (value: unknown, limit = MAX_HEADER_LENGTH) => String(value ?? '').slice(0, limit)
  const texts = (list: unknown): string[] =>
    Array.isArray(list) ? list.filter(entry => typeof entry === 'string' && entry.trim()) : []
  const sources = texts(payload.allowedImageSources)
    .map(source => source.trim().toLowerCase())
    .filter(source => source === ANY_HTTPS || ORIGIN.test(source))
  return {
    subject: header(payload.subject),
    from: header(payload.from),
    to: header(payload.to),
    cc: header(payload.cc),
    bcc: header(payload.bcc, MAX_BCC_LENGTH),
    date: header(payload.date),
    attachments: texts(payload.attachments)
      .slice(0, MAX_ATTACHMENTS)
      .map(name => header(name)),
    bodyHtml: payload.html,
    imageSources: [...new Set(sources)].slice(0, MAX_IMAGE_SOURCES),
  }
}

/**
 * Where to fetch a picture that the document asks for; nothing when no source allows it. The browser
 * asks for "http:" pictures by "https:"; they are fetched as the mail names them, as in the reading pane.
 */
export function allowedPictureAddress(address: string, { imageSources }: PrintJob): string | undefined {
  const url = URL.parse(address)
  if (!url || !/^https?:$/.test(url.protocol)) return undefined
  if (imageSources.some(source => imageSourceMatches(source, url))) return url.href
  url.protocol = 'http:'
  return imageSources.some(source => imageSourceMatches(source, url)) ? url.href : undefined
}

function imageSourceMatches(source: string, url: URL): boolean {
  if (source === ANY_HTTPS) return url.protocol === ANY_HTTPS
  const [, protocol, wildcard, host, port = ''] = ORIGIN.exec(source) ?? []
  return (
    url.protocol === protocol &&
    url.port === port &&
    (wildcard ? url.hostname.endsWith(`.${host}`) : url.hostname === host)
  )
}
