// How a browser tells tags, comments and text apart, whatever a sender wrote. Each pattern is tried at one place of the
// text alone, so that reading it takes time in proportion to its length.

const COMMENT = /<!--(?:-?>|[\s\S]*?(?:--!?>|$))|<(?:[!?]|\/(?![a-z]))[^>]*(?:>|$)/iy
const TAG_NAME = /<(\/?)([a-z][^\t\n\f\r />]*)/iy
/** A quote counts only where a value begins. */
const ATTRIBUTE =
  /[\t\n\f\r /]*([^\t\n\f\r />][^\t\n\f\r />=]*)(?:[\t\n\f\r ]*=[\t\n\f\r ]*("[^"]*(?:"|$)|'[^']*(?:'|$)|[^\t\n\f\r >]*))?/y
const TAG_END = /[\t\n\f\r /]*(>|$)/y
const TEXT_ONLY = new Set('style script title textarea xmp iframe noembed noframes'.split(' '))

/** Whether such an element holds text alone, up to its end tag. */
export const isTextOnly = (name: string) => TEXT_ONLY.has(name)

/** The end tag of such an element, or the end of the text. */
function endOfTextOnly(html: string, name: string, start: number): number {
  const close = new RegExp(`</${name}(?=[\\s/>])`, 'gi')
  close.lastIndex = start
  return close.exec(html)?.index ?? html.length
}

export interface HtmlTag {
  kind: 'start' | 'end'
  name: string
  /** Name and value, the latter as written. To be read before the next token, if at all. */
  attributes: Iterable<RegExpExecArray>
}

/** What stands up to the end tag of an element that holds text alone. */
interface HeldText {
  kind: 'held'
  name: string
  text: string
}

/** Texts, tags and the contents of style sheets and their like, in their order, without the comments. */
export function* htmlTokens(html: string): Generator<string | HtmlTag | HeldText> {
  let position = 0
  const matchHere = (pattern: RegExp) => {
    pattern.lastIndex = position
    const match = pattern.exec(html)
    if (match) position = pattern.lastIndex
    return match
  }
  function* attributes() {
    for (let match = matchHere(ATTRIBUTE); match; match = matchHere(ATTRIBUTE)) yield match
  }

  while (position < html.length) {
    const next = html.indexOf('<', position)
    const end = next < 0 ? html.length : next
    if (end > position) yield html.slice(position, end)
    position = end
    if (next < 0 || matchHere(COMMENT)) continue
    const tag = matchHere(TAG_NAME)
    if (!tag) {
      yield '&lt;'
      position++
      continue
    }
    const kind = tag[1] ? 'end' : 'start'
    const name = tag[2]!.toLowerCase()
    yield { kind, name, attributes: attributes() }
    while (matchHere(ATTRIBUTE));
    matchHere(TAG_END)
    if (kind === 'end' || !isTextOnly(name)) continue
    const start = position
    position = endOfTextOnly(html, name, start)
    yield { kind: 'held', name, text: html.slice(start, position) }
  }
}
