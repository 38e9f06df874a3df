import { startTags } from '#main/mime/text/LinearScan.ts'
import { cutOut, withoutInvisibleElements } from '#main/mime/text/mailSearchText.ts'

/** What the checks look for. */
const CHECKED_TAG = /^<\/?(?:a|area|img|input)\b/i

/**
 * A mail's text with no other tags than the checks need, and none inside another. The parser takes minutes over a
 * hundred thousand tags that never close, and whoever wrote them would get no warning.
 */
export function flatHtml(html: string): string {
  const visible = withoutInvisibleElements(cutOut(html, '<!--', '-->', ''), '')
  const asText = (start: number, end?: number) => visible.slice(start, end).replaceAll('<', '&lt;')
  let flat = ''
  let position = 0
  for (const { tag, index } of startTags(visible, /<\/?[a-z]/gi)) {
    flat += asText(position, index)
    position = index + tag.length
    if (!CHECKED_TAG.test(tag)) continue
    // A link ends where the next one begins.
    flat += `${/^<a\b/i.test(tag) ? '</a>' : ''}<${tag.slice(1).replaceAll('<', '%3C')}`
  }
  return flat + asText(position)
}
