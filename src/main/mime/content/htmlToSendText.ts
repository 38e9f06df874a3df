import { decodeHTMLStrict } from 'entities'
import { cutOut, withoutInvisibleElements, withoutWordTags } from '../text/mailSearchText.ts'

// A converted quote waits under such a mark, which has no tag and no white space for the other rules to change.
const QUOTE_MARK = /\0Q(\d+)\0/g
/** Two spaces, which would be taken for the white space between tags. */
const INDENT = '\0I'
/** A blank that shows as it stands, and such a tab. All other white space may be joined or dropped. */
const KEPT_BLANK = '\x01'
const KEPT_TAB = '\x02'
const KEEPS_BLANKS = /white-space\s*:\s*(?:pre(?!-line)|break-spaces)/i
/** A line ends here unless one begins anyway. */
const LIST_END = '\0E'
/** A line begins here unless the one before it is still empty, or holds nothing but its bullet. */
const BLOCK_START = '\0B'
const BLOCK_STARTS = /<(?:div|p|h[1-6]|pre|table|hr)\b[^<>]*>/gi
const MOST_INDENTS = 20
/** Word processors put one into each cell of a table, and into each point of a list. */
const ONLY_PARAGRAPH =
  /(?<=<(?:t[dh]|li)\b[^<>]*>\s*)<(p|div|h[1-6])\b[^<>]*>((?:(?!<\/?(?:p|div|h[1-6]|t[dh]|li)\b).)*)<\/\1>(?=\s*<\/(?:t[dh]>|li>\s*<li\b))/gis

/** The text/plain alternative of an HTML body; '' when it has no text, and the caller then sends none. */
export function htmlToSendPlainText(html: string | null | undefined): string {
  if (!html) return ''
  const visible = withoutInvisibleElements(cutOut(html.replace(/[\0-\x02]/g, ''), '<!--', '-->', ''), '')
  const quotes: string[] = []
  const textOf = (fragment: string) =>
    htmlFragmentToText(fragment).replace(QUOTE_MARK, (_, n) => quotes[n] ?? '')

  // What was read of the body and of each quote that is still open.
  const levels = ['']
  for (const piece of withKeptBlanks(visible).split(/(<\/?blockquote\b[^<>]*>)/i)) {
    if (/^<blockquote\b/i.test(piece)) {
      levels.push(' ')
    } else if (/^<\/blockquote\b/i.test(piece) && levels.length > 1) {
      quotes.push(textOf(levels.pop()!).split('\n').map(quoteLine).join('\n'))
      const around = levels.pop()!
      // Between the answer to an earlier part of the mail and the next one.
      const gap = around.includes('\0Q') ? '\n\n' : '\n'
      levels.push(`${around}${gap}\0Q${quotes.length - 1}\0\n\n`)
    } else {
      levels[levels.length - 1] += piece
    }
  }
  return textOf(levels.join(''))
    .replace(/\n{3,}/g, '\n\n')
    .replace(/^\n+/, '')
    .trimEnd()
}

/** Code and patches mean nothing, or something else, without the blanks that their lines begin with. */
function withKeptBlanks(html: string): string {
  let holder = ''
  let depth = 0
  return html.replace(
    /<(\/?)([a-z][\w-]*)(?![\w-])([^<>]*)>|[^<]+/gi,
    (piece, slash: string, tag: string | undefined, attributes: string) => {
      if (tag === undefined)
        return depth > 0 ? piece.replaceAll(' ', KEPT_BLANK).replaceAll('\t', KEPT_TAB) : piece
      const name = tag.toLowerCase()
      if (depth > 0) {
        if (name === holder) depth += slash ? -1 : 1
      } else if (
        !slash &&
        (name === 'pre' || (KEEPS_BLANKS.test(attributes) && !/^(?:br|hr|img)$/.test(name)))
      ) {
        holder = name
        depth = 1
      }
      return piece
    },
  )
}

function quoteLine(line: string): string {
  const text = line.trimEnd()
  return text === '' || text.startsWith('>') ? `>${text}` : `> ${text}`
}

function htmlFragmentToText(html: string): string {
  const inLines = html.replace(ONLY_PARAGRAPH, '$2').replace(/<img\b[^<>]*>/gi, pictureText)
  const text = withListMarks(withLinkTargets(inLines))
    .replace(/<br\b[^<>]*>|<\/(?:div|pre|tr|table)>/gi, '\n')
    .replace(/<\/(?:p|h[1-6])>/gi, '\n\n')
    .replace(BLOCK_STARTS, BLOCK_START)
  return decodeHTMLStrict(withoutTags(text))
    .replace(/\r\n?/g, '\n')
    .replace(/[ \t]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/(?<=(?:^|\n)(?:(?:\0I)*(?:-|\d+\.) )?) ?(?:\0B ?)+/g, '')
    .replace(/ ?(?:\0B ?)+/g, '\n')
    .replace(/\0E(?=\s*(?:\n|\0E|$))/g, '')
    .replaceAll(LIST_END, '\n')
    .split('\n')
    .map(line => line.trimEnd())
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/^[ \n]+/, '')
    .trimEnd()
    .replaceAll(INDENT, '  ')
    .replace(/[\x01\u00a0]/g, ' ')
    .replaceAll(KEPT_TAB, '\t')
}

/** An item stands below that of the list around it. */
function withListMarks(html: string): string {
  /** The next number in each list that is open; null in one without numbers. */
  const open: (number | null)[] = []
  return html.replace(
    /<(\/?)(ul|ol|li)\b([^<>]*)>/gi,
    (_, isEnd: string, name: string, attributes: string) => {
      const given = /\s(?:start|value)\s*=\s*["']?(\d+)/i.exec(attributes)?.[1]
      if (name.toLowerCase() !== 'li') {
        if (!isEnd) open.push(name.toLowerCase() === 'ol' ? Number(given ?? 1) : null)
        else open.pop()
        return isEnd ? (open.length > 0 ? LIST_END : '\n') : ' '
      }
      if (isEnd) return ''
      const indent = INDENT.repeat(Math.min(Math.max(0, open.length - 1), MOST_INDENTS))
      const next = open.at(-1) ?? null
      if (next === null) return `\n${indent}- `
      const number = Number(given ?? next)
      open[open.length - 1] = number + 1
      return `\n${indent}${number}. `
    },
  )
}

function withoutTags(html: string): string {
  const end = html.lastIndexOf('>') + 1
  const tagged = withoutWordTags(html.slice(0, end)).replace(/<[^>]+>/g, ' ')
  return tagged + html.slice(end)
}

function pictureText(tag: string): string {
  const alt = oneLine(/\salt\s*=\s*(["'])(.*?)\1/is.exec(tag)?.[2] ?? '')
  return alt ? ` [${alt}] ` : ' '
}

/** Puts the target of each link behind its label, unless the label says it already. */
function withLinkTargets(html: string): string {
  return html.replace(
    /<a\s([^<>]*)>((?:(?!<a\s).)*?)<\/a>/gis,
    (link, attributes: string, content: string) => {
      const href = /(?:^|\s)href\s*=\s*(["'])(.*?)\1/is.exec(attributes)?.[2]?.trim()
      if (href === undefined) return link
      if (!/^(?:https?|mailto):/i.test(href)) return content
      const target = href.replace(/^mailto:/i, '')
      const label = oneLine(withoutTags(content).replace(/&nbsp;/gi, ' '))
      if (label === '') return ` ${target} `
      return label === href || label === target ? content : `${content} (${target})`
    },
  )
}

function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}
