import { cidKey } from './shared/cidImages.ts'
import { pictureRoom } from './shared/pictureRoom.ts'
import { replaceUpToLastGt } from './text/LinearScan.ts'

// A stored HTML body carries the pictures of its text as data URLs. A marker at its end names the Content-IDs
// they came from, so that the database can still tell pictures of the text from attached files.

/** The domain of the Content-IDs the app gives pictures of its own mail. */
export const OWN_INLINE_CID_SUFFIX = '@pendravell'

export const EMBEDDED_CIDS_MARKER = 'zvcids'
/** With the name that earlier versions gave it. */
const MARKER_NAMES = new RegExp(`${EMBEDDED_CIDS_MARKER}|pendravell-embedded-cids`, 'i')

/** What the pages draw. All else, drawings too, which can keep the browser busy for long, are files of their mail. */
export const DRAWN_TYPES = [
  ...['image/png', 'image/x-png', 'image/apng', 'image/jpeg', 'image/jpg', 'image/pjpeg', 'image/gif'],
  ...['image/webp', 'image/avif', 'image/bmp', 'image/x-bmp', 'image/x-ms-bmp'],
]

/** Of picture tags alone: the reading pane takes a background only as a part, and not from the markup. */
const CID_REFERENCE = /(?<=\ssrc\s*=\s*["']?)cid:(<[^'"\s<>]{1,256}>|[^'"\s<>]{1,256})/gi
/** Of the data URLs together: the longer a body is, the longer takes every write of its row. The others stay `cid:` ones. */
const MAX_EMBEDDED_CHARS = 1024 * 1024

/** How the marker begins; the tokens follow, each with a blank on both sides, up to the closing quote. */
export const EMBEDDED_CIDS_META = '<meta name="zvcids" content="'

/** Replaced one after the other, the percent sign first. */
export const TOKEN_ESCAPES = [
  ['%', '%25'],
  [' ', '%20'],
  ['\t', '%09'],
  ['\n', '%0A'],
  ['\r', '%0D'],
  ['"', '%22'],
  ['&', '%26'],
  ['<', '%3C'],
  ['>', '%3E'],
] as const

/** A Content-ID as it is compared: without angle brackets and outer blanks, ASCII letters in lower case. */
function bareCid(value: string | null | undefined): string {
  const trimBlanks = (text: string) => text.replace(/^ +|(?<! ) +$/g, '')
  const bare = trimBlanks(trimBlanks(value ?? '').replace(/^[<>]+|(?<![<>])[<>]+$/g, ''))
  return bare.replace(/[A-Z]/g, letter => letter.toLowerCase())
}

function embeddedCidToken(cid: string | null | undefined): string {
  return TOKEN_ESCAPES.reduce((token, [char, escaped]) => token.replaceAll(char, escaped), bareCid(cid))
}

function embeddedCidsMarker(cids: readonly string[]): string {
  const tokens = cids.map(embeddedCidToken).filter(token => token !== '')
  return `${EMBEDDED_CIDS_META} ${tokens.join(' ')} ">`
}

/** The text between the quotes of a body's first marker; null without a complete marker. */
function embeddedCidsContent(body: string): string | null {
  const start = body.indexOf(EMBEDDED_CIDS_META)
  if (start < 0) return null
  const contentStart = start + EMBEDDED_CIDS_META.length
  const end = body.indexOf('"', contentStart)
  return end < 0 ? null : body.slice(contentStart, end)
}

interface PicturePart {
  cid?: string | null
  contentType: string
  content?: Buffer | null
}

/** A sender's own marker could hide attached files. */
export function withoutCidsMarkers(html: string): string {
  if (!MARKER_NAMES.test(html)) return html
  return replaceUpToLastGt(html, /<meta\b[^>]*>/gi, tag => (MARKER_NAMES.test(tag) ? '' : tag))
}

/**
 * The stored form of an HTML body without markers: its `cid:` pictures as data URLs, and the marker that names them.
 */
export function embedCidImages(
  html: string | null | undefined,
  parts: readonly PicturePart[],
  hasRoomFor: (picture: Buffer) => boolean = pictureRoom(),
): string | null {
  if (!html) return null
  const pictures = new Map<string, PicturePart>()
  for (const part of parts) {
    const key = cidKey(part.cid)
    const type = part.contentType.toLowerCase()
    if (key && !pictures.has(key) && DRAWN_TYPES.includes(type)) pictures.set(key, part)
  }
  if (pictures.size === 0) return html

  const urls = new Map<PicturePart, string>()
  let room = MAX_EMBEDDED_CHARS
  const embedded = html.replace(CID_REFERENCE, (reference, cid: string) => {
    const part = pictures.get(cidKey(cid))
    if (!part?.content?.length) return reference
    if (part.content.length > room) return reference
    const url = urls.get(part) ?? `data:${part.contentType};base64,${part.content.toString('base64')}`
    // The pane would leave it out, and nothing would tell that it is missing.
    if (url.length > room || !hasRoomFor(part.content)) return reference
    room -= url.length
    urls.set(part, url)
    return url
  })
  return urls.size === 0 ? html : embedded + embeddedCidsMarker([...urls.keys()].map(({ cid }) => cid!))
}

/** The Content-IDs that a body's marker names, in the form that `cidKey` compares. */
export function embeddedCidKeys(body: string | null | undefined): Set<string> {
  const keys = (embeddedCidsContent(body ?? '') ?? '').split(' ').map(token => {
    try {
      return cidKey(decodeURIComponent(token))
    } catch {
      return ''
    }
  })
  return new Set(keys.filter(key => key !== ''))
}
