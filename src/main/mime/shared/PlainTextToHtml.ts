interface FlowOptions {
  /** The text is format=flowed (RFC 3676) and its soft line breaks are not joined yet. */
  flowed: boolean
  delSp?: boolean
}

interface Paragraph {
  /** The number of quote marks. */
  depth: number
  parts: string[]
}

/** A text of nothing but quote marks would become a page many times as large. */
const MAX_QUOTE_DEPTH = 50
const MAX_QUOTES = 10_000

/** Letters beyond ASCII only of scripts that put a blank behind an address: Japanese goes on right there. */
const URL_CHAR = String.raw`\w\-.~:?#@!$&'()*+,;=%/\u00c0-\u024f\u0386-\u052f\u05d0-\u05ea\u0620-\u064a`
const LOCAL_PART_CHAR = String.raw`[\w.%+-]`
const ADDRESS = String.raw`${LOCAL_PART_CHAR}+@[a-z0-9.-]+\.[a-z]{2,}`
// The look-behind keeps a long word without "@" from being read again from each of its letters.
const LINK_RE = new RegExp(
  String.raw`https?://[${URL_CHAR}[\]]+|(?<!${LOCAL_PART_CHAR})(${ADDRESS})|\bwww\.[${URL_CHAR}]*`,
  'gi',
)
const ADDRESS_HERE = new RegExp(`(${ADDRESS})`, 'iy')
const SIGNATURE_SEPARATOR = '-- '

/** Escaped text with links, line breaks and quoted lines as nested blockquotes. */
export function plainTextToHtml(text: string | null | undefined): string {
  if (!text) return ''
  let html = ''
  let open = 0
  let quotes = 0
  for (const paragraph of paragraphsOf(text, { flowed: false })) {
    const { parts } = paragraph
    const depth = quotes < MAX_QUOTES ? Math.min(paragraph.depth, MAX_QUOTE_DEPTH) : open
    quotes += Math.abs(depth - open)
    html += depth > open ? '<blockquote>'.repeat(depth - open) : '</blockquote>'.repeat(open - depth)
    open = depth
    const line = parts.join('')
    html += line.trim() ? `${linkify(line)}<br>` : '<br>'
  }
  return (html + '</blockquote>'.repeat(open)).replace(/(?:<br>){3,}/g, '<br><br>')
}

/** Flowed text as its reader sees it: one line for each paragraph. */
export function unflowText(text: string | null | undefined, delSp = false): string {
  if (!text) return ''
  return paragraphsOf(text, { flowed: true, delSp })
    .map(({ depth, parts }) => (depth > 0 ? `${'>'.repeat(depth)} ` : '') + parts.join(''))
    .join('\n')
}

/** A ">" that is further in is the text's own, such as the end of a tag. */
function paragraphsOf(text: string, { flowed, delSp }: FlowOptions): Paragraph[] {
  const paragraphs: Paragraph[] = []
  let continued: Paragraph | null = null
  for (const line of text.split(/\r\n?|\n/)) {
    const quote = (flowed ? /^ {0,2}(>+)\s?/ : /^ ?(>+)\s?/).exec(line)
    const depth = quote?.[1]?.length ?? 0
    let content = line.slice(quote?.[0].length)
    const isBlank = content.trim() === ''
    if (flowed && !isBlank && content.startsWith(' ')) content = content.slice(1)
    const isSeparator = content === SIGNATURE_SEPARATOR

    if (continued?.depth === depth && !isBlank && !isSeparator) {
      const previous = continued.parts.pop()!
      continued.parts.push(delSp ? previous.replace(/ $/, '') : `${previous.trimEnd()} `, content)
    } else {
      paragraphs.push({ depth, parts: [content] })
    }
    continued = flowed && !isSeparator && /\S\s/.test(content.slice(-2)) ? paragraphs.at(-1)! : null
  }
  return paragraphs
}

function linkify(text: string): string {
  let html = ''
  let position = 0
  let afterAddress = false
  while (true) {
    ADDRESS_HERE.lastIndex = LINK_RE.lastIndex = position
    const match: RegExpExecArray | null =
      (afterAddress ? ADDRESS_HERE.exec(text) : null) ?? LINK_RE.exec(text)
    if (!match) return html + escapeHtml(text.slice(position))
    const [found, address]: string[] = match
    html += escapeHtml(text.slice(position, match.index))
    html += address ? `<a href="mailto:${address}">${address}</a>` : webLink(found!)
    position = match.index + found!.length
    afterAddress = address !== undefined
  }
}

function webLink(found: string): string {
  const url = trimUrlTail(found)
  if (!/^(?:https?:\/\/|www\.)\S/i.test(url)) return escapeHtml(found)
  const href = /^https?:/i.test(url) ? url : `http://${url}`
  const anchor = `<a href="${escapeHtml(href)}" target="_blank" rel="noreferrer noopener">${escapeHtml(url)}</a>`
  return anchor + escapeHtml(found.slice(url.length))
}

/** Punctuation behind an address belongs to the sentence, and so does a ")" that the address did not open. */
function trimUrlTail(url: string): string {
  let unopened = url.split(')').length - url.split('(').length
  let end = url.length
  while (end > 0 && (".,;:!?'*".includes(url[end - 1]!) || (url[end - 1] === ')' && unopened-- > 0))) end--
  return url.slice(0, end)
}

/** For text between tags; in an attribute only for what holds no double quote, as a link. */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>]/g, mark => (mark === '&' ? '&amp;' : mark === '<' ? '&lt;' : '&gt;'))
}
