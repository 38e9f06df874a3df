export interface StartTag {
  tag: string
  /** Where it begins in the HTML. */
  index: number
}

/**
 * The start tags that `opener` (a global pattern such as /<img\b/gi) begins, each up to the first ">" outside a quoted
 * value. A quote that never closes counts as an ordinary character. One pass, whatever a sender has written.
 */
export function* startTags(html: string, opener: RegExp): Generator<StartTag> {
  const starts = new RegExp(opener)
  const valueOrEnd = /=\s*["']|>/g
  for (let start = starts.exec(html); start; start = starts.exec(html)) {
    valueOrEnd.lastIndex = starts.lastIndex
    let found = valueOrEnd.exec(html)
    while (found && found[0] !== '>') {
      const close = html.indexOf(found[0].at(-1)!, valueOrEnd.lastIndex)
      if (close >= 0) valueOrEnd.lastIndex = close + 1
      found = valueOrEnd.exec(html)
    }
    if (!found) return
    starts.lastIndex = valueOrEnd.lastIndex
    yield { tag: html.slice(start.index, valueOrEnd.lastIndex), index: start.index }
  }
}

/** `tags` are some of the HTML, in their order. */
export function rewriteTags<Tag extends StartTag>(
  html: string,
  tags: Iterable<Tag>,
  rewrite: (found: Tag) => string,
): string {
  let result = ''
  let position = 0
  for (const found of tags) {
    result += html.slice(position, found.index) + rewrite(found)
    position = found.index + found.tag.length
  }
  return result + html.slice(position)
}
