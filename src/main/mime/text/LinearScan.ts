// Senders can shape a body or a header so that a backtracking regular expression takes minutes. These functions
// give the results of such expressions in time linear in the input: nothing is searched for again that was once
// not found.

type Replacement = string | ((match: string, ...captures: string[]) => string)

/** Words are runs of anything but white space and angle brackets. */
const TOKENS = /[^\s<>]+/g

/** `text.replace(pattern, …)` for a pattern whose matches end with ">": behind the last one none can lie. */
export function replaceUpToLastGt(text: string, pattern: RegExp, replacement: Replacement): string {
  const end = text.lastIndexOf('>') + 1
  const head = text.slice(0, end)
  const replaced =
    typeof replacement === 'string' ? head.replace(pattern, replacement) : head.replace(pattern, replacement)
  return replaced + text.slice(end)
}

/** The HTML up to its first comment that never ends; a browser shows nothing behind it. */
export function cutAtUnclosedComment(html: string): string {
  const unclosed = html.indexOf('<!--', Math.max(0, html.lastIndexOf('-->') - 3))
  return unclosed < 0 ? html : html.slice(0, unclosed)
}

interface NamedBlockSpec {
  /** A global pattern that finds the starts; its first capture is the block's name. */
  opener: RegExp
  /** What the end of a block of that name is looked for by. */
  key(name: string): string
  /** Where the body begins, given the position behind the start. Null or -1 ends the whole search. */
  openEnd(text: string, from: number): number | null
  /** The position behind the block's end; null or -1 when it has none. */
  closeEnd(text: string, key: string, from: number): number | null
}

/** Replaces every block from a start to the first end of the same name. */
function replaceNamedBlocks(text: string, spec: NamedBlockSpec, replacement: string): string {
  const opener = new RegExp(spec.opener)
  const endless = new Set<string>()
  let result = ''
  let position = 0
  for (let match = opener.exec(text); match; match = opener.exec(text)) {
    opener.lastIndex = match.index + 1
    const key = spec.key(match[1]!)
    if (endless.has(key)) continue
    const bodyStart = spec.openEnd(text, match.index + match[0].length) ?? -1
    if (bodyStart < 0) break
    const end = spec.closeEnd(text, key, bodyStart) ?? -1
    if (end < 0) {
      endless.add(key)
      continue
    }
    result += text.slice(position, match.index) + replacement
    position = end
    opener.lastIndex = end
  }
  return result + text.slice(position)
}

/** Replaces whole elements with their content, by tag name in any case. */
export function replaceElements(text: string, names: readonly string[], replacement: string): string {
  const elements: NamedBlockSpec = {
    opener: new RegExp(`<(${names.join('|')})\\b`, 'gi'),
    key: name => name.toLowerCase(),
    openEnd: (html, from) => html.indexOf('>', from) + 1 || null,
    closeEnd: (html, name, from) => {
      const closing = new RegExp(`</${name}\\s*>`, 'gi')
      closing.lastIndex = from
      return closing.test(html) ? closing.lastIndex : null
    },
  }
  return replaceNamedBlocks(text, elements, replacement)
}

export function stripTrailingNuls(value: string): string {
  let end = value.length
  while (value[end - 1] === '\0') end--
  return value.slice(0, end)
}

/** The first non-empty text between "<" and the next ">". */
export function firstAngleBracketContent(value: string): string | null {
  for (let open = value.indexOf('<'); open >= 0; open = value.indexOf('<', open + 2)) {
    const close = value.indexOf('>', open)
    if (close < 0) return null
    if (close > open + 1) return value.slice(open + 1, close)
  }
  return null
}

export function hasInnerAt(word: string): boolean {
  const at = word.indexOf('@', 1)
  return at > 0 && at < word.length - 1
}

/** The first word with an "@" inside; `words` is a global pattern of runs of characters. */
export function firstAddressLikeToken(value: string, words: RegExp = TOKENS): string | null {
  for (const [word] of value.matchAll(words)) {
    if (hasInnerAt(word)) return word
  }
  return null
}

export function addressInHeaderValue(value: string): string | null {
  return firstAngleBracketContent(value) ?? firstAddressLikeToken(value)
}

/** Replaces every double-quoted string, quotes included; a backslash takes the next character along. */
export function replaceQuotedStrings(text: string, replace: (quoted: string) => string): string {
  let result = ''
  let position = 0
  let open = text.indexOf('"')
  while (open >= 0) {
    const stop = endOfQuotedString(text, open)
    if (text[stop] === '"') {
      result += text.slice(position, open) + replace(text.slice(open, stop + 1))
      position = stop + 1
    }
    open = text.indexOf('"', stop + 1)
  }
  return result + text.slice(position)
}

/** The closing quote, a backslash that escapes nothing, or the end of the text. */
function endOfQuotedString(text: string, open: number): number {
  let index = open + 1
  while (index < text.length && text[index] !== '"') {
    if (text[index] !== '\\') index++
    else if ('\n\r\u2028\u2029'.includes(text[index + 1] ?? '\n')) break
    else index += 2
  }
  return index
}

/**
 * The start tags that `opener` (a global pattern such as /<img\b/gi) begins, each up to the first ">" outside
 * quotes. A quote that never closes counts as an ordinary character.
 */
export function* startTags(html: string, opener: RegExp): Generator<{ tag: string; index: number }> {
  const starts = new RegExp(opener)
  const marks = /["'>]/g
  const lastOf: Record<string, number> = { '"': html.lastIndexOf('"'), "'": html.lastIndexOf("'") }
  for (let start = starts.exec(html); start; start = starts.exec(html)) {
    marks.lastIndex = starts.lastIndex
    let mark = marks.exec(html)
    while (mark && mark[0] !== '>') {
      if (mark.index < lastOf[mark[0]]!) marks.lastIndex = html.indexOf(mark[0], mark.index + 1) + 1
      mark = marks.exec(html)
    }
    if (!mark) return
    starts.lastIndex = mark.index + 1
    yield { tag: html.slice(start.index, mark.index + 1), index: start.index }
  }
}
