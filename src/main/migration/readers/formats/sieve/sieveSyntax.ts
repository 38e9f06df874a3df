// The grammar of Sieve (RFC 5228), without the meaning of any command.

/** A script that cannot be taken over as it is meant. The message is the reason. */
export class Unreadable extends Error {}

/** A command or a test. Its arguments are sorted by kind: no command here depends on their order across kinds. */
export interface SieveCall {
  /**
   * Lower case, because the tokenizer folds every identifier, so callers can compare it with plain
   * literals such as 'allof'.
   */
  name: string
  /** Lower case and without the colon. A comparator is left out, with its name. */
  tags: Set<string>
  /** A single string is a list of one. */
  lists: string[][]
  /**
   * The unit is already multiplied in, so `10K` is stored as 10240.
   */
  numbers: number[]
  /**
   * One entry for a bare test such as the one after `not`, several for a parenthesised list, none
   * when the call takes no test.
   */
  tests: SieveCall[]
  /** Absent when a command ends with a semicolon. */
  block?: SieveCall[]
}

/**
 * Values are stored cleaned up: strings unescaped and without quotes, tags without the colon,
 * numbers with their unit letter in upper case.
 */
interface Token {
  kind: 'string' | 'number' | 'tag' | 'ident' | 'punct'
  value: string
}

/**
 * Blocks and nested tests count towards the same limit. Depth 64 still parses and 65 throws
 * `Unreadable`, so a deeply nested script cannot exhaust the stack of the recursive parser.
 */
const MAX_DEPTH = 64
const SIZE_UNITS: Record<string, number> = { K: 1024, M: 1024 ** 2, G: 1024 ** 3 }

/** Throws `Unreadable`. */
export function parseSieve(script: string): SieveCall[] {
  return new Parser(tokenize(script)).script()
}

/**
 * The helpers inside share the position `at`. Each round of the main loop either moves it forward
 * or throws, so the loop ends for any input.
 */
