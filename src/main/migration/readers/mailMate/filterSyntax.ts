// The grammar of MailMate's filters, such as: from.address ~ 'a' and (subject = "b" or #date > 2 weeks ago)

type FilterValue = { kind: 'text' | 'reference'; text: string } | { kind: 'ago'; count: number; unit: string }

/**
 * One test of one header. "negated" holds the "!" that stood before the operator, so "!=" is
 * stored as "=" with negated set.
 */
export interface Comparison {
  kind: 'leaf'
  /** In lower case, like the operator. */
  header: string
  operator: string
  negated: boolean
  /** Absent for "exists". */
  value?: FilterValue
}

export interface FilterGroup {
  kind: 'group'
  mode: 'all' | 'any'
  items: FilterNode[]
  /** The group as the line has it. */
  source: string
}

export type FilterNode = Comparison | FilterGroup

/**
 * Counts nested brackets, each of which costs several calls on the stack. A filter that goes
 * deeper is refused as a whole.
 */
const MAX_DEPTH = 40
const MAX_LINE_LENGTH = 1_000_000
/** A quote that is never closed comes as a token of its own. */
const TOKEN = /'[^']*(?:''[^']*)*'|"[^"]*(?:""[^"]*)*"|[()'"]|[^\s()'"]+/g
const HEADER = /^[#$]{0,2}[a-z\d][\w.#-]*$/
const OPERATOR = /^(!?)(<=|>=|=|~|<|>|exists)(?:\[[a-z]*\])?$/
const AGO_UNIT = /^(minute|hour|day|week|month|year)s?$/

/**
 * Lets the nested functions give up from any depth. Only parseMailMateFilter catches it, and other
 * errors pass through.
 */
class BadFilter extends Error {}

/** Undefined for a line that does not follow the grammar. */
export function parseMailMateFilter(line: string): FilterNode | undefined {
  if (line.length > MAX_LINE_LENGTH) return undefined
  try {
    return readFilter(line)
  } catch (error) {
    if (error instanceof BadFilter) return undefined
    throw error
  }
}

/**
 * A recursive descent over the tokens. All inner functions share "at", the index of the next
 * unread token, so the order of their calls is the order of the line.
 */
function readFilter(line: string): FilterNode {
  const tokens = [...line.matchAll(TOKEN)]
  let at = 0

  // Lowered for comparing, so "AND" works like "and". take() returns the token as written, which
  // keeps the capitals of quoted text.
  const peek = (ahead = 0) => tokens[at + ahead]?.[0].toLowerCase() ?? ''
  const take = () => tokens[at++]?.[0] ?? ''
  // Runs up to the next unread token or the end of the line, so it must be called after the
  // group's last token is taken.
  const sourceFrom = (first: number) => line.slice(tokens[first]!.index, tokens[at]?.index).trimEnd()

  function skip(token: string): boolean {
    const found = peek() === token
    if (found) at++
    return found
  }

  function joined(word: 'and' | 'or', member: () => FilterNode): FilterNode {
    const first = at
    const items = [member()]
    while (skip(word)) items.push(member())
    // A single member is passed up without a group around it.
    if (items.length === 1) return items[0]!
    return { kind: 'group', mode: word === 'and' ? 'all' : 'any', items, source: sourceFrom(first) }
  }

  // "and" binds tighter than "or": "a or b and c" becomes any of a and the group all of b and c.
  const disjunction = (depth: number) => joined('or', () => joined('and', () => term(depth)))

  function term(depth: number): FilterNode {
    const first = at
    if (!skip('(')) return comparison()
    if (depth >= MAX_DEPTH) throw new BadFilter()
    const inner = disjunction(depth + 1)
    if (!skip(')')) throw new BadFilter()
    // Widens the source to take in the brackets, which the inner group did not see.
    return inner.kind === 'group' ? { ...inner, source: sourceFrom(first) } : inner
  }

  function comparison(): Comparison {
    const header = take().toLowerCase()
    // A modifier in square brackets after the operator is accepted but not kept.
    const [, not, operator] = OPERATOR.exec(take().toLowerCase()) ?? []
    if (!HEADER.test(header) || !operator) throw new BadFilter()
    return {
      kind: 'leaf',
      header,
      operator,
      negated: not === '!',
      ...(operator !== 'exists' && { value: value() }),
    }
  }

  function value(): FilterValue {
    const written = take()
    if (/^[()'"]?$/.test(written)) throw new BadFilter()
    const quote = /^['"]/.exec(written)?.[0]
    // A doubled quote stands for one: 'it''s' gives it's.
    if (quote) return { kind: 'text', text: written.slice(1, -1).replaceAll(quote + quote, quote) }
    // The number is already taken, so peek() is the unit and peek(1) the word after it. "2 weeks
    // ago" gives count 2 and unit "week"; a number without that ending stays text.
    const unit = /^\d+$/.test(written) && peek(1) === 'ago' && AGO_UNIT.exec(peek())?.[1]
    if (!unit) return { kind: written.startsWith('$') ? 'reference' : 'text', text: written }
    at += 2
    return { kind: 'ago', count: Number(written), unit }
  }

  const root = disjunction(0)
  // Tokens left over, such as a stray closing bracket, make the whole line invalid.
  if (at < tokens.length) throw new BadFilter()
  return root
}
