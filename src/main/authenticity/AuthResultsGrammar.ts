// Reads one Authentication-Results field (RFC 8601). Its comments and quoted strings repeat what the sender wrote,
// so nothing inside them may ever be taken for a verdict.

export const METHOD_RESULTS = {
  spf: ['pass', 'fail', 'softfail', 'neutral', 'none', 'temperror', 'permerror', 'policy'],
  dkim: ['pass', 'fail', 'neutral', 'none', 'temperror', 'permerror', 'policy'],
  dmarc: ['pass', 'fail', 'none', 'temperror', 'permerror'],
}
const POLICIES = ['none', 'quarantine', 'reject']
/**
 * Line breaks are included, so a folded field reads like one on a single line.
 */
const BLANKS = ' \t\r\n'
const MAX_DOMAIN_LENGTH = 254
/**
 * One to 63 characters, with a hyphen only inside.
 */
const LABEL = /^[\p{L}\p{N}_](?:[\p{L}\p{N}\p{M}_-]{0,61}[\p{L}\p{N}\p{M}_])?$/u

export interface AuthStatement {
  method: string
  result: string
  domain?: string
  selector?: string
  policy?: string
}

/**
 * `key` is set only for `key=value`. `quoted` is true as soon as part of the value stood in
 * quotes.
 */
interface Word {
  key?: string
  value: string
  quoted: boolean
  keyQuoted?: boolean
}

interface Section {
  words: Word[]
  comments: string[]
}

/** A field with an open quote or comment yields only what is no pass. */
export function readAuthResultsHeader(value: string): {
  authServId: string
  malformed: boolean
  statements: AuthStatement[]
} {
  const { sections, malformed } = scan(value)
  const first = sections[0]?.words[0]
  // A field that opens with `key=value` names no server, which gives an empty id.
  const authServId = first && first.key === undefined ? first.value.toLowerCase() : ''
  // With an open quote or comment the section borders cannot be relied on, so the raw text is
  // searched instead.
  const statements = malformed
    ? nonPassStatementsOf(value)
    : sections.flatMap(section => statementOf(section) ?? [])
  return { authServId, malformed, statements }
}

/**
 * The readers share the cursor `at`, and each leaves it behind what it took. `mx.example.com;
 * spf=pass (ok) smtp.helo=a.org` gives two sections: one with the server's name, one with two
 * words and the comment `ok`.
 */
function scan(text: string): { sections: Section[]; malformed: boolean } {
  const sections: Section[] = [{ words: [], comments: [] }]
  let at = 0
  let malformed = false
  const skipBlanks = () => {
    while (at < text.length && BLANKS.includes(text[at]!)) at++
  }
  const readRun = (stops: string): Word => {
    const word = { value: '', quoted: false }
    let inQuotes = false
    // Inside quotes the stop characters are plain text, so a quoted `;` cannot begin a new
    // section.
    for (; at < text.length && (inQuotes || !stops.includes(text[at]!)); at++) {
      if (text[at] === '"') {
        inQuotes = !inQuotes
        word.quoted = true
      } else word.value += (inQuotes && text[at] === '\\' ? text[++at] : text[at]) ?? ''
    }
    malformed ||= inQuotes
    return word
  }
  const readComment = (): string => {
    const start = ++at
    let depth = 1
    for (; at < text.length && depth > 0; at++) {
      // An escaped parenthesis does not change the depth.
      if (text[at] === '\\') at++
      else if (text[at] === '(') depth++
      else if (text[at] === ')') depth--
    }
    malformed ||= depth > 0
    return text.slice(start, at - 1)
  }
  const readWord = (): Word => {
    // `=` ends a key but not a value, so `header.b=ab==` keeps its last two characters. A lone `=`
    // is consumed too, as an empty key, so the loop below moves on.
    const run = readRun(`${BLANKS};(=`)
    skipBlanks()
    if (text[at] !== '=') return run
    at++
    skipBlanks()
    return { ...readRun(`${BLANKS};(`), key: run.value.toLowerCase(), keyQuoted: run.quoted }
  }

  for (skipBlanks(); at < text.length; skipBlanks()) {
    const section = sections.at(-1)!
    if (text[at] === ';') {
      at++
      sections.push({ words: [], comments: [] })
    } else if (text[at] === '(') section.comments.push(readComment())
    else section.words.push(readWord())
  }
  return { sections, malformed }
}

function isVerdict(method: string, result: string): boolean {
  return Object.entries(METHOD_RESULTS).some(([name, results]) => name === method && results.includes(result))
}

