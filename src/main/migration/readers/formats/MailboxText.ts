// Addresses as settings files hold them: "Name <address>", alone or in lists.
import { decodeEncodedWords } from '#main/foundation/encodedWords.ts'
import type { ParsedAlias } from '../../importModel.ts'
import { uniqueByAddress, withName } from '../values.ts'

const ADDRESS = /^[^\s<>"@]+@[^\s<>"@]+$/

/** Null when the text holds no address. */
export function parseMailbox(text: string): ParsedAlias | null {
  const trimmed = text.trim()
  const bracket = trimmed.endsWith('>') ? trimmed.lastIndexOf('<') : -1
  const email = bracket < 0 ? trimmed : trimmed.slice(bracket + 1, -1).trim()
  if (!ADDRESS.test(email)) return null
  const name = bracket < 0 ? '' : decodeEncodedWords(unquote(trimmed.slice(0, bracket).trim())).trim()
  return withName(email, name)
}

export function unquote(name: string): string {
  const isQuoted = name.length >= 2 && name.startsWith('"') && name.endsWith('"')
  return isQuoted ? name.slice(1, -1).replace(/\\(.)/g, '$1') : name
}

/** Splits at the separators outside double quotes and angle brackets. Empty parts are kept. */
function splitOutsideQuotes(text: string, separator: string): string[] {
  const parts: string[] = []
  let start = 0
  let quoted = false
  let openBrackets = 0
  for (let at = 0; at < text.length; at++) {
    const char = text[at]
    if (char === '"') quoted = !quoted
    else if (quoted) at += char === '\\' ? 1 : 0
    else if (char === '<') openBrackets++
    else if (char === '>') openBrackets = Math.max(0, openBrackets - 1)
    else if (char === separator && openBrackets === 0) {
      parts.push(text.slice(start, at))
      start = at + 1
    }
  }
  parts.push(text.slice(start))
  return parts
}

/** Each address once, whatever its case. */
export function parseMailboxList(text: string): ParsedAlias[] {
  return uniqueByAddress(splitOutsideQuotes(text, ',').flatMap(part => parseMailbox(part) ?? []))
}
