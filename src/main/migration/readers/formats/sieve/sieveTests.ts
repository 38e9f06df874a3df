// A Sieve test as the flat list of conditions that a rule has here.
import { regexPatternProblem } from '#main/search/shared/conditionValidation.ts'
import type { ParsedCondition, ParsedRule } from '../../../importModel.ts'
import { ADDRESS_HEADER_FIELDS, HEADER_FIELDS } from '../../ruleParts.ts'
import { lookUp } from '../../values.ts'
import { type SieveCall, Unreadable } from './sieveSyntax.ts'

type FlatTest = Pick<ParsedRule, 'matchMode' | 'conditions'>

/** One test gives a condition for each pair of header and key. */
const MAX_PAIRS = 10_000

/**
 * The first type in this order whose tag is present wins. `value` and `count` are listed so that
 * they are recognised and refused later, instead of passing for the default `is`.
 */
const MATCH_TYPES = ['is', 'contains', 'matches', 'regex', 'value', 'count']

/**
 * Operators that have an exact opposite. `matches`, `starts_with` and `ends_with` are absent, so
 * `negate` throws for them.
 */
const NEGATED = {
  contains: 'not_contains',
  not_contains: 'contains',
  equals: 'not_equals',
  not_equals: 'equals',
  greater_than: 'less_or_equal',
  less_than: 'greater_or_equal',
}

/**
 * Keeps a wildcard within one line of the header block, so that a pattern for one header cannot
 * run on into the next.
 */
const IN_LINE = '[^\\n]'
const RUN_IN_LINE = `${IN_LINE}*`
/**
 * Accepts CRLF, a bare newline or the end of the block, so the last header matches as well.
 */
const LINE_END = '\\r?(?:\\n|$)'

/** Throws `Unreadable` for a test that such a list cannot express. */
export function flatten(test: SieveCall): FlatTest {
  if (test.name === 'allof' || test.name === 'anyof') return joined(test)
  if (test.name !== 'not') return simpleTest(test)
  if (test.tests.length !== 1) throw new Unreadable('not without one test')
  const { matchMode, conditions } = flatten(test.tests[0]!)
  // Negating a group swaps its mode and negates each member: not anyof(a, b) becomes all of (not
  // a, not b).
  return { matchMode: matchMode === 'all' ? 'any' : 'all', conditions: conditions.map(negate) }
}

function joined({ name, tests }: SieveCall): FlatTest {
  const parts = tests.map(flatten)
  // A group of one keeps the mode of its only part, so allof(anyof(a, b)) stays `any` and is not
  // refused below.
  if (parts.length === 1) return parts[0]!
  const matchMode = name === 'allof' ? 'all' : 'any'
  // A part with a single condition means the same in either mode, so only larger parts of the
  // other mode conflict. A header test with one header and one key comes as `any` and still fits
  // into an allof.
  if (parts.some(part => part.matchMode !== matchMode && part.conditions.length > 1)) {
    throw new Unreadable(matchMode === 'all' ? 'anyof inside allof' : 'allof inside anyof')
  }
  return { matchMode, conditions: parts.flatMap(part => part.conditions) }
}

/**
 * A condition without an opposite makes the whole test unreadable. That includes `not exists`,
 * because header presence is expressed with `matches`.
 */
function negate(condition: ParsedCondition): ParsedCondition {
  const operator = lookUp(NEGATED, condition.operator)
  if (!operator) throw new Unreadable(`not on ${condition.field} ${condition.operator}`)
  return { ...condition, operator }
}

function simpleTest(test: SieveCall): FlatTest {
  const { name, lists, tags } = test
  switch (name) {
    case 'header':
    case 'address':
    case 'envelope':
      return { matchMode: 'any', conditions: headerTest(test) }
    case 'exists':
      if (lists.length !== 1) throw new Unreadable('exists without headers')
      // All the named headers must be present, hence `all`. The empty second argument leaves the
      // value open.
      return { matchMode: 'all', conditions: lists[0]!.map(header => inHeaders(header, '')) }
    case 'size':
      return { matchMode: 'all', conditions: [sizeCondition(test)] }
    case 'body':
      if (lists.length !== 1) throw new Unreadable('body without keys')
      return {
        matchMode: 'any',
        conditions: lists[0]!.map(key => fieldCondition('body', matchTypeOf(tags), key)),
      }
    default:
      throw new Unreadable(`test "${name}"`)
  }
}

const matchTypeOf = (tags: Set<string>) => MATCH_TYPES.find(type => tags.has(type)) ?? 'is'

function sizeCondition({ numbers, tags }: SieveCall): ParsedCondition {
  // The safe integer check also refuses limits too large to be held exactly.
  if (numbers.length !== 1 || !Number.isSafeInteger(numbers[0])) throw new Unreadable('size without a limit')
  if (!tags.has('over') && !tags.has('under')) throw new Unreadable('size without :over or :under')
  const operator = tags.has('over') ? 'greater_than' : 'less_than'
  // The rule counts in units of 1024 bytes: `100K` arrives as 102400 and gives "100", while 1536
  // gives "1.5".
  return { field: 'size', operator, value: String(numbers[0]! / 1024) }
}

/**
 * Builds one condition for each pair of header and key. The caller joins them with `any`, since
 * one matching pair is enough.
 */
