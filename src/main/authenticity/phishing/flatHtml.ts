import {
  ATTRIBUTE,
  COMMENT,
  endOfTextOnly,
  TAG_END,
  TAG_NAME,
  TEXT_ONLY,
} from '#main/mime/shared/htmlTokens.ts'
import { PART_MARK } from '#main/mime/shared/partMark.ts'

/** What the checks look for. */
const CHECKED_TAGS = ['a', 'area', 'img', 'input']
const CHECKED_ATTRIBUTES = ['href', 'src', 'type', 'width', 'height']

/**
 * A mail's text with no other tags than the checks need, and none inside another. The parser takes minutes over a
 * hundred thousand tags that never close, and finds other links than the browser where a sender wants it to.
 */
export function flatHtml(html: string): string {
  return html.split(PART_MARK).map(flatPage).join('\n')
}

function flatPage(html: string): string {
  let flat = ''
  let position = 0
  const matchHere = (pattern: RegExp) => {
    pattern.lastIndex = position
    const match = pattern.exec(html)
    if (match) position = pattern.lastIndex
    return match
  }
  while (position < html.length) {
    const next = html.indexOf('<', position)
    const end = next < 0 ? html.length : next
    flat += html.slice(position, end)
    position = end
    if (next < 0 || matchHere(COMMENT)) continue
    const tag = matchHere(TAG_NAME)
    if (!tag) {
      flat += '&lt;'
      position++
      continue
    }
    const name = tag[2]!.toLowerCase()
    const attributes = new Map<string, string>()
    for (let match = matchHere(ATTRIBUTE); match; match = matchHere(ATTRIBUTE)) {
      const attribute = match[1]!.toLowerCase()
      if (CHECKED_ATTRIBUTES.includes(attribute) && !attributes.has(attribute))
        attributes.set(attribute, match[2] ?? '')
    }
    matchHere(TAG_END)
    // A link ends where the next one begins.
    if (name === 'a') flat += '</a>'
    if (tag[1]) continue
    if (CHECKED_TAGS.includes(name)) flat += `<${name}${Array.from(attributes, quoted).join('')}>`
    if (TEXT_ONLY.has(name)) position = endOfTextOnly(html, name, position)
  }
  return flat
}

function quoted([name, written]: [string, string]): string {
  const value = written.replace(/^(["'])(.*?)\1?$/s, '$2')
  return ` ${name}="${value.replaceAll('"', '&quot;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')}"`
}
