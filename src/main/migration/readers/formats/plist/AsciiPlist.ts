// The old text form of property lists: { key = value; list = (a, "b"); data = <0fbd>; }
import type { Dictionary } from '../../values.ts'

const MAX_DEPTH = 100
const ASCII_ESCAPES: Record<string, string> = {
  a: '\x07',
  b: '\b',
  f: '\f',
  n: '\n',
  r: '\r',
  t: '\t',
  v: '\v',
}

/** Every scalar is a text, except ":true" and ":false". Throws at the first fault. */
export function parseAsciiPlist(text: string): unknown {
  // One cursor serves every function below. Each reads at this offset and leaves it behind what it
  // took, so the order of calls is the grammar, and an error reports where reading stopped.
  let at = 0

  function fail(problem: string): never {
    throw new Error(`Property list: ${problem} at offset ${at}`)
  }

  // Matches only at the cursor, which needs the sticky flag: without it, lastIndex is ignored and
  // the search would start at the front of the text. No match gives undefined and moves nothing.
  function take(sticky: RegExp): string | undefined {
    sticky.lastIndex = at
    const found = sticky.exec(text)?.[0]
    at += found?.length ?? 0
    return found
  }

  /** The next character behind white space and comments; undefined at the end. */
  function peek(): string | undefined {
    for (;;) {
      if (text.startsWith('/*', at)) {
        const end = text.indexOf('*/', at + 2)
        if (end < 0) fail('comment without an end')
        at = end + 2
      } else if (!take(/\s+|\/\/[^\r\n]*/y)) return text[at]
    }
  }

  function skip(char: string): boolean {
    const found = peek() === char
    if (found) at++
    return found
  }

  /** Reads the members behind an opening bracket. The last one needs no separator. */
  function members<T>(name: string, separator: string, closing: string, read: () => T): T[] {
    const found: T[] = []
    // Looking for the closing bracket first admits both an empty list and a separator behind the
    // last member, as in "(x, )".
    while (!skip(closing)) {
      if (peek() === undefined) fail(`${name} without an end`)
      found.push(read())
      // At the end of the text this check passes on purpose, so that the next turn reports the
      // missing bracket instead of a missing separator.
      if (!skip(separator) && (peek() ?? closing) !== closing) fail(`"${separator}" expected`)
    }
    return found
  }

  function dictionary(depth: number): Dictionary {
    const entries = members('dictionary', ';', '}', () => {
      const key = quoted() ?? word()
      if (!skip('=')) fail('"=" expected')
      return [key, value(depth + 1)]
    })
    // A repeated key keeps its last value, and "__proto__" becomes an ordinary entry.
    return Object.fromEntries(entries)
  }

  function data(): Buffer {
    const digits = (take(/[^>]*>/y) ?? fail('data without an end')).slice(0, -1).replace(/\s+/g, '')
    // Checked beforehand because Buffer.from would silently stop at the first pair that is not
    // hex.
    if (digits.length % 2 || /[^\da-f]/i.test(digits)) fail('data is not hex digits')
    return Buffer.from(digits, 'hex')
  }

  function escaped(): string | undefined {
    // Longest forms come first: "\U00E9" leaves five characters and gives é, "\101" is octal 65
    // and gives A, and "\q" falls through to a plain q.
    const written = take(/\\(?:u[\da-f]{4}|[0-7]{1,3}|.)/isy)?.slice(1)
    if (written === undefined) return undefined
    if (written.length === 5) return String.fromCharCode(Number.parseInt(written.slice(1), 16))
    if (/^[0-7]/.test(written)) return String.fromCharCode(Number.parseInt(written, 8))
    return ASCII_ESCAPES[written] ?? written
  }

  function quoted(): string | undefined {
    const quote = take(/["']/y)
    if (!quote) return undefined
    // Between single quotes a backslash is plain text and only a doubled quote is special: 'it''s'
    // gives it's.
    const nextPiece = () =>
      quote === '"' ? (take(/[^"\\]+/y) ?? escaped()) : (take(/[^']+/y) ?? take(/''/y)?.[0])
    let content = ''
    for (let piece = nextPiece(); piece !== undefined; piece = nextPiece()) content += piece
    if (text[at] !== quote) fail('string without an end')
    at++
    return content
  }

  const word = () => take(/[^\s;,=(){}<>"']+/y) ?? fail('value expected')

  function value(depth: number): unknown {
    if (depth > MAX_DEPTH) fail('nested too deep')
    if (skip('{')) return dictionary(depth)
    if (skip('(')) return members('list', ',', ')', () => value(depth + 1))
    if (skip('<')) return data()
    // Compared with undefined, since an empty string is a valid value. A quoted ":true" returns
    // here and stays text.
    const content = quoted()
    if (content !== undefined) return content
    const bare = word()
    return bare === ':true' || bare === ':false' ? bare === ':true' : bare
  }

  const result = value(0)
  if (peek() !== undefined) fail('unexpected text after the value')
  return result
}
