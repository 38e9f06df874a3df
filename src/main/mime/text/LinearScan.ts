// Senders can shape a body or a header so that a backtracking regular expression takes minutes. These functions
// give the results of such expressions in time linear in the input: nothing is searched for again that was once
// not found.

type Replacement = string | ((match: string, ...captures: string[]) => string)

/** Words are runs of anything but white space and angle brackets. */
const TOKENS = /[^\s<>]+/g

/** `text.replace(pattern, …)` for a pattern whose matches end with ">": behind the last one none can lie. */
export function replaceUpToLastGt(text: string, pattern: RegExp, replacement: Replacement): string {
  const end = text.lastIndexOf('>') + 1
  return text.slice(0, end).replace(pattern, replacement as string) + text.slice(end)
}

/** Puts `replacement` for whole elements with their content, by tag name in any case. */
export function replaceElements(html: string, names: readonly string[], replacement: string): string {
  const opening = new RegExp(`<(${names.join('|')})\\b`, 'gi')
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
    kept += html.slice(position, match.index) + replacement
    position = opening.lastIndex = closing.lastIndex
  }
  return kept + html.slice(position)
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
