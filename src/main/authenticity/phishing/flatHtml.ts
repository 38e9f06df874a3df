import { type HtmlTag, htmlTokens } from '#main/mime/shared/htmlTokens.ts'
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
  for (const token of htmlTokens(html)) {
    if (typeof token === 'string') flat += token
    else if (token.kind !== 'held') {
      // A link ends where the next one begins.
      if (token.name === 'a') flat += '</a>'
      if (token.kind === 'start' && CHECKED_TAGS.includes(token.name)) flat += flatTag(token)
    }
  }
  return flat
}

function flatTag({ name, attributes }: HtmlTag): string {
  const checked = new Map<string, string>()
  for (const [, written, value = ''] of attributes) {
    const attribute = written!.toLowerCase()
    if (CHECKED_ATTRIBUTES.includes(attribute) && !checked.has(attribute)) checked.set(attribute, value)
  }
  return `<${name}${Array.from(checked, quoted).join('')}>`
}

function quoted([name, written]: [string, string]): string {
  const value = written.replace(/^(["'])(.*?)\1?$/s, '$2')
  return ` ${name}="${value.replaceAll('"', '&quot;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')}"`
}
