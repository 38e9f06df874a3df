import { decodeHTML } from 'entities'
import { isPlaceholderBody } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { isEncryptedNoticeBody } from '../shared/encryptedNotices.ts'
import { rewriteTags, startTags } from '../shared/startTags.ts'
import { replaceElements } from './LinearScan.ts'

// The text of a stored body, which search, rules and previews read. Bodies come from anyone, so every step takes
// time in proportion to their length: nothing is searched for again that was once not found.

/** Elements whose content is no text. */
const INVISIBLE_ELEMENT_NAMES = ['style', 'script', 'head', 'title', 'xml']

const ALT = /\salt\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/i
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
  return replaceElements(html, INVISIBLE_ELEMENT_NAMES, gap)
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
  return rewriteTags(html, startTags(html, /<img\b/gi), ({ tag }) => {
    const [, doubleQuoted, singleQuoted, bare] = ALT.exec(tag) ?? []
    const alt = doubleQuoted ?? singleQuoted ?? bare
    return alt === undefined ? tag : ` ${alt} `
  })
}

/** Characters of no width, which senders put between words and into them. Joiners belong to the writing. */
export function foldInvisibleGaps(text: string): string {
  return text.replaceAll('\u00AD', '').replace(/\u200B|\u2060|\uFEFF|\u034F/g, ' ')
}