function tokenize(script: string): Token[] {
  const tokens: Token[] = []
  let at = 0
  // A sticky pattern matches only exactly at `at`, which is why `lastIndex` is set first. Without
  // a match the position stays put, so the caller can try the next pattern.
  const take = (sticky: RegExp) => {
    sticky.lastIndex = at
    const found = sticky.exec(script)?.[0]
    at += found?.length ?? 0
    return found
  }
  // Returns the text before `closing` and moves past it. Without a closing mark it throws instead
  // of running on to the end of the script.
  const takeUpTo = (closing: string, reason: string) => {
    const end = script.indexOf(closing, at)
    if (end < 0) throw new Unreadable(reason)
    const taken = script.slice(at, end)
    at = end + closing.length
    return taken
  }
  // Called after the opening quote is consumed. A backslash stands for the character after it, so
  // `a\"b` gives `a"b`. At the end of the script neither piece matches, which is the unterminated
  // case.
  const quoted = () => {
    let value = ''
    while (!take(/"/y)) {
      const piece = take(/[^"\\]+/y) ?? take(/\\./sy)?.slice(1)
      if (piece === undefined) throw new Unreadable('unterminated string')
      value += piece
    }
    return value
  }
  const multiLine = () => {
    const nextLine = () => takeUpTo('\n', 'unterminated text').replace(/\r$/, '')
    const lines: string[] = []
    nextLine()
    // A line holding a single dot ends the text. A content line that starts with a dot is written
    // with two, so `..x` becomes `.x`.
    for (let line = nextLine(); line !== '.'; line = nextLine()) lines.push(line.replace(/^\.\./, '.'))
    return lines.join('\n')
  }
  const nextToken = (): Token => {
    if (take(/"/y)) return { kind: 'string', value: quoted() }
    // Has to come before the word pattern, which would take `text` as an identifier and leave a
    // colon that no pattern accepts.
    if (take(/text:/y)) return { kind: 'string', value: multiLine() }
    const number = take(/\d+[kmg]?/iy)
    if (number) return { kind: 'number', value: number.toUpperCase() }
    const word = take(/:?[a-z_]\w*/iy)?.toLowerCase()
    if (word)
      return word.startsWith(':') ? { kind: 'tag', value: word.slice(1) } : { kind: 'ident', value: word }
    const punct = take(/[[\](){},;]/y)
    if (punct) return { kind: 'punct', value: punct }
    throw new Unreadable(`unexpected "${script[at]}"`)
  }
  while (at < script.length) {
    if (take(/\/\*/y)) takeUpTo('*/', 'unterminated comment')
    else if (!take(/\s+|#[^\n]*/y)) tokens.push(nextToken())
  }
  return tokens
}

class Parser {
  readonly #tokens: Token[]
  #at = 0

  constructor(tokens: Token[]) {
    this.#tokens = tokens
  }

  script(): SieveCall[] {
    const commands: SieveCall[] = []
    while (this.#peek()) commands.push(this.#command(0))
    return commands
  }

  /**
   * `depth` counts the blocks around this command. The call gets the same depth, and its tests go
   * on counting from there.
   */
  #command(depth: number): SieveCall {
    const command = this.#call(depth)
    if (this.#takePunct(';')) return command
    this.#expectPunct('{')
    const block: SieveCall[] = []
    // Stops at the end of the tokens too, so a missing brace is reported by the check below.
    while (this.#peek() && !this.#isPunct('}')) block.push(this.#command(depth + 1))
    this.#expectPunct('}')
    return { ...command, block }
  }

  #call(depth: number): SieveCall {
    if (depth > MAX_DEPTH) throw new Unreadable('nested too deep')
    const name = this.#expect('ident', 'expected a name')
    const call: SieveCall = { name, tags: new Set(), lists: [], numbers: [], tests: [] }
    this.#arguments(call)
    if (this.#takePunct('(')) {
      // At least one test is required: `()` fails because a call must start with a name.
      do call.tests.push(this.#call(depth + 1))
      while (this.#takePunct(','))
      this.#expectPunct(')')
    } else if (this.#peek()?.kind === 'ident') {
      // A name straight after the arguments starts a nested test, as in `if not exists "X"`, where
      // `if` holds `not` and `not` holds `exists`.
      call.tests.push(this.#call(depth + 1))
    }
    return call
  }

  /**
   * Collects arguments until something that is none, and leaves that token for `#call` to judge.
   */
  #arguments(call: SieveCall): void {
    for (let token = this.#peek(); token; token = this.#peek()) {
      if (token.kind === 'string' || this.#isPunct('[')) {
        call.lists.push(this.#stringList())
        continue
      }
      if (token.kind !== 'number' && token.kind !== 'tag') return
      this.#at++
      if (token.kind === 'number') {
        // For `5M` parseInt gives 5 and the last character selects 1024², so 5242880. For `100`
        // the last character is `0`, which has no unit, so the factor is 1.
        call.numbers.push(Number.parseInt(token.value, 10) * (SIZE_UNITS[token.value.at(-1)!] ?? 1))
      } else if (token.value === 'comparator') this.#stringList()
      else call.tags.add(token.value)
    }
  }

  /**
   * Accepts `"a"` as well as `["a", "b"]`. An empty list `[]` throws, since a string must follow
   * the bracket.
   */
  #stringList(): string[] {
    const string = () => this.#expect('string', 'expected a string')
    if (!this.#takePunct('[')) return [string()]
    const values = [string()]
    while (this.#takePunct(',')) values.push(string())
    this.#expectPunct(']')
    return values
  }

  #peek(): Token | undefined {
    return this.#tokens[this.#at]
  }

  #expect(kind: Token['kind'], reason: string): string {
    const token = this.#tokens[this.#at++]
    if (token?.kind !== kind) throw new Unreadable(reason)
    return token.value
  }

  #isPunct(char: string): boolean {
    const token = this.#peek()
    return token?.kind === 'punct' && token.value === char
  }

  #takePunct(char: string): boolean {
    const found = this.#isPunct(char)
    if (found) this.#at++
    return found
  }

  #expectPunct(char: string): void {
    if (!this.#takePunct(char)) throw new Unreadable(`expected "${char}"`)
  }
}
