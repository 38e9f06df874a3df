import { decodeHTML } from 'entities'
import { isPlaceholderBody } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { isEncryptedNoticeBody } from '../shared/encryptedNotices.ts'

// The text of a stored body, which search, rules and previews read. Bodies come from anyone, so every step takes
// time in proportion to their length: nothing is searched for again that was once not found.

/** Elements whose content is no text. */
const INVISIBLE_ELEMENT_NAMES = ['style', 'script', 'head', 'title', 'xml']

const PGP_BLOCKS = ['MESSAGE', 'SIGNATURE', 'PUBLIC KEY BLOCK', 'PRIVATE KEY BLOCK']
const SIGNED_MESSAGE_HEADER = /-----BEGIN PGP SIGNED MESSAGE-----[^\S\n]*\n(?:Hash:[^\n]*\n)?/g

export function textOfHtml(html: string): string {
  return decodeHTML(withoutTags(replaceImagesByAlt(withoutInvisibleElements(cutOut(html, '<!--', '-->')))))
}

/** '' for a marker, and for a body that says only that the mail stayed encrypted. */
export function mailBodySearchText(body: unknown): string {
  if (typeof body !== 'string' || isPlaceholderBody(body) || isEncryptedNoticeBody(body)) return ''
  let text = textOfHtml(body)
  for (const kind of PGP_BLOCKS) {
    text = cutOut(text, `-----BEGIN PGP ${kind}-----`, `-----END PGP ${kind}-----`)
  }
  return foldInvisibleGaps(text.replace(SIGNED_MESSAGE_HEADER, ''))
    .replace(/\r\n?/g, '\n')
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** Puts `gap` for whatever stands from `start` to the next `end`, both included. */
export function cutOut(text: string, start: string, end: string, gap = ' '): string {
  let kept = ''
  let position = 0
  while (true) {
    const from = text.indexOf(start, position)
    const to = from < 0 ? -1 : text.indexOf(end, from + start.length)
    if (to < 0) return kept + text.slice(position)
    kept += text.slice(position, from) + gap
    position = to + end.length
  }
}

export function withoutInvisibleElements(html: string, gap = ' '): string {
  const opening = new RegExp(`<(${INVISIBLE_ELEMENT_NAMES.join('|')})\\b`, 'gi')
  const unclosed = new Set<string>()
  let kept = ''
  let position = 0
  for (let match = opening.exec(html); match; match = opening.exec(html)) {
    const name = match[1]!.toLowerCase()
    if (unclosed.has(name)) continue
    const contentStart = html.indexOf('>', opening.lastIndex)
    if (contentStart < 0) break
    const closing = new RegExp(`</${name}\\s*>`, 'gi')
    closing.lastIndex = contentStart
    if (!closing.test(html)) {
      unclosed.add(name)
      continue
    }
    kept += html.slice(position, match.index) + gap
    position = closing.lastIndex
    opening.lastIndex = position
  }
  return kept + html.slice(position)
}

/** Takes out what may change the looks in the middle of a word: "Wel<b>come</b>." is "Welcome.". */
export function withoutWordTags(html: string): string {
  return html.replace(
    /<\/?(?:abbr|b|big|cite|code|del|em|font|i|ins|kbd|mark|s|small|span|strike|strong|sub|sup|tt|u|wbr)(?:\s[^>]*)?\/?>/gi,
    '',
  )
}

/** Line breaks stay; a "<" that begins no tag is text. */
function withoutTags(html: string): string {
  // Behind the last ">" no tag can end.
  const end = html.lastIndexOf('>') + 1
  const tagged = withoutWordTags(html.slice(0, end))
    .replace(/<br\b[^>]*>/gi, '\n')
    .replace(/<\/(?:p|h[1-6])\s*>/gi, '\n\n')
    .replace(/<\/(?:div|li|tr|table|ul|ol|blockquote|pre)\s*>/gi, '\n')
    .replace(/<(?:\/?[a-z]|!|\?)[^>]*>/gi, ' ')
  return tagged + html.slice(end)
}

/** Every image that has a text of its own becomes that text. */
function replaceImagesByAlt(html: string): string {
  const end = html.lastIndexOf('>')
  const image = /<img\b/gi
  const unclosedQuotes = new Set<string>()
  let result = ''
  let position = 0
  for (let match = image.exec(html); match && image.lastIndex <= end; match = image.exec(html)) {
    const tagEnd = html.indexOf('>', image.lastIndex)
    const found = altOf(html, image.lastIndex, tagEnd, end, unclosedQuotes)
    image.lastIndex = found ? found.imageEnd : tagEnd + 1
    if (!found) continue
    result += `${html.slice(position, match.index)} ${found.alt} `
    position = found.imageEnd
  }
  return result + html.slice(position)
}

/** A quoted text may hold a ">". `unclosedQuotes` are those that no later text closes any more. */
function altOf(
  html: string,
  start: number,
  tagEnd: number,
  end: number,
  unclosedQuotes: Set<string>,
): { alt: string; imageEnd: number } | null {
  for (const attribute of html.slice(start, tagEnd).matchAll(/\salt\s*=\s*/gi)) {
    const valueStart = start + attribute.index + attribute[0].length
    const quote = html[valueStart]!
    if (['"', "'"].includes(quote) && !unclosedQuotes.has(quote)) {
      const valueEnd = html.indexOf(quote, valueStart + 1)
      if (valueEnd >= 0 && valueEnd < end) {
        const alt = html.slice(valueStart + 1, valueEnd)
        return { alt, imageEnd: html.indexOf('>', valueEnd) + 1 }
      }
      unclosedQuotes.add(quote)
    }
    const [bare] = /^[^\s>]*/.exec(html.slice(valueStart, tagEnd))!
    if (bare !== '') return { alt: bare, imageEnd: tagEnd + 1 }
  }
  return null
}

/** Characters of no width, which senders put between words and into them. Joiners belong to the writing. */
export function foldInvisibleGaps(text: string): string {
  return text.replaceAll('\u00AD', '').replace(/\u200B|\u2060|\uFEFF|\u034F/g, ' ')
}
