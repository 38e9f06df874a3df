import { rewriteTags, startTags } from './startTags.ts'

// Finds and fills the pictures that an HTML body names by Content-ID. Pure, so that pages can use it too.

const CID_SOURCE = /(\ssrc\s*=\s*)(?:"cid:([^"]*)"|'cid:([^']*)'|cid:([^\s"'>]*))/i
const CID_BACKGROUND =
  /(?<=\sbackground\s*=\s*["']?|url\((?:["']|&quot;)?)cid:[^\s"'()<>]{1,1000}?(?=&quot;|[\s"')>])/gi
/** A small message can name a picture a million times. The tags behind these stay as they are. */
const MAX_PICTURES = 2_000
const SAFE_PICTURE_URL = /^data:image\/[a-z0-9.+-]+;base64,[A-Za-z0-9+/]+={0,2}$/
const CLAIMABLE_IMAGE_URL = /^data:image\/(?:png|jpg|p?jpeg|gif|webp|bmp);/

/** Whether a URL is a picture in base64 and nothing else, so that it can stand in an attribute as it is. */
export function isSafePictureUrl(url: unknown): url is string {
  return typeof url === 'string' && SAFE_PICTURE_URL.test(url)
}

export function isSaveableDataImageUrl(url: unknown): url is string {
  return isSafePictureUrl(url) && CLAIMABLE_IMAGE_URL.test(url)
}

export function withoutCidBrackets(cid: string): string {
  return cid.replace(/^<|>$/g, '')
}

/** A reference and a stored Content-ID name the same picture when their keys are equal. */
export function cidKey(reference: string | null | undefined): string {
  let text = (reference ?? '').trim().replace(/^cid:/i, '').trim().replaceAll('&amp;', '&')
  try {
    text = decodeURIComponent(text)
  } catch {
    // A "%" that is no escape belongs to the id.
  }
  return withoutCidBrackets(text).trim().toLowerCase()
}

/** The keys of the pictures that a body refers to, each once. */
export function findCidImageRefs(html: string | null | undefined): string[] {
  return replaceCidImages(html, () => null, 'keep').unresolved
}

/** Also those behind the text. */
export function findShownCids(html: string | null | undefined): string[] {
  const backgrounds = html?.match(CID_BACKGROUND)?.slice(0, MAX_PICTURES) ?? []
  return [...new Set([...findCidImageRefs(html), ...backgrounds.map(cidKey)])]
}

/** Puts the data URL that `lookup` returns for the key of each reference; any other answer counts as none. */
export function replaceCidImages(
  html: string | null | undefined,
  lookup: (key: string) => string | null | undefined,
  unanswered: 'keep' | 'remove',
): { html: string; unresolved: string[] } {
  if (!html || !/cid:/i.test(html)) return { html: html ?? '', unresolved: [] }
  const unresolved = new Set<string>()
  const tags = startTags(html, /<img\b/gi).take(MAX_PICTURES)
  const replaced = rewriteTags(html, tags, ({ tag }) => {
    const source = CID_SOURCE.exec(tag)
    if (!source) return tag
    const key = cidKey(source[2] ?? source[3] ?? source[4])
    const url = lookup(key)
    if (isSafePictureUrl(url)) return tag.replace(CID_SOURCE, () => `${source[1]}"${url}"`)
    unresolved.add(key)
    return unanswered === 'keep' ? tag : ''
  })
  return { html: replaced, unresolved: [...unresolved].filter(Boolean) }
}
