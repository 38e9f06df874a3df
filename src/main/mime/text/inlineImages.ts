import { OWN_INLINE_CID_SUFFIX } from '../EmbeddedCidImages.ts'
import { cidKey } from '../shared/cidImages.ts'
import { rewriteTags, type StartTag, startTags } from '../shared/startTags.ts'

// A body that is being written holds its pictures as data URIs; on the wire they are parts named by `cid:`.

const IMG_TAG_START = /<img\b/gi
const SRC_ATTR_RE = /\ssrc\s*=\s*(?:"([^"]*)"|'([^']*)')/i
const DATA_URI_HEAD = /^data:(image\/[a-z0-9.+-]+);base64,/i

const CHECKED_LENGTH = 4096

const FNV_PRIME = 16777619
const HASH_SEEDS = [2166136261, 2538058380]
const EXTENSIONS = new Map([
  ['jpeg', 'jpg'],
  ['svg+xml', 'svg'],
])

interface DataUriImage extends StartTag {
  contentType: string
  base64: string
}

/** As the message composer takes it. */
interface InlineImageAttachment {
  filename: string
  cid: string
  content: string
  encoding: 'base64'
  contentType: string
  contentDisposition: 'inline'
}

type Html = string | null | undefined

function findDataUriImages(html: Html): DataUriImage[] {
  if (!html?.includes('data:image')) return []
  return [...startTags(html, IMG_TAG_START)].flatMap(({ tag, index }) => {
    const source = sourceOf(tag)
    const head = DATA_URI_HEAD.exec(source)
    const base64 = head ? source.slice(head[0].length).replace(/\s+/g, '') : ''
    return head && isPlausibleBase64(base64)
      ? [{ tag, index, contentType: head[1]!.toLowerCase(), base64 }]
      : []
  })
}

/** The decoded size of the pictures, which count towards the limit for attachments. Of a long one, only the beginning is checked. */
export function estimateInlineImageBytes(html: Html): number {
  if (!html?.includes('data:image')) return 0
  return startTags(html, IMG_TAG_START).reduce((sum, { tag }) => {
    const source = sourceOf(tag)
    const base64 = source.slice(DATA_URI_HEAD.exec(source)?.[0].length ?? source.length)
    const beginning = base64.slice(0, CHECKED_LENGTH).replace(/\s+/g, '')
    const isLong = base64.length > CHECKED_LENGTH
    const isPicture = isLong ? /^[\w+/]+$/.test(beginning) : isPlausibleBase64(beginning)
    return isPicture ? sum + Buffer.byteLength(isLong ? base64 : beginning, 'base64') : sum
  }, 0)
}

/** Turns the pictures into parts. Equal pictures share one part, and always get the same Content-ID. */
export function extractInlineImages(html: Html): { html: string; attachments: InlineImageAttachment[] } {
  const parts = new Map<string, InlineImageAttachment>()
  const rewritten = rewriteTags(html ?? '', findDataUriImages(html), ({ tag, contentType, base64 }) => {
    const cid = `${contentHash(base64)}${base64.length.toString(16)}${OWN_INLINE_CID_SUFFIX}`
    if (!parts.has(cid)) {
      const filename = `inline-${parts.size + 1}.${extensionForContentType(contentType)}`
      parts.set(cid, {
        filename,
        cid,
        content: base64,
        encoding: 'base64',
        contentType,
        contentDisposition: 'inline',
      })
    }
    return tag.replace(sourceOf(tag), `cid:${cid}`)
  })
  return { html: rewritten, attachments: [...parts.values()] }
}

/** Removes the pictures that refer to a part which the message will not have. */
export function stripDanglingCidImages(html: Html, knownCids: ReadonlySet<string>): string {
  if (!html?.includes('cid:')) return html ?? ''
  const known = new Set([...knownCids].map(cidKey))
  return rewriteTags(html, startTags(html, IMG_TAG_START), ({ tag }) => {
    const source = sourceOf(tag)
    return /^cid:/i.test(source) && !known.has(cidKey(source)) ? '' : tag
  })
}

function sourceOf(tag: string): string {
  const match = SRC_ATTR_RE.exec(tag)
  return match?.[1] ?? match?.[2] ?? ''
}

function isPlausibleBase64(payload: string): boolean {
  return payload.length % 4 === 0 && /^[A-Za-z0-9+/]+={0,2}$/.test(payload)
}

/** Two FNV-1a hashes with different seeds. */
function contentHash(payload: string): string {
  return HASH_SEEDS.map(seed => {
    let hash = seed
    for (let index = 0; index < payload.length; index++)
      hash = Math.imul(hash ^ payload.charCodeAt(index), FNV_PRIME)
    return (hash >>> 0).toString(16).padStart(8, '0')
  }).join('')
}

function extensionForContentType(contentType: string): string {
  const subtype = contentType.slice('image/'.length)
  return EXTENSIONS.get(subtype) ?? (subtype.replace(/[^a-z0-9]/g, '') || 'bin')
}