function statementOf({ words: [head, ...rest], comments }: Section): AuthStatement | undefined {
  // A verdict must stand unquoted: `spf="pass"` counts for nothing.
  if (!head?.key || head.quoted || head.keyQuoted) return undefined
  // A version may follow the method, so `dkim/1` is read as `dkim`.
  const method = head.key.replace(/\/\d+$/, '')
  const result = head.value.toLowerCase()
  if (!isVerdict(method, result)) return undefined
  const properties = propertiesOf(rest)
  // The order of the keys is the order of preference.
  const first = (...keys: string[]) => keys.map(key => properties.get(key)).find(Boolean)

  if (method === 'spf') {
    const from = first('smtp.mailfrom', 'envelope-from', 'smtp.helo')
    return {
      method,
      result,
      domain: from && storedDomainValue(from.value.replace(/[<>]/g, '').trim(), from.quoted),
    }
  }
  if (method === 'dkim') {
    const domain = plainDomain(first('header.d')?.value ?? first('header.i')?.value.split('@').at(-1))
    return { method, result, domain, selector: plainDomain(first('header.s')?.value) }
  }
  const from = first('header.from')
  return {
    method,
    result,
    domain: from && storedDomainValue(from.value, from.quoted),
    policy: policyOf(result, properties, comments),
  }
}

/** None of them counts when one is ambiguous. */
function propertiesOf(words: Word[]): Map<string, Word> {
  const properties = new Map<string, Word>()
  for (const word of words) {
    // A stray word may be the rest of an unquoted value that held a blank, so the whole set is
    // given up.
    if (word.key === undefined || word.keyQuoted) return new Map()
    const earlier = properties.get(word.key)
    // The same value twice is no conflict, and the first word stays.
    if (earlier && earlier.value !== word.value) return new Map()
    properties.set(word.key, earlier ?? word)
  }
  return properties
}

function policyOf(result: string, properties: Map<string, Word>, comments: string[]): string | undefined {
  const stated = [...properties].find(
    ([key]) => key === 'p' || key.endsWith('.p') || key === 'policy.dmarc',
  )?.[1]
  if (stated && POLICIES.includes(stated.value.toLowerCase())) return stated.value.toLowerCase()
  // A comment may supply the policy, never the result. In `(p=REJECT sp=NONE)` the `\b` passes
  // over `sp`, which leaves `reject`.
  const commented = /\b(?:p|policy)=(none|quarantine|reject)\b/i.exec(comments.join(' '))?.[1]
  if (commented || result !== 'fail') return commented?.toLowerCase()
  // Exchange Online names what it did in place of the policy.
  const action = properties.get('action')?.value.trim().toLowerCase() ?? ''
  // `oreject` and `pct.reject` give `reject`, `pct.quarantine` gives `quarantine`, and other
  // actions give undefined.
  return /^(?:(?:o\.?|pct\.)?(reject)|(?:pct\.)?(quarantine))$/.exec(action)?.slice(1).find(Boolean)
}

/**
 * Returns the trimmed text as written, with its case and a final dot; an empty label, as in
 * `a..b`, makes it undefined.
 */
function plainDomain(text: string | undefined): string | undefined {
  const name = text?.trim()
  const isPlain =
    name &&
    name.length <= MAX_DOMAIN_LENGTH &&
    name
      .replace(/\.$/, '')
      .split('.')
      .every(label => LABEL.test(label))
  return isPlain ? name : undefined
}

/** An address stays whole unless its local part could be misread later. */
export function storedDomainValue(value: string, quoted: boolean): string | undefined {
  // Without an `@`, `lastIndexOf` gives -1 and the slice starts at 0, so the whole value is tested
  // as a domain.
  const domain = plainDomain(value.slice(value.lastIndexOf('@') + 1))
  return domain && (quoted || /["();\\\s]/.test(value) ? domain : value)
}

function nonPassStatementsOf(value: string): AuthStatement[] {
  // Quotes and comments are not told apart here, which is why `pass` is filtered out. `spf=pass;
  // dmarc=fail (open` yields only the DMARC failure, without a domain.
  return [...value.toLowerCase().matchAll(/(?<=^|[\s;])(spf|dkim|dmarc)[ \t]*=[ \t]*([a-z]+)/g)]
    .map(([, method = '', result = '']) => ({ method, result }))
    .filter(({ method, result }) => result !== 'pass' && isVerdict(method, result))
}