function headerTest({ name, lists, tags }: SieveCall): ParsedCondition[] {
  const [headers, keys] = lists
  if (!headers || !keys || lists.length > 2) throw new Unreadable(`${name} without headers and keys`)
  if (tags.has('detail')) throw new Unreadable('address part :detail')
  // Checked before the pairs are built, so two long lists cannot blow up memory: 101 headers with
  // 100 keys are 10100 pairs and throw.
  if (headers.length * keys.length > MAX_PAIRS) throw new Unreadable('too many conditions')
  const matchType = matchTypeOf(tags)
  return headers.flatMap(header => {
    const field = lookUp(
      name === 'header' ? HEADER_FIELDS : ADDRESS_HEADER_FIELDS,
      header.trim().toLowerCase(),
    )
    // Only the `header` test can fall back to searching the header block. The others compare
    // addresses, which a text pattern over the block would not do.
    if (!field && name !== 'header') throw new Unreadable(`${name} on "${header}"`)
    return keys.map(key => {
      if (!field) return inHeaders(header, headerValuePattern(matchType, key))
      if (matchType === 'is' && tags.has('domain')) return { field, operator: 'ends_with', value: `@${key}` }
      if (matchType === 'is' && (tags.has('localpart') || tags.has('user'))) {
        // The same for the part before the sign: `ada` becomes `ada@`, which does not match
        // `adam@`.
        return { field, operator: 'starts_with', value: `${key}@` }
      }
      // Held against the whole address, the key would match more than it did.
      const part = ['domain', 'localpart', 'user'].find(tag => tags.has(tag))
      if (part) throw new Unreadable(`address part :${part} with :${matchType}`)
      return fieldCondition(field, matchType, key)
    })
  })
}

function fieldCondition(field: string, matchType: string, key: string): ParsedCondition {
  if (matchType === 'contains') return { field, operator: 'contains', value: key }
  if (matchType === 'is') return { field, operator: 'equals', value: key }
  if (matchType === 'regex') return { field, operator: 'matches', value: safePattern(key) }
  if (matchType !== 'matches') throw new Unreadable(`match type :${matchType}`)

  // Strips the stars at both ends. The lookbehind lets the trailing match begin only at the first
  // star of a run, which avoids a retry from each star in a long run.
  const inner = key.replace(/^\*+|(?<!\*)\*+$/g, '')
  // Reached with `*`, and with an empty key too.
  if (!inner) throw new Unreadable('pattern matches every value')
  if (/[*?]/.test(inner)) {
    // Built from the whole key, since stars at the ends still count: `*a?b` becomes `^.*a.b$`.
    return { field, operator: 'matches', value: safePattern(`^${wildcardRegex(key, '.*', '.')}$`) }
  }
  if (key.startsWith('*'))
    return { field, operator: key.endsWith('*') ? 'contains' : 'ends_with', value: inner }
  // Without inner wildcards a plain operator does: `bills*` gives starts_with, `bills` gives
  // equals, and above `*bills` gives ends_with and `*bills*` contains.
  return { field, operator: key.endsWith('*') ? 'starts_with' : 'equals', value: inner }
}

/** A header that has no field of its own is looked for in the whole header block. */
function inHeaders(header: string, afterColon: string): ParsedCondition {
  // The name must stand at the start of the block or of a line and be followed by a colon, so it
  // is not found inside another header's name or value.
  const pattern = `(?:^|\\n)${escapeRegex(header.trim())}:${afterColon}`
  return { field: 'full_headers', operator: 'matches', value: safePattern(pattern) }
}

/**
 * Gives the part of the pattern after the colon. A single space there is optional, so ` ?yes` fits
 * `X-Flag: yes` and `X-Flag:yes`.
 */
function headerValuePattern(matchType: string, key: string): string {
  if (matchType === 'contains') return RUN_IN_LINE + escapeRegex(key)
  if (matchType === 'is') return ` ?${escapeRegex(key)}${LINE_END}`
  if (matchType !== 'matches') throw new Unreadable(`match type :${matchType} on a header`)
  // Any value will do, so the pattern is the same as for `exists`.
  if (key === '*') return ''

  const inner = key.replace(/^\*|\*$/g, '')
  // An inner star is accepted only as the key's single star: `a*b` passes and `*a*b` throws. `*a*`
  // passes, because both its stars were stripped from the ends.
  if (inner.includes('*') && key.indexOf('*') !== key.lastIndexOf('*')) {
    throw new Unreadable('pattern with several wildcards in a header')
  }
  const before = key.startsWith('*') ? RUN_IN_LINE : ' ?'
  // Without a closing star the value has to end there: `a*` leaves the rest of the line open, `*a`
  // demands the line end after `a`.
  return before + wildcardRegex(inner, RUN_IN_LINE, IN_LINE) + (key.endsWith('*') ? '' : LINE_END)
}

const escapeRegex = (text: string) => text.replace(/[.*+?^${}()|[\]\\/-]/g, '\\$&')

function wildcardRegex(key: string, run: string, one: string): string {
  // The two alternatives cover every character, so each literal stretch gets escaped and only the
  // wildcards turn into pattern syntax.
  return key.replace(/[*?]|[^*?]+/g, piece =>
    piece === '*' ? run : piece === '?' ? one : escapeRegex(piece),
  )
}

/**
 * Patterns from the script and those built here both pass through this check, so a rule is refused
 * as a whole rather than kept with a pattern that cannot run.
 */
function safePattern(pattern: string): string {
  if (regexPatternProblem(pattern)) throw new Unreadable('pattern the rules refuse to run')
  return pattern
}
